/** One file of an archive. Text is stored as UTF-8. */
export interface ZipEntry {
  readonly name: string
  readonly data: Uint8Array | string
}

/** 1 January 1980, the first day that the format knows. */
export const FIRST_ZIP_DAY = 33

const utf8 = new TextEncoder()

/**
 * A ZIP archive of the entries in their order, none compressed. All bear the same date, by default none, so that the
 * same content always gives the same bytes.
 */
export function zipStore(entries: readonly ZipEntry[], date = 0): Uint8Array {
  const files: Uint8Array[] = []
  const directory: Uint8Array[] = []
  let offset = 0
  for (const entry of entries) {
    const name = utf8.encode(entry.name)
    const data = typeof entry.data === 'string' ? utf8.encode(entry.data) : entry.data
    // Version needed, flags, method, time and date; checksum and both sizes; the lengths of name and extra field.
    const facts = joined([short(20, 0, 0, 0, date), long(crc32(data), data.length, data.length), short(name.length, 0)])
    const header = joined([long(0x04034b50), facts, name])
    files.push(header, data)
    // After the facts: comment length, disk, and the internal and external attributes.
    directory.push(long(0x02014b50), short(20), facts, short(0, 0, 0), long(0, offset), name)
    offset += header.length + data.length
  }
  const listing = joined(directory)
  const end = [long(0x06054b50), short(0, 0, entries.length, entries.length), long(listing.length, offset), short(0)]
  return joined([...files, listing, ...end])
}

function short(...values: number[]): Uint8Array {
  return Uint8Array.from(values.flatMap((value) => [value, value >>> 8]))
}

function long(...values: number[]): Uint8Array {
  return short(...values.flatMap((value) => [value, value >>> 16]))
}

const crcTable = Uint32Array.from({ length: 256 }, (_, byte) => {
  let rest = byte
  for (let bit = 0; bit < 8; bit++) rest = rest & 1 ? (rest >>> 1) ^ 0xedb88320 : rest >>> 1
  return rest
})

function crc32(bytes: Uint8Array): number {
  let crc = 0xffffffff
  for (let at = 0; at < bytes.length; at++)
    crc = (crcTable[(crc ^ (bytes[at] as number)) & 0xff] as number) ^ (crc >>> 8)
  return (crc ^ 0xffffffff) >>> 0
}

function joined(parts: readonly Uint8Array[]): Uint8Array {
  const all = new Uint8Array(parts.reduce((length, part) => length + part.length, 0))
  let at = 0
  for (const part of parts) {
    all.set(part, at)
    at += part.length
  }
  return all
}
