/*
 * Seals one random file with pack at module level, then hands unpack byte strings built by the
 * tests: the container as written, changed headers over the same ciphertext, and two other layouts
 * sealed with a cipher of the tests' own. The first test must get the plaintext back, the second
 * expects a particular error for each case. Both write over the same container and output files,
 * so they work from the bytes read into memory beforehand.
 */
import assert from 'node:assert/strict'
import { createCipheriv, randomBytes } from 'node:crypto'
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { pack, unpack } from '../../src/services/backups/container.ts'
import { temporaryFolder } from '../support/folder.ts'
import { sha256 } from '../support/vault.ts'

const folder = temporaryFolder()
const [plainFile, container, opened] = ['plain', 'container', 'opened'].map((name) => join(folder, name)) as [
  string,
  string,
  string,
]
const key = Buffer.alloc(32, 7)
/** Ends in the middle of its third piece. */
const plain = randomBytes(2_500_000)
writeFileSync(plainFile, plain)
const facts = { appVersion: '2.4.0', vaultId: 'vault_a', checkpointPosition: '000123', dataEpoch: 2 }
const sealed = await pack(plainFile, container, key, facts)
const whole = readFileSync(container)
/**
 * A container starts with 8 bytes of magic and a big-endian header length at offset 8, so the
 * ciphertext follows at 12 plus that length.
 */
const ciphertext = whole.subarray(12 + whole.readUInt32BE(8))

/**
 * The four dots hold the place of the length, which counts the bytes of the JSON. JSON.stringify
 * drops undefined members, so a case can remove a member by setting it to undefined.
 */
function desktopForm(header: object, body: Buffer = ciphertext): Buffer {
  const json = Buffer.from(JSON.stringify(header))
  const start = Buffer.from('ORVABK1\n....')
  start.writeUInt32BE(json.length, 8)
  return Buffer.concat([start, json, body])
}

function open(bytes: Buffer, ownVault = 'vault_a') {
  writeFileSync(container, bytes)
  const header = unpack(container, opened, key, ownVault)
  assert.ok(readFileSync(opened).equals(plain))
  return header
}

const nonce = randomBytes(12)
const cipher = createCipheriv('aes-256-gcm', key, nonce)
/**
 * No additional data is set on this cipher, so header members can vary without breaking its tag.
 * The tag can be read only after final().
 */
const sealedAlone = Buffer.concat([cipher.update(plain), cipher.final()])
const firstVersion = (members: object) =>
  desktopForm(
    { version: 1, iv: nonce.toString('base64url'), tag: cipher.getAuthTag().toString('base64url'), ...members },
    sealedAlone,
  )
const phoneForm = (members: object) =>
  Buffer.from(
    JSON.stringify({
      format: 'Quillmart-Protected-Backup',
      version: '2',
      nonce: nonce.toString('base64'),
      mac: cipher.getAuthTag().toString('base64'),
      cipherText: sealedAlone.toString('base64'),
      ...members,
    }),
  )

test('containers of this version, of the first one and of phones open', () => {
  assert.deepEqual([sealed.cipherSha256, sealed.sizeBytes], [sha256(whole), whole.length])
  assert.deepEqual(open(whole), sealed.header)
  open(whole, '')
  open(firstVersion({ keyFingerprint: '4bb06f8e' }))
  const { appVersion, sourceCreatedAt } = open(phoneForm({ createdAt: '2026-05-04', plainSha256: sha256(plain) }))
  assert.deepEqual([appVersion, sourceCreatedAt], ['Android', '2026-05-04'])
})

test('a container that was changed, cut or sealed for another is refused', () => {
  const edited = (members: object) => desktopForm({ ...sealed.header, ...members })
  const damaged = /damaged or was sealed with another recovery key/
  // The cases differ in how far they get: 11 bytes are one short of the fixed start, while a wrong
  // plaintext checksum shows up only after decryption. The tag cut to 4 bytes matters because GCM
  // permits tags that short, so its length has to be refused as well.
  const cases: readonly (readonly [Buffer, RegExp])[] = [
    [desktopForm(sealed.header, Buffer.alloc(0)), /Corrupt Orvanta backup header/],
    [whole.subarray(0, 11), /Invalid Orvanta encrypted backup/],
    [whole.subarray(0, -1), damaged],
    [edited({ keyFingerprint: '4bb06f8f' }), /recovery key does not match this backup/],
    [edited({ vaultId: 'vault_b' }), /different Orvanta continuity vault/],
    [edited({ authenticatedMetadata: undefined }), /missing authenticated metadata/],
    [edited({ dataEpoch: '2' }), /metadata authentication failed/],
    [edited({ version: 1, dataEpoch: 3 }), damaged],
    [edited({ tag: Buffer.from(sealed.header.tag, 'base64url').subarray(0, 4).toString('base64url') }), damaged],
    [firstVersion({ plainSha256: sha256(whole) }), /Decrypted backup checksum failed/],
    [phoneForm({ version: 3 }), /Invalid Orvanta encrypted backup/],
    [phoneForm({ vaultId: 'vault_b' }), /different Orvanta continuity vault/],
  ]
  for (const [index, [bytes, message]] of cases.entries()) assert.throws(() => open(bytes), message, `case ${index}`)
})
