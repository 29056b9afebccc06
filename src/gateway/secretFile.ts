import { readFileSync, rmSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { writeWhole } from '../db/files.ts'
import { getDatabasePath } from '../db/open.ts'
import { platform } from '../platform/platform.ts'
import { isRecord } from './input.ts'

interface SecretFile<Secrets> {
  /** Empty when the file is missing, or can't be opened by this user on this computer. */
  read(): Partial<Secrets>
  /** Replaces the whole file. */
  write(secrets: Partial<Secrets>): void
  /** Never fails: a file that stays is replaced by the next writing. */
  remove(): void
}

/** A record of secrets beside the database, sealed by the system for the current user. No backup holds it. */
export function secretFile<Secrets extends object>(name: string, unavailableMessage: string): SecretFile<Secrets> {
  const path = () => join(dirname(getDatabasePath()), name)
  return {
    read() {
      try {
        // The file first: where nothing is stored, a locked keyring must not be woken.
        const sealed = readFileSync(path())
        const secrets: unknown = JSON.parse(platform().protectedStorage.open(sealed))
        return isRecord(secrets) ? (secrets as Partial<Secrets>) : {}
      } catch {
        return {}
      }
    },
    write(secrets) {
      const storage = platform().protectedStorage
      if (!storage.available()) throw new Error(unavailableMessage)
      const sealed = storage.seal(JSON.stringify(secrets))
      writeWhole(path(), (temporary) => writeFileSync(temporary, sealed, { mode: 0o600 }))
    },
    remove() {
      try {
        rmSync(path(), { force: true })
      } catch {
        // What called for the removal has happened all the same.
      }
    },
  }
}
