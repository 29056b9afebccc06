/*
 * Tells the owner how the link to the phones stands and, on a test installation, writes the
 * business to an encrypted file with its key in a second one. The export builds and seals the
 * snapshot, asks for a folder, makes sure that the business is still the same, writes both files
 * and then notes the checkpoint in mobile_sync_state. The key epoch in the sealed file comes from
 * the same status that the owner sees.
 */
import { createCipheriv, randomBytes } from 'node:crypto'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { now, sqlTime } from '../../db/clock.ts'
import { writeWhole } from '../../db/files.ts'
import { type Db, get, update } from '../../db/sql.ts'
import { asText } from '../../gateway/input.ts'
import { operation, type Request } from '../../gateway/operation.ts'
import { platform } from '../../platform/platform.ts'
import { buildMobileBootstrap, type MobileBootstrap, mobileIdentity, ownerAddress } from './snapshot.ts'

const HISTORY_DAYS = 365

const protectedWords = [
  'password_hash',
  'password_salt',
  'smtp_host',
  'verification_hash',
  'oauth_client_id',
  'private_key',
  'recovery_key',
]

/** Only a test installation hands out the whole business in a file, with its key beside it. */
const isTestInstallation = () => process.env.QUILLMART_MOBILE_BOOTSTRAP_UAT === '1'

/**
 * The shape of the row read in mobileSyncStatus. Its names must match the aliases in that SELECT,
 * since the cast checks nothing.
 */
interface MobileState {
  readonly enabled: 0 | 1
  readonly transport: string
  readonly localDeviceId: string
  readonly keyEpoch: number
  readonly latestBootstrapSequence: number
  readonly latestBootstrapAt: string | null
  readonly lastSuccessAt: string | null
  readonly lastError: string | null
  readonly pendingEvents: number
  readonly activeDevices: number
}

function mobileSyncStatus(db: Db) {
  const { verifiedEmail, verifiedAt } = ownerAddress(db)
  const state = get(
    db,
    `SELECT enabled, transport, local_device_id AS localDeviceId, key_epoch AS keyEpoch,
       latest_bootstrap_sequence AS latestBootstrapSequence, latest_bootstrap_at AS latestBootstrapAt,
       last_success_at AS lastSuccessAt, last_error AS lastError,
       (SELECT COUNT(*) FROM sync_outbox WHERE status IN ('pending', 'failed')) AS pendingEvents,
       (SELECT COUNT(*) FROM linked_devices WHERE status = 'active') AS activeDevices
     FROM mobile_sync_state WHERE id = 1`,
  ) as unknown as MobileState
  return {
    ...mobileIdentity(db),
    ...state,
    ownerVerified: !!verifiedEmail && !!verifiedAt,
    verifiedOwnerEmail: verifiedEmail,
    bootstrapUatEnabled: isTestInstallation(),
  }
}

/** Every export has a key of its own. */
function seal(snapshot: MobileBootstrap, keyEpoch: number) {
  const json = JSON.stringify(snapshot)
  // With its quotes, a word matches a member name or a value that is exactly that word. A note
  // that merely mentions private_key doesn't stop the export.
  const leaked = protectedWords.find((word) => json.includes(`"${word}"`))
  if (leaked) throw new Error(`Unsafe Mobile bootstrap field detected: ${leaked}`)
  // GCM fails if a nonce comes twice under one key, so both are drawn anew for each call.
  const key = randomBytes(32)
  const nonce = randomBytes(12)
  const cipher = createCipheriv('aes-256-gcm', key, nonce)
  // final() has to run before getAuthTag() below: the tag isn't there until the last block is
  // done.
  const ciphertext = Buffer.concat([cipher.update(json, 'utf8'), cipher.final()])
  const { businessId, storeId, dataEpoch, protocolVersion, schemaVersion } = snapshot
  // Goes into both files, so that a key can be matched with its envelope.
  const whose = { businessId, storeId, dataEpoch, keyEpoch }
  const createdAt = now().toISOString()
  const envelope = {
    format: 'Quillmart-Mobile-Encrypted-Bootstrap',
    version: 1,
    algorithm: 'AES-256-GCM',
    protocolVersion,
    bootstrapSchemaVersion: schemaVersion,
    ...whose,
    createdAt,
    nonce: nonce.toString('base64'),
    ciphertext: ciphertext.toString('base64'),
    tag: cipher.getAuthTag().toString('base64'),
  }
  const keyPackage = {
    format: 'Quillmart-Mobile-Bootstrap-Key',
    version: 1,
    ...whose,
    key: key.toString('base64'),
    createdAt,
    uatOnly: true,
  }
  return { envelope, keyPackage }
}

/**
 * Corner Shop (Main)! becomes Corner-Shop-Main. A name without a Latin letter, digit, underscore
 * or hyphen leaves nothing, and Quillmart takes its place.
 */
function fileStem(shopName: string): string {
  const plain = shopName.replace(/[^\w-]+/g, '-').replace(/^-+|-+$/g, '')
  return `${plain.slice(0, 50) || 'Quillmart'}-Mobile-Bootstrap-v1`
}

/** Written anew, so that a file of that name doesn't pass on its own permissions. */
function writePrivate(path: string, content: string): void {
  writeWhole(path, (temporary) => writeFileSync(temporary, content, { mode: 0o600 }))
}

const countsOf = (snapshot: MobileBootstrap) => ({
  staff: snapshot.staff.length,
  products: snapshot.products.length,
  sales: snapshot.sales.length,
  inventoryMovements: snapshot.inventoryMovements.length,
  expenses: snapshot.expenses.length,
  receivables: snapshot.customerReceivables.length,
  payables: snapshot.supplierPayables.length,
})

async function exportBootstrapUat({ db, hold }: Request) {
  if (!isTestInstallation()) throw new Error('Local Mobile bootstrap export is available only in UAT mode')
  const snapshot = buildMobileBootstrap(db, HISTORY_DAYS)
  const { envelope, keyPackage } = seal(snapshot, mobileSyncStatus(db).keyEpoch)
  // Taken with no wait since the snapshot was built, so it covers the whole time that the folder
  // dialog is open.
  const again = hold('Business changed while choosing the folder. Try again.')
  const folder = await platform().chooseFolder({ title: 'Choose folder for encrypted Orvanta Mobile bootstrap (UAT)' })
  // Nothing is written to a folder and no checkpoint noted, though global ids given out while
  // building the snapshot may stay.
  if (!folder) return { canceled: true } as const
  again()

  const { businessId, storeId, checkpointSequence, business } = snapshot
  const path = join(folder, `${fileStem(asText(business.shopName))}.orvabootstrap`)
  // The key's file name ends in .orvabootstrapkey, so the pair stands together in a listing.
  const keyPath = `${path}key`
  writePrivate(path, JSON.stringify(envelope))
  writePrivate(keyPath, JSON.stringify(keyPackage, null, 2))
  // Comes after both files: if writing either fails, the earlier checkpoint stands.
  update(db, 'mobile_sync_state', 1, {
    latest_bootstrap_sequence: checkpointSequence,
    latest_bootstrap_at: sqlTime(),
    last_error: null,
    updated_at: sqlTime(),
  })
  return {
    canceled: false,
    path,
    keyPath,
    businessId,
    storeId,
    checkpointSequence,
    counts: countsOf(snapshot),
  } as const
}

const owner = { roles: ['owner'] } as const

export const mobile = {
  status: operation(owner, ({ db }) => mobileSyncStatus(db)),
  exportBootstrapUat: operation(owner, exportBootstrapUat),
}
