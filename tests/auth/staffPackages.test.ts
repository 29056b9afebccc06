/*
 * Checks what a device accepts from its cloud: sealed staff packages, signed settings and join
 * receipts. One database and one recipient key pair serve both tests, and the recipient is bound
 * to the cloud's signing key before anything is installed. Packages are sealed to the recipient's
 * public key and then signed, so a case can break either layer by itself. The clock stands at NOW,
 * which lets limits be tested to the millisecond.
 */
import assert from 'node:assert/strict'
import { randomUUID } from 'node:crypto'
import { readFileSync, writeFileSync } from 'node:fs'
import { after, test } from 'node:test'
import { chain } from '../../src/app/migrations.ts'
import { cacheBusinessConfigurationAuthorityV24 } from '../../src/auth/managed/configuration.ts'
import { installManagedStaffPackageV24 } from '../../src/auth/managed/install.ts'
import { isManaged, managedStaffContextV24 } from '../../src/auth/managed/marker.ts'
import { openStaffJoinReceiptV24 } from '../../src/auth/managed/receipt.ts'
import { createOfflineStaffRecipientV24 } from '../../src/auth/managed/state.ts'
import { protect, unprotect } from '../../src/auth/managed/storage.ts'
import { setClock } from '../../src/db/clock.ts'
import { getDatabasePath, initDatabase } from '../../src/db/open.ts'
import { value } from '../../src/db/sql.ts'
import { installPlatform, type Platform } from '../../src/platform/platform.ts'
import { protectedStorage } from '../../src/platform/secrets.ts'
import { newKeys, publicText, sealFor, sha256, signed } from '../support/cloud/keys.ts'
import type { Json } from '../support/cloud/model.ts'
import { temporaryFolder } from '../support/folder.ts'

const NOW = Date.UTC(2026, 2, 2)
const HOUR = 3_600_000
/**
 * Stands in for the system's keyring. It hands out the same key at each call, so what was
 * protected once can be opened again later.
 */
const keyring = { getPassword: () => Buffer.alloc(32).toString('base64'), setPassword() {} }
// Has to be in place before the recipient is created, because its state is stored protected.
installPlatform({ protectedStorage: protectedStorage(() => keyring) } as Platform)
setClock(new Date(NOW))

const context = managedStaffContextV24(initDatabase(temporaryFolder(), chain))
const { db, scope } = context
after(() => db.close())
/**
 * Both can sign, but the recipient is told only the cloud's key. The stranger serves the refusals.
 */
const [cloud, stranger] = [{ keys: newKeys() }, { keys: newKeys() }]
const { publicKey } = createOfflineStaffRecipientV24(context, publicText(cloud.keys.signing))

const member = {
  staff_id: randomUUID(),
  username: 'till',
  full_name: 'Grace',
  role: 'salesperson',
  is_active: true,
  branch_ids: [scope.branchId],
}

/**
 * The member stands both in the readable header and in the sealed secret, so the two can be made
 * to disagree. The overrides are spread last and win over the valid defaults.
 */
function envelope(header: Json = {}, credential: Json = {}): Json {
  const lease = { revision: 2, issuedAt: NOW, expiresAt: NOW + 24 * HOUR }
  const secret = { ...member, salt: 'a'.repeat(32), hash: 'b'.repeat(128), ...credential }
  return sealFor(publicKey, { scope, ...lease, members: [member], ...header }, [secret])
}

test('only a package that the cloud signed for this device, and that is newer, is installed', () => {
  const install = (sealed: Json, by = cloud) => installManagedStaffPackageV24(context, signed(by, sealed))
  const stored = () => value(db, 'SELECT hex(protected_state) FROM offline_staff_recipient_v24')
  const first = envelope()
  assert.deepEqual(install(first), { count: 1, replay: false })
  const before = stored()
  // The very same package again is no error but a replay, and counts as installed.
  assert.deepEqual(install(first), { count: 1, replay: true })

  const next = envelope({ revision: 3 })
  const twin = { ...member, staff_id: randomUUID(), username: 'TILL' }
  // Cases are signed after they were changed, so the signature holds and a later check must refuse
  // them. With the edited context only the decryption notices. The renewal case is issued 1 ms
  // later but would end after 1 hour instead of 24.
  const cases: [Json, RegExp][] = [
    [envelope({ purpose: 'staff-password-reset' }), /purpose is invalid/],
    [envelope({ scope: { ...scope, deviceId: randomUUID() } }), /scope mismatch/],
    [envelope({ recipientFingerprint: '0'.repeat(64) }), /scope mismatch/],
    [envelope({ members: [member, twin] }), /members are invalid/],
    [envelope({ issuedAt: NOW - HOUR, expiresAt: NOW }), /expired or invalid/],
    [envelope({ issuedAt: NOW + 121_000 }), /expired or invalid/],
    [envelope({ expiresAt: NOW + 72 * HOUR + 1 }), /expired or invalid/],
    [envelope({ revision: 1 }), /revision rollback/],
    [envelope({ issuedAt: NOW + 1, expiresAt: NOW + HOUR }), /renewal rollback/],
    [envelope({ revision: 3 }, { role: 'owner' }), /credential identity mismatch/],
    [envelope({ revision: 3 }, { hash: 'b' }), /credential is invalid/],
    [{ ...next, tag: Buffer.from(next.tag, 'base64').toString('base64', 0, 4) }, /envelope is invalid/],
    [{ ...next, context: next.context.replace('"revision":3', '"revision":4') }, /authenticate/],
  ]
  for (const [sealed, refusal] of cases) assert.throws(() => install(sealed), refusal)
  assert.throws(() => install(next, stranger), /signature is invalid/)
  assert.throws(() => createOfflineStaffRecipientV24(context, publicText(stranger.keys.signing)), /approved recovery/)
  // The refused packages must not have touched the stored state at all.
  assert.equal(stored(), before)
  // The same revision may be renewed with a later end. An issue time 119 seconds ahead passes,
  // while 121 was refused above.
  assert.equal(install(envelope({ issuedAt: NOW + 119_000, expiresAt: NOW + 72 * HOUR })).replay, false)

  // As it was written before it held the cloud's address.
  const marker = `${getDatabasePath()}.shared-staff.bin`
  const { version, scope: own, watermark, lastWall } = unprotect<Json>(readFileSync(marker))
  // Only these four fields are written back, and the device must still count as managed without
  // the others.
  writeFileSync(marker, protect({ version, scope: own, watermark, lastWall }))
  assert.ok(isManaged(context))
})

test('signed settings never go back, and a receipt is short-lived', () => {
  // The digest is taken from the body argument before the changes are spread. A body given in
  // changes therefore no longer fits its digest, while one given as argument does.
  function cache(changes: Json, body = '{}', by = cloud): void {
    const manifest = { schema: 1, purpose: 'business-configuration', ...scope, revision: 2, body }
    cacheBusinessConfigurationAuthorityV24(
      context,
      signed(by, { ...manifest, digest: sha256(body).toString('hex'), ...changes }),
    )
  }
  cache({})
  assert.throws(() => cache({}, '{}', stranger), /configuration signature is invalid/)
  assert.throws(() => cache({ branchId: randomUUID() }), /configuration scope mismatch/)
  assert.throws(() => cache({ body: '[]' }), /manifest is invalid/)
  assert.throws(() => cache({ revision: 1 }), /authority rollback/)
  // The digest fits here, but revision 2 is already stored with other content, and a revision
  // can't change its meaning.
  assert.throws(() => cache({}, '[]'), /authority rollback/)

  const receiptFor = (minutes: number) =>
    openStaffJoinReceiptV24(
      context,
      sealFor(
        publicKey,
        { purpose: 'device-join-receipt', scope, expiresAt: NOW + minutes * 60_000 },
        { staff_id: 'a' },
      ),
    )
  assert.deepEqual(receiptFor(6), { staff_id: 'a' })
  // Zero minutes has already expired, and 8 is longer than a receipt may last; 6 was accepted.
  for (const minutes of [0, 8]) assert.throws(() => receiptFor(minutes), /scope or expiry is invalid/)
})
