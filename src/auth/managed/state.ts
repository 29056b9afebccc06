import { now } from '../../db/clock.ts'
import { type InstallationIdentity, isSameIdentity } from '../../db/identity.ts'
import { type Db, run, value } from '../../db/sql.ts'
import { sha256 } from '../../gateway/fingerprint.ts'
import { newKeyPair, open, publicKeyOf, type SealedEnvelope, type SignedAuthority } from './envelope.ts'
import { scopeOf } from './packages.ts'
import { keepingOpened, oncePer, protect, unprotect } from './storage.ts'

/** A database, and whose staff it is asked about. */
export interface ManagedStaffContext {
  readonly db: Db
  readonly scope: InstallationIdentity
}

/** What this device knows of its staff, in one sealed row. The private key stands there too, and never leaves this file. */
export interface RecipientState {
  readonly scope: InstallationIdentity
  readonly publicKey: string
  /** The cloud's key, trusted at first use and for good. */
  readonly trustedSigningKey: string
  /** Of the installed package: 0 and none before the first. */
  readonly revision: number
  readonly digest: string | null
  /** The latest time that a check has seen. */
  readonly lastClock: number
  readonly signed?: SignedAuthority
  /** The cloud has withdrawn the package: nobody works until another one is installed. */
  readonly blocked?: boolean
  readonly lastIssuedAt?: number
  readonly lastExpiresAt?: number
  /** The local user of each staff id. A binding is never changed or dropped. */
  readonly userIds?: Readonly<Record<string, number>>
  readonly configuration?: { readonly signed: SignedAuthority; readonly revision: number; readonly digest: string }
}

type StoredState = RecipientState & { readonly privateKey: string }

/** How far the clock may stand behind a time that was seen already. */
export const CLOCK_TOLERANCE = 120_000
/** A time that was seen is written down only this often: else every request would cost a commit. */
export const CLOCK_SAVED_EVERY = 60_000

export const nowMs = () => now().getTime()

const sealedState = (db: Db) =>
  value<Uint8Array>(db, 'SELECT protected_state FROM offline_staff_recipient_v24 WHERE id = 1')

/** Whether this desktop trusts a key of the cloud, and has its own. */
export function hasRecipient(db: Db): boolean {
  return value(db, 'SELECT 1 FROM offline_staff_recipient_v24 WHERE id = 1') !== undefined
}

/** It doesn't query, so an SQL function may call it. */
export const openState = keepingOpened((sealed): RecipientState => {
  const { privateKey: _, ...state } = unprotect<StoredState>(sealed)
  return state
})

function requireSealed(db: Db): Uint8Array {
  const sealed = sealedState(db)
  if (!sealed) throw new Error('Offline staff recipient is not provisioned')
  return sealed
}

export function readState({ db, scope }: ManagedStaffContext): RecipientState {
  const asked = scopeOf(scope)
  const state = openState(db, requireSealed(db))
  if (!isSameIdentity(state.scope, asked)) throw new Error('Offline staff scope mismatch')
  return state
}

function store(db: Db, state: StoredState): void {
  run(db, 'INSERT OR REPLACE INTO offline_staff_recipient_v24 (id, protected_state) VALUES (1, ?)', protect(state))
}

export function saveState({ db }: ManagedStaffContext, changes: Partial<RecipientState>): void {
  store(db, { ...unprotect<StoredState>(requireSealed(db)), ...changes })
}

/** Opens what was sealed to this device. */
export function openOwn({ db }: ManagedStaffContext, envelope: SealedEnvelope, wrongKey: string): unknown {
  return open(unprotect<StoredState>(requireSealed(db)).privateKey, envelope, wrongKey)
}

/** Makes this device's key pair, once, and trusts the cloud's key from then on. */
export function createOfflineStaffRecipientV24(
  context: ManagedStaffContext,
  trustedSigningKey: string,
): { publicKey: string } {
  const scope = scopeOf(context.scope)
  publicKeyOf(trustedSigningKey, 'ed25519', 'Offline staff signing key is invalid')
  if (!hasRecipient(context.db))
    store(context.db, { scope, ...newKeyPair(), trustedSigningKey, revision: 0, digest: null, lastClock: 0 })
  const state = readState(context)
  if (state.trustedSigningKey !== trustedSigningKey)
    throw new Error('Offline staff signing key change requires approved recovery')
  return { publicKey: state.publicKey }
}

/** Drops a key pair that was made for another business or branch, and has never received a package. */
export function dropStrayRecipient({ db, scope }: ManagedStaffContext): void {
  const sealed = sealedState(db)
  const state = sealed && openState(db, sealed)
  if (state?.revision === 0 && !isSameIdentity(state.scope, scope)) run(db, 'DELETE FROM offline_staff_recipient_v24')
}

const seenClock = new WeakMap<Db, number>()

const latestSeen = (db: Db, state: RecipientState) => Math.max(state.lastClock, seenClock.get(db) ?? 0)

export function isClockSetBack(db: Db, state: RecipientState, time: number): boolean {
  return time + CLOCK_TOLERANCE < latestSeen(db, state)
}

/** Remembers the time, so that a lease can't be stretched by setting the clock back. */
export function noteClock(context: ManagedStaffContext, state: RecipientState, time: number, when?: 'save now'): void {
  const lastClock = Math.max(time, latestSeen(context.db, state))
  seenClock.set(context.db, lastClock)
  if (lastClock - state.lastClock >= (when ? 1 : CLOCK_SAVED_EVERY)) saveState(context, { lastClock })
}

export function forgetLaterClock(context: ManagedStaffContext, time: number): void {
  if (!isClockSetBack(context.db, readState(context), time)) return
  seenClock.set(context.db, time)
  saveState(context, { lastClock: time })
}

/** What the marker remembers of the state: an older database, put back under it, doesn't match. */
export interface AuthorityWatermark {
  readonly revision: number
  readonly digest: string | null
  readonly configurationRevision?: number
  readonly configurationDigest?: string
  readonly bindings: string
}

export const offlineStaffAuthorityWatermarkV24 = oncePer(
  ({ revision, digest, configuration, userIds = {} }: RecipientState): AuthorityWatermark => ({
    revision,
    digest,
    ...(configuration && { configurationRevision: configuration.revision, configurationDigest: configuration.digest }),
    bindings: sha256(JSON.stringify(Object.entries(userIds).sort(([one], [other]) => (one < other ? -1 : 1)))),
  }),
)
