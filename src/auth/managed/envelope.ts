import {
  createCipheriv,
  createDecipheriv,
  createPrivateKey,
  createPublicKey,
  diffieHellman,
  generateKeyPairSync,
  hkdfSync,
  type KeyObject,
  randomBytes,
  verify,
} from 'node:crypto'
import { sha256 } from '../../gateway/fingerprint.ts'
import { asText } from '../../gateway/input.ts'
import { build } from '../../shared/build.ts'

/** A document that only the holder of one X25519 key can read. All but the context is base64. */
export interface SealedEnvelope {
  /** A header in the clear, which can't be changed without breaking the seal. */
  readonly context: string
  readonly ephemeralKey: string
  readonly nonce: string
  readonly ciphertext: string
  readonly tag: string
}

/** Bytes with the cloud's Ed25519 signature, both as base64url. */
export interface SignedAuthority {
  readonly payload: string
  readonly signature: string
}

const NONCE_BYTES = 12
const TAG_BYTES = 16

const bytesOf = (base64: unknown) => Buffer.from(asText(base64), 'base64')

export const fingerprintOfKey = (publicKey: string) => sha256(bytesOf(publicKey))

export function publicKeyOf(encoded: unknown, type: 'x25519' | 'ed25519', refusal: string): KeyObject {
  try {
    const key = createPublicKey({ key: bytesOf(encoded), format: 'der', type: 'spki' })
    if (key.asymmetricKeyType === type) return key
  } catch {
    // Bytes that are no key at all get the same answer.
  }
  throw new Error(refusal)
}

export function newKeyPair(): { publicKey: string; privateKey: string } {
  const { publicKey, privateKey } = generateKeyPairSync('x25519')
  return {
    publicKey: publicKey.export({ format: 'der', type: 'spki' }).toString('base64'),
    privateKey: privateKey.export({ format: 'der', type: 'pkcs8' }).toString('base64'),
  }
}

/** Runs the work with a secret, and leaves none of it in memory. */
export function wiping<Result>(secret: Buffer, work: (secret: Buffer) => Result): Result {
  try {
    return work(secret)
  } finally {
    secret.fill(0)
  }
}

function transportKey(own: string, publicKey: KeyObject, context: string): Buffer {
  const privateKey = wiping(bytesOf(own), (key) => createPrivateKey({ key, format: 'der', type: 'pkcs8' }))
  const salt = Buffer.from(sha256(context), 'hex')
  return wiping(diffieHellman({ privateKey, publicKey }), (secret) =>
    Buffer.from(hkdfSync('sha256', secret, salt, build.staffTransportLabel, 32)),
  )
}

export function seal(recipient: KeyObject, context: string, document: unknown): SealedEnvelope {
  const { publicKey: ephemeralKey, privateKey } = newKeyPair()
  const nonce = randomBytes(NONCE_BYTES)
  const cipher = wiping(transportKey(privateKey, recipient, context), (key) =>
    createCipheriv('aes-256-gcm', key, nonce),
  )
  cipher.setAAD(Buffer.from(context))
  const ciphertext = wiping(Buffer.from(JSON.stringify(document)), (plain) =>
    Buffer.concat([cipher.update(plain), cipher.final()]),
  )
  return {
    context,
    ephemeralKey,
    nonce: nonce.toString('base64'),
    ciphertext: ciphertext.toString('base64'),
    tag: cipher.getAuthTag().toString('base64'),
  }
}

/** `wrongKey` is the refusal of a one-time key that is none. */
export function open(privateKey: string, envelope: SealedEnvelope, wrongKey: string): unknown {
  const sender = publicKeyOf(envelope.ephemeralKey, 'x25519', wrongKey)
  const [nonce, tag] = [bytesOf(envelope.nonce), bytesOf(envelope.tag)]
  // The cipher would take a shorter tag, which can be guessed.
  if (nonce.length !== NONCE_BYTES || tag.length !== TAG_BYTES) throw new Error('Offline staff envelope is invalid')
  const decipher = wiping(transportKey(privateKey, sender, envelope.context), (key) =>
    createDecipheriv('aes-256-gcm', key, nonce),
  )
  decipher.setAAD(Buffer.from(envelope.context)).setAuthTag(tag)
  return wiping(decipher.update(bytesOf(envelope.ciphertext)), (plain) => {
    decipher.final()
    try {
      return JSON.parse(plain.toString())
    } catch {
      // The reader's own error would quote the secret.
      throw new Error('Offline staff envelope is invalid')
    }
  })
}

/** The bytes that the key has signed, or nothing. */
export function signedBytes(signingKey: string, { payload, signature }: SignedAuthority): Buffer | undefined {
  const bytes = Buffer.from(payload, 'base64url')
  const key = publicKeyOf(signingKey, 'ed25519', 'Offline staff signing key is invalid')
  return verify(null, bytes, key, Buffer.from(signature, 'base64url')) ? bytes : undefined
}
