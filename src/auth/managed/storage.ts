import type { Db } from '../../db/sql.ts'
import { platform } from '../../platform/platform.ts'

/** The system words its failures as it likes: they are known by this type. */
export class ProtectedStorageError extends Error {}

export function assertProtectedStorage(): void {
  if (!platform().protectedStorage.available())
    throw new ProtectedStorageError('Protected operating-system storage is required for offline staff provisioning')
}

/** The key is gone, since the system itself still seals and opens. */
const KEY_GONE =
  'This computer can no longer open the staff’s sign-ins. Windows is new, or the data folder came from another ' +
  'computer. Close Orvanta, rename the folder %APPDATA%\\Quillmart, and join the business again.'

function bySystem<Result>(work: () => Result, refusal?: string): Result {
  try {
    return work()
  } catch (cause) {
    assertProtectedStorage()
    throw new ProtectedStorageError(refusal ?? (cause as Error).message, { cause })
  }
}

/** Seals a record for this computer. */
export function protect(record: object): Uint8Array {
  return bySystem(() => platform().protectedStorage.seal(JSON.stringify(record)))
}

export function unprotect<Stored>(sealed: Uint8Array): Stored {
  return JSON.parse(bySystem(() => platform().protectedStorage.open(sealed), KEY_GONE))
}

/**
 * Opens as `open` does, but only once while the bytes stay the same: every request looks at the same few records, and
 * the system's keyring is slow. It keeps what was read, never what was concluded from it.
 */
export function keepingOpened<Opened>(open: (sealed: Uint8Array) => Opened) {
  const kept = new WeakMap<Db, Map<string, { sealed: Uint8Array; opened: Opened }>>()
  return (db: Db, sealed: Uint8Array, name = ''): Opened => {
    const known = kept.get(db) ?? new Map()
    const last = known.get(name)
    if (last && Buffer.compare(last.sealed, sealed) === 0) return last.opened
    const opened = open(sealed)
    kept.set(db, known.set(name, { sealed, opened }))
    return opened
  }
}

/** Derives something of an opened record once, for as long as that record is kept. */
export function oncePer<Source extends object, Derived>(derive: (source: Source) => Derived) {
  const kept = new WeakMap<Source, Derived>()
  return (source: Source): Derived => {
    if (!kept.has(source)) kept.set(source, derive(source))
    return kept.get(source) as Derived
  }
}
