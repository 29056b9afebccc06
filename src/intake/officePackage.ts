/** Opens a DOCX or XLSX file from a stranger, inside the back end: in small steps, and within limits of size and time. */
import { setImmediate } from 'node:timers/promises'
import { crc32 } from 'node:zlib'
import yauzl, { type Entry, type ZipFile } from 'yauzl'
import { refuseDamaged } from './damaged.ts'
import { type SourceRow, TableCollector } from './tables.ts'
import { descendants, readXml, type XmlNode } from './xml.ts'

const MOST_ENTRIES = 500
const LARGEST_PART = 8 * 1024 * 1024
const LARGEST_PACKAGE = 20 * 1024 * 1024
const STORED = 0
const DEFLATED = 8
const TOO_MUCH_TEXT = 'Extracted text is limited to 1 MiB'

const damaged = refuseDamaged('Office document')

/** Errors of the reader become "damaged". Errors of the loop that takes its pieces pass unchanged. */
async function* undamaged<Piece>(pieces: AsyncIterable<Piece>): AsyncIterable<Piece> {
  try {
    yield* pieces
  } catch (cause) {
    damaged(cause)
  }
}

export class OfficePackage {
  readonly found = new TableCollector(TOO_MUCH_TEXT)
  readonly #zip: ZipFile
  readonly #deadline: number
  readonly #entries = new Map<string, Entry>()
  readonly #texts = new Map<string, string>()
  #expanded = 0
  #gathered = 0

  private constructor(zip: ZipFile, deadline: number) {
    this.#zip = zip
    this.#deadline = deadline
  }

  /** `time` is in milliseconds, for the opening and all reading after it. */
  static async open(bytes: Buffer, time: number): Promise<OfficePackage> {
    const deadline = performance.now() + time
    // The reader's own tests of names and sizes would come before ours, in a programmer's words.
    const zip = await yauzl.fromBufferPromise(bytes, { decodeStrings: false, validateEntrySizes: false }).catch(damaged)
    const opened = new OfficePackage(zip, deadline)
    await opened.#listEntries()
    await opened.part('[Content_Types].xml')
    for (const name of opened.#entries.keys()) if (name.endsWith('.rels')) refuseOutsideLinks(await opened.part(name))
    return opened
  }

  has(name: string): boolean {
    return this.#entries.has(name)
  }

  async part(name: string): Promise<XmlNode> {
    await this.pause()
    const text = this.#texts.get(name) ?? textOf(await this.#expand(name))
    this.#texts.set(name, text)
    return readXml(text, () => this.pause())
  }

  /** A timer alone would never fire while parts that are already in memory are read again and again. */
  async pause(): Promise<void> {
    await setImmediate()
    if (performance.now() >= this.#deadline) throw new Error('Document extraction timed out after 5 seconds')
  }

  /** All text below the node. Nested nodes repeat a text at every level: no honest file gives more than it holds. */
  textRuns(node: XmlNode): string {
    const runs = descendants(node, 't')
      .map(({ text }) => text)
      .join('')
    this.#gathered += runs.length
    if (this.#gathered > LARGEST_PACKAGE) throw new Error(TOO_MUCH_TEXT)
    return runs
  }

  addTable(source: string, rows: readonly SourceRow[], sheet?: string): void {
    if (rows.length === 0) return
    this.found.countRequirements(rows, 'Extract at most 500 requirement rows across all tables/sheets')
    this.found.add(source, rows, sheet)
  }

  async #listEntries(): Promise<void> {
    if (this.#zip.entryCount > MOST_ENTRIES) throw new Error('ZIP entry limit is 500')
    let declared = 0
    for await (const entry of undamaged(this.#zip.eachEntry())) {
      const name = entry.fileNameRaw.toString()
      if (/^\/|[\\\u0000-\u001f]/.test(name) || name.split('/').includes('..') || this.has(name))
        throw new Error('Unsafe or duplicate ZIP entry')
      const active = /vbaProject|externalLinks|activeX|embeddings|\.exe$/i.test(name)
      if (active || entry.isEncrypted() || ![STORED, DEFLATED].includes(entry.compressionMethod))
        throw new Error('Encrypted, active or unsupported Office content requires manual entry')
      declared += entry.uncompressedSize
      if (declared > LARGEST_PACKAGE) throw new Error('Expanded document limit is 20 MiB')
      this.#entries.set(name, entry)
    }
  }

  /** The declared size may be a lie, so the bytes are counted as they come. */
  async #expand(name: string): Promise<Buffer> {
    const entry = this.#entries.get(name)
    if (!entry) throw new Error(`Missing Office part: ${name}`)
    const chunks: Buffer[] = []
    let size = 0
    let checksum = 0
    for await (const chunk of undamaged<Buffer>(await this.#zip.openReadStreamPromise(entry).catch(damaged))) {
      size += chunk.length
      this.#expanded += chunk.length
      if (size > LARGEST_PART || this.#expanded > LARGEST_PACKAGE)
        throw new Error('Expanded document resource limit exceeded')
      checksum = crc32(chunk, checksum)
      chunks.push(chunk)
      await this.pause()
    }
    if (size !== entry.uncompressedSize || checksum !== entry.crc32)
      throw new Error('ZIP entry size or CRC integrity mismatch')
    return Buffer.concat(chunks)
  }
}

function textOf(bytes: Buffer): string {
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes)
  } catch {
    throw new Error('Office XML must be valid UTF-8')
  }
}

function refuseOutsideLinks(relationships: XmlNode): void {
  for (const { attributes } of descendants(relationships, 'Relationship'))
    if (attributes.TargetMode === 'External' || /^\w+:/.test(attributes.Target ?? ''))
      throw new Error('External Office relationships require manual entry')
}
