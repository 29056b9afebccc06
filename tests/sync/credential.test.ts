/*
 * Checks which server addresses sync accepts and how the device token is kept on disk. Both tests
 * install a partial platform that holds just what the code under test reads, and each step
 * replaces the one before.
 */
import assert from 'node:assert/strict'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { chain } from '../../src/app/migrations.ts'
import { initDatabase } from '../../src/db/open.ts'
import { update } from '../../src/db/sql.ts'
import { installPlatform, type Platform } from '../../src/platform/platform.ts'
import { protectedStorage } from '../../src/platform/secrets.ts'
import { connectedAccessV201, saveCredential } from '../../src/sync/credential.ts'
import { normalizeSyncServerUrl } from '../../src/sync/serverUrl.ts'
import { temporaryFolder } from '../support/folder.ts'

test('plain http is for a nearby server in development alone', () => {
  const cases = [
    [' https://cloud.invalid/shop// ', true, '', 'https://cloud.invalid/shop'],
    ['cloud.invalid', false, '1', /URL is invalid/],
    ['ftp://localhost', false, '1', /requires HTTPS/],
    ['http://localhost', true, '1', /rejects plaintext/],
    ['http://localhost', false, '', /requires HTTPS/],
    ['http://172.31.0.9:8080', false, '1', 'http://172.31.0.9:8080'],
    ['http://172.32.0.9', false, '1', /loopback\/private/],
    ['http://10.0.0.1.cloud.invalid', false, '1', /loopback\/private/],
  ] as const
  for (const [address, packaged, allowed, outcome] of cases) {
    installPlatform({ packaged } as Platform)
    process.env.QUILLMART_SYNC_ALLOW_HTTP = allowed
    if (typeof outcome === 'string') assert.equal(normalizeSyncServerUrl(address), outcome)
    else assert.throws(() => normalizeSyncServerUrl(address), outcome, address)
  }
})

test('the token is stored sealed, and counts as none for another user of the computer', () => {
  // Each user gets a key of 32 bytes filled with his number, so two users never share one. Setting
  // a password does nothing, which keeps the keys fixed.
  const signInAs = (user: number) => {
    const keyring = { getPassword: () => Buffer.alloc(32, user).toString('base64'), setPassword() {} }
    installPlatform({ protectedStorage: protectedStorage(() => keyring) } as Platform)
  }
  const folder = temporaryFolder()
  using db = initDatabase(folder, chain)
  // The token alone makes no connection: the enrollment needs its server address as well.
  update(db, 'v2_sync_enrollment', 1, { server_url: 'https://cloud.invalid' })
  signInAs(1)
  saveCredential('the-device-token')
  assert.equal(connectedAccessV201().deviceToken, 'the-device-token')
  // The raw bytes of the file are searched, so a token written as plain text would be found.
  assert.equal(readFileSync(join(folder, 'v2-sync-device-token.bin')).includes('the-device-token'), false)
  // The file stays as it was and only the key changes, so the failure below comes from the token
  // that can't be opened.
  signInAs(2)
  assert.throws(connectedAccessV201, /connected enrollment is not configured/)
})
