import { createCipheriv, createDecipheriv, createHash, randomBytes } from 'node:crypto'
import { closeSync, createReadStream, openSync, readFileSync, readSync, statSync, writeFileSync } from 'node:fs'
import { open } from 'node:fs/promises'
import { now } from '../../db/clock.ts'
import { writeSteadily } from '../../db/largeFiles.ts'
import { asText, jsonRecord } from '../../gateway/input.ts'
import type { Untrusted } from '../../gateway/operation.ts'
import { fitsKey, keyFingerprint } from './keys.ts'

/*
 * The one form in which a database leaves the computer: the magic, the header's length in four bytes, the header as
 * JSON, and the file under AES-256-GCM. Everything goes through in pieces, since a long history outgrows the memory.
 */
const MAGIC = Buffer.from('ORVABK1\n')
const HEADER_START = MAGIC.length + 4
const TAG_BYTES = 16
const PIECE = 1024 * 1024

/** These stand twice in a header: in the clear, and in the bytes for which the cipher's tag vouches. */
const protectedMembers = [
  'format',
  'version',
  'algorithm',
  'sourceCreatedAt',
  'appVersion',
  'plainSha256',
  'keyFingerprint',
  'vaultId',
  'checkpointPosition',
  'dataEpoch',
] as const

/** What the sealer says of a copy. */
interface CopyFacts {
  readonly appVersion: string
  readonly vaultId: string
  readonly checkpointPosition: string
  readonly dataEpoch: number | null
}

interface EncryptedBackupHeader extends CopyFacts {
  readonly format: 'Quillmart-Encrypted-Backup'
  readonly version: 2
  readonly algorithm: 'AES-256-GCM'
  readonly sourceCreatedAt: string
  readonly plainSha256: string
  readonly keyFingerprint: string
  readonly iv: string
  readonly tag: string
  readonly authenticatedMetadata: string
}

export interface Sealed {
  readonly header: EncryptedBackupHeader
  /** Of the whole container: what servers, mails and restores compare. */
  readonly cipherSha256: string
  readonly sizeBytes: number
}

const piecesOf = (file: string): AsyncIterable<Buffer> => createReadStream(file, { highWaterMark: PIECE })

async function sha256(file: string): Promise<string> {
  const hash = createHash('sha256')
  for await (const piece of piecesOf(file)) hash.update(piece)
  return hash.digest('hex')
}

function headOf(header: EncryptedBackupHeader): Buffer {
  const json = Buffer.from(JSON.stringify(header))
  const length = Buffer.alloc(4)
  length.writeUInt32BE(json.length)
  return Buffer.concat([MAGIC, length, json])
}

/** Seals a database file into a container. Between two pieces the till has its turn. */
export async function pack(plainFile: string, container: string, key: Buffer, facts: CopyFacts): Promise<Sealed> {
  const metadata = {
    format: 'Quillmart-Encrypted-Backup',
    version: 2,
    algorithm: 'AES-256-GCM',
    sourceCreatedAt: now().toISOString(),
    appVersion: facts.appVersion,
    plainSha256: await sha256(plainFile),
    keyFingerprint: keyFingerprint(key),
    vaultId: facts.vaultId,
    checkpointPosition: facts.checkpointPosition,
    dataEpoch: facts.dataEpoch,
  } as const satisfies Record<(typeof protectedMembers)[number], unknown>
  const authenticated = Buffer.from(JSON.stringify(metadata))
  const iv = randomBytes(12)
  const cipher = createCipheriv('aes-256-gcm', key, iv).setAAD(authenticated)
  const headerWith = (tag: Buffer): EncryptedBackupHeader => ({
    ...metadata,
    iv: iv.toString('base64url'),
    tag: tag.toString('base64url'),
    authenticatedMetadata: authenticated.toString('base64url'),
  })

  // The tag is known last, but its length is fixed: a header with an empty one keeps the room.
  await using target = await open(container, 'w', 0o600)
  await target.writeFile(headOf(headerWith(Buffer.alloc(TAG_BYTES))))
  await writeSteadily(target, async () => {
    for await (const piece of piecesOf(plainFile)) await target.writeFile(cipher.update(piece))
  })
  cipher.final()
  const header = headerWith(cipher.getAuthTag())
  await target.write(headOf(header), { position: 0 })
  return { header, cipherSha256: await sha256(container), sizeBytes: (await target.stat()).size }
}

/** Reads without a wait. Each piece is overwritten by the next. */
function* piecesAtOnce(file: string, start = 0, size = PIECE): Generator<Buffer> {
  const handle = openSync(file, 'r')
  const piece = Buffer.allocUnsafe(size)
  try {
    for (let position = start; ; position += size) {
      const length = readSync(handle, piece, 0, size, position)
      if (length === 0) return
      yield piece.subarray(0, length)
    }
  } finally {
    closeSync(handle)
  }
}

function bytesAt(file: string, start: number, length: number): Buffer {
  const [bytes = Buffer.alloc(0)] = piecesAtOnce(file, start, length)
  return bytes
}

export function sha256AtOnce(file: string): string {
  const hash = createHash('sha256')
  for (const piece of piecesAtOnce(file)) hash.update(piece)
  return hash.digest('hex')
}

/** A container of either form, as far as it can be read without the key. */
interface Locked {
  readonly header: Untrusted
  readonly iv: unknown
  readonly tag: unknown
  /** Desktops of the first version, and all phones, seal the file alone. */
  readonly hasMetadata: boolean
  readonly ciphertext: Iterable<Buffer>
}

/** The decoder takes both alphabets. */
const fromBase64 = (text: unknown) => Buffer.from(asText(text), 'base64')

function readDesktopForm(file: string, headerLength: number): Locked {
  const end = HEADER_START + headerLength
  const isWithin = end < statSync(file).size && headerLength <= PIECE
  const header = isWithin ? jsonRecord(bytesAt(file, HEADER_START, headerLength).toString()) : undefined
  if (!header) throw new Error('Corrupt Orvanta backup header')
  const hasMetadata = Number(asText(header.version)) >= 2
  return { header, iv: header.iv, tag: header.tag, hasMetadata, ciphertext: piecesAtOnce(file, end) }
}

/** Phones write one JSON document, with the ciphertext inside. */
function readPhoneForm(file: string): Locked {
  const document = jsonRecord(readFileSync(file, 'utf8'))
  if (document?.format !== 'Quillmart-Protected-Backup' || ![1, 2].includes(Number(asText(document.version))))
    throw new Error('Invalid Orvanta encrypted backup')
  return {
    header: { ...document, sourceCreatedAt: document.createdAt, appVersion: document.appVersion || 'Android' },
    iv: document.nonce,
    tag: document.mac,
    hasMetadata: false,
    ciphertext: [fromBase64(document.cipherText)],
  }
}

function readContainer(file: string): Locked {
  const start = bytesAt(file, 0, HEADER_START)
  const isDesktopForm = start.length === HEADER_START && start.subarray(0, MAGIC.length).equals(MAGIC)
  return isDesktopForm ? readDesktopForm(file, start.readUInt32BE(MAGIC.length)) : readPhoneForm(file)
}

/** The bytes for which the tag vouches, once they are seen to say what the clear header says. */
function authenticatedMetadata(header: Untrusted): Buffer {
  if (!header.authenticatedMetadata) throw new Error('Orvanta backup is missing authenticated metadata')
  const bytes = fromBase64(header.authenticatedMetadata)
  const vouched = jsonRecord(bytes.toString())
  const written = (member: unknown) => JSON.stringify(member ?? null)
  if (!vouched || protectedMembers.some((name) => written(vouched[name]) !== written(header[name])))
    throw new Error('Orvanta backup metadata authentication failed')
  return bytes
}

/** The cipher's own words tell an owner nothing. */
function unlessDamaged<Result>(step: () => Result): Result {
  try {
    return step()
  } catch (cause) {
    throw new Error('This backup is damaged or was sealed with another recovery key', { cause })
  }
}

/**
 * Opens a container into a file and answers its header. Only when it has answered may the file be read: the tag and the
 * checksum are known at the last byte.
 */
export function unpack(container: string, plainFile: string, key: Buffer, ownVaultId: string): Untrusted {
  const { header, iv, tag, hasMetadata, ciphertext } = readContainer(container)
  if (!fitsKey(header.keyFingerprint, key)) throw new Error('The imported recovery key does not match this backup')
  if (ownVaultId && header.vaultId && header.vaultId !== ownVaultId)
    throw new Error('This backup belongs to a different Orvanta continuity vault')
  const decipher = unlessDamaged(() =>
    createDecipheriv('aes-256-gcm', key, fromBase64(iv), { authTagLength: TAG_BYTES }).setAuthTag(fromBase64(tag)),
  )
  if (hasMetadata) decipher.setAAD(authenticatedMetadata(header))

  const hash = createHash('sha256')
  const target = openSync(plainFile, 'w', 0o600)
  try {
    for (const piece of ciphertext) {
      const plain = decipher.update(piece)
      hash.update(plain)
      writeFileSync(target, plain)
    }
  } finally {
    closeSync(target)
  }
  unlessDamaged(() => decipher.final())
  if (header.plainSha256 && header.plainSha256 !== hash.digest('hex'))
    throw new Error('Decrypted backup checksum failed')
  return header
}
