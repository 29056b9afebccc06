import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import { createRequire } from 'node:module'
import type { ProtectedStorage } from './platform.ts'

/** Where the system keeps the one key: its keyring for the current user. */
export interface Keyring {
  getPassword(): string | null
  setPassword(key: string): void
}

const unavailable = 'Protected storage is unavailable'
const IV = 12
const TAG = 16

/**
 * Secrets are sealed with AES-256-GCM under one random key, which only the system's keyring holds. Where there is no
 * keyring, nothing is sealed: a key in a file beside the secrets would protect nothing.
 */
export function protectedStorage(openKeyring: () => Keyring): ProtectedStorage {
  function readKey(create: boolean): Buffer {
    let stored: string | null
    try {
      const keyring = openKeyring()
      stored = keyring.getPassword()
      if (!stored && create) {
        keyring.setPassword(randomBytes(32).toString('base64'))
        stored = keyring.getPassword()
      }
    } catch {
      throw new Error(unavailable)
    }
    const key = Buffer.from(stored ?? '', 'base64')
    if (key.length !== 32) throw new Error(unavailable)
    return key
  }

  return {
    available() {
      try {
        return readKey(true).length > 0
      } catch {
        return false
      }
    },
    seal(text) {
      const iv = randomBytes(IV)
      const cipher = createCipheriv('aes-256-gcm', readKey(true), iv)
      const sealed = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()])
      return Buffer.concat([iv, cipher.getAuthTag(), sealed])
    },
    open(bytes) {
      const sealed = Buffer.from(bytes)
      if (sealed.length < IV + TAG) throw new Error('The protected file is damaged')
      const decipher = createDecipheriv('aes-256-gcm', readKey(false), sealed.subarray(0, IV))
      decipher.setAuthTag(sealed.subarray(IV, IV + TAG))
      return decipher.update(sealed.subarray(IV + TAG)).toString('utf8') + decipher.final('utf8')
    },
  }
}

/**
 * Loaded at first use: most starts need no secret. On Linux the library would else fall back to a store in the kernel's
 * memory, and every secret would be lost at the next start of the computer.
 */
export function systemKeyring(): Keyring {
  const { Entry } = createRequire(import.meta.url)('@napi-rs/keyring') as typeof import('@napi-rs/keyring')
  return new Entry('Orvanta', 'protected-storage', { linux: { store: 'secret-service' } })
}
