/*
 * Signs documents for the server, and seals and opens envelopes between it and a desktop. Both
 * directions of sealing derive an AES-256-GCM key from an X25519 agreement, with the readable
 * context mixed into the key and authenticated beside the ciphertext. The context therefore has to
 * travel as the exact string it was sealed with; parsing and rewriting it would make the envelope
 * impossible to open.
 */
import {
  createCipheriv,
  createDecipheriv,
  createHash,
  createPublicKey,
  diffieHellman,
  generateKeyPairSync,
  hkdfSync,
  type KeyObject,
  randomBytes,
  sign,
} from 'node:crypto'
import type { CloudState, Json } from './model.ts'

/* The server's own cryptography. With a desktop it shares nothing but this label. */
const LABEL = 'orvanta-staff-provisioning-v1'

const bytes = (base64: string) => Buffer.from(base64, 'base64')

export const sha256 = (content: string | Buffer) => createHash('sha256').update(content).digest()

export const newKeys = () => ({ signing: generateKeyPairSync('ed25519'), sealing: generateKeyPairSync('x25519') })

export const publicText = ({ publicKey }: { publicKey: KeyObject }) =>
  publicKey.export({ format: 'der', type: 'spki' }).toString('base64')

const fingerprint = (publicKey: string) => sha256(bytes(publicKey)).toString('hex')

/** A document under the server's signature. */
export function signed({ keys }: Pick<CloudState, 'keys'>, document: Json) {
  // The signed bytes are themselves sent, so a reader can verify them without rebuilding the JSON.
  const payload = Buffer.from(JSON.stringify(document))
  const signature = sign(null, payload, keys.signing.privateKey)
  return { payload: payload.toString('base64url'), signature: signature.toString('base64url') }
}

/**
 * One side's private key and the other's public key give the same secret both ways. The hashed
 * context is the salt, so a changed context leads to another key.
 */
function agreedKey(privateKey: KeyObject, other: string, context: string): Buffer {
  const publicKey = createPublicKey({ key: bytes(other), format: 'der', type: 'spki' })
  return Buffer.from(hkdfSync('sha256', diffieHellman({ privateKey, publicKey }), sha256(context), LABEL, 32))
}

export function sealFor(recipient: string, header: Json, document: unknown): Json {
  const context = JSON.stringify({ schema: 1, recipientFingerprint: fingerprint(recipient), ...header })
  // A new key pair for each envelope; its public half goes along as `ephemeralKey`, which the
  // recipient needs to reach the same key.
  const once = generateKeyPairSync('x25519')
  const nonce = randomBytes(12)
  const cipher = createCipheriv('aes-256-gcm', agreedKey(once.privateKey, recipient, context), nonce)
  cipher.setAAD(Buffer.from(context))
  const ciphertext = Buffer.concat([cipher.update(JSON.stringify(document)), cipher.final()]).toString('base64')
  const tag = cipher.getAuthTag().toString('base64')
  return { context, ephemeralKey: publicText(once), nonce: nonce.toString('base64'), ciphertext, tag }
}

/** Opens what a desktop has sealed to the server. */
export function opened({ keys }: CloudState, envelope: Json): { header: Json; credentials: Json[] } {
  const key = agreedKey(keys.sealing.privateKey, envelope.ephemeralKey, envelope.context)
  const decipher = createDecipheriv('aes-256-gcm', key, bytes(envelope.nonce))
  decipher.setAAD(Buffer.from(envelope.context)).setAuthTag(bytes(envelope.tag))
  // `final` throws when the tag does not fit, before anything is parsed.
  const plain = Buffer.concat([decipher.update(bytes(envelope.ciphertext)), decipher.final()])
  return { header: JSON.parse(envelope.context), credentials: JSON.parse(plain.toString()) }
}
