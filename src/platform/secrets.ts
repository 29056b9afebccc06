import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import { appendFileSync, existsSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { join } from 'node:path'
import type { DpapiBindings } from '@primno/dpapi'
import type { ProtectedStorage } from './platform.ts'

/** Where the system keeps the one key. */
interface Keyring {
  getPassword(): string | null
  setPassword(key: string): void
}

const unavailable = 'Protected storage is unavailable'
const IV = 12
const TAG = 16

/**
 * Secrets are sealed with AES-256-GCM under one random key, which only the system's keyring holds. Where there is no
 * keyring, nothing is sealed: a plain key in a file beside the secrets would protect nothing.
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

/** Begins a line that Windows sealed for this computer. Older lines were sealed for the user, by his password. */
const FOR_COMPUTER = 'computer:'

/**
 * The key in a file, sealed by Windows for this computer: what it seals for a user is lost once somebody resets his
 * password. A data folder that was brought from another computer holds a key that nobody can open here, and may go back:
 * so a new key gets a new line, and the first line that opens counts.
 */
export function sealedKeyFile(file: string, dpapi: DpapiBindings): Keyring {
  const seal = (key: string) =>
    FOR_COMPUTER + Buffer.from(dpapi.protectData(Buffer.from(key), null, 'LocalMachine')).toString('base64')

  function open(line: string): string | undefined {
    const scope = line.startsWith(FOR_COMPUTER) ? 'LocalMachine' : 'CurrentUser'
    const sealed = Buffer.from(line.replace(FOR_COMPUTER, ''), 'base64')
    try {
      return Buffer.from(dpapi.unprotectData(sealed, null, scope)).toString()
    } catch {
      // Another computer's or user's, or cut short by a power failure.
    }
  }

  /** Puts the same key first in a line that outlives the user's password. */
  function renew(key: string, lines: readonly string[]): void {
    // Another window may be doing the same.
    const renewed = `${file}.${process.pid}`
    try {
      writeFileSync(renewed, [seal(key), ...lines].join('\n'), { flush: true })
      renameSync(renewed, file)
    } catch {
      // The old line still serves, and the next reading tries again.
    }
  }

  return {
    getPassword() {
      const lines = existsSync(file) ? readFileSync(file, 'utf8').split('\n').filter(Boolean) : []
      for (const line of lines) {
        const key = open(line)
        if (!key) continue
        if (!line.startsWith(FOR_COMPUTER)) renew(key, lines)
        return key
      }
      return null
    },
    setPassword: (key) => appendFileSync(file, `\n${seal(key)}`, { flush: true }),
  }
}

/** The libraries are loaded at first use: most starts need no secret. */
export function systemKeyring(dataRoot: string): Keyring {
  const load = createRequire(import.meta.url)
  // The keyring's library needs the Visual C++ runtime, which a fresh Windows lacks.
  if (process.platform === 'win32')
    return sealedKeyFile(join(dataRoot, 'protected-storage.key'), load('@primno/dpapi').Dpapi)
  const { Entry } = load('@napi-rs/keyring') as typeof import('@napi-rs/keyring')
  // On Linux it would else fall back to the kernel's memory, and lose every secret at the next start of the computer.
  return new Entry('Orvanta', 'protected-storage', { linux: { store: 'secret-service' } })
}
