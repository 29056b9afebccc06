import { readFileSync, rmSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { writeWhole } from '../db/files.ts'
import { getDatabasePath } from '../db/open.ts'
import { platform } from '../platform/platform.ts'
import { isRecord } from './input.ts'

interface SecretText {
  /** Nothing when the file is missing, or can't be opened on this computer. */
  read(): string | undefined
  /** Replaces the whole file. */
  write(text: string): void
  /** Never fails: a file that stays is replaced by the next writing. */
  remove(): void
}

/** A text beside the database, sealed by the system for this computer. Each business has its own, and no backup. */
export function secretText(name: string, unavailableMessage: string): SecretText {
  const path = () => join(dirname(getDatabasePath()), name)
  return {
    read() {
      try {
        // The file first: where nothing is stored, a locked keyring must not be woken.
        const sealed = readFileSync(path())
        return platform().protectedStorage.open(sealed)
      } catch {
        return undefined
      }
    },
    write(text) {
      const storage = platform().protectedStorage
      if (!storage.available()) throw new Error(unavailableMessage)
      const sealed = storage.seal(text)
      writeWhole(path(), (temporary) => writeFileSync(temporary, sealed, { mode: 0o600 }))
    },
    remove() {
      try {
        rmSync(path(), { force: true })
      } catch {
        // The caller's work stands, even if the file can't be removed.
      }
    },
  }
}

interface SecretFile<Secrets> {
  /** Empty when the file holds no record, or none that can be opened. */
  read(): Partial<Secrets>
  write(secrets: Partial<Secrets>): void
  remove(): void
}

/** The same for several secrets together. */
export function secretFile<Secrets extends object>(name: string, unavailableMessage: string): SecretFile<Secrets> {
  const { read, write, remove } = secretText(name, unavailableMessage)
  return {
    read() {
      try {
        const secrets: unknown = JSON.parse(read() ?? '{}')
        return isRecord(secrets) ? (secrets as Partial<Secrets>) : {}
      } catch {
        return {}
      }
    },
    write: (secrets) => write(JSON.stringify(secrets)),
    remove,
  }
}
