import { createHash, randomBytes, randomUUID } from 'node:crypto'
import { once } from 'node:events'
import { writeFileSync } from 'node:fs'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { createServer } from 'node:https'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { buffer } from 'node:stream/consumers'
import type { TestShop } from './business.ts'
import { testCertificate } from './certificate.ts'
import { temporaryFolder } from './folder.ts'

export interface StoredBackup {
  readonly id: string
  /** A test may put other bytes here: the download announces the checksum of the upload. */
  bytes: Buffer
  readonly metadata: Record<string, unknown>
}

interface VaultReply {
  readonly status: number
  readonly headers?: Record<string, string>
  /** Bytes go as they are, anything else as JSON. */
  readonly body: unknown
}

interface VaultCall {
  readonly method: string | undefined
  readonly path: string
  readonly headers: IncomingMessage['headers']
  readonly body: Buffer
}

/** Both generations of the vault, without a server and without a check of the token: any server can mount them. */
export interface VaultRoutes {
  /** Oldest first. */
  readonly backups: StoredBackup[]
  /** Nothing for a call that is none of the vault's. */
  answer(call: VaultCall): VaultReply | undefined
}

const generations = [
  {
    base: '/v1/device/backups',
    header: 'x-quillmart-backup-meta',
    checksum: 'cipherSha256',
    newId: () => `backup_${randomBytes(8).toString('hex')}`,
    stored: (id: string) => ({ backup: { id } }),
    entry: ({ id, bytes, metadata }: StoredBackup) => ({ ...metadata, id, sizeBytes: bytes.length }),
  },
  {
    base: '/api/v2/continuity/backups',
    header: 'x-quillmart-backup',
    checksum: 'cipher_sha256',
    newId: randomUUID,
    stored: (id: string) => ({ backup_id: id }),
    entry: ({ id, metadata }: StoredBackup) => ({
      ...metadata,
      backup_id: id,
      uploaded_at: metadata.created_at,
      status: 'stored',
    }),
  },
]

export const sha256 = (bytes: Buffer) => createHash('sha256').update(bytes).digest('hex')

export function vaultRoutes(): VaultRoutes {
  const backups: StoredBackup[] = []
  function answer({ method, path, headers, body }: VaultCall): VaultReply | undefined {
    if (path === '/v1/device/heartbeat') return { status: 200, body: { ok: true } }
    const vault = generations.find(({ base }) => path.startsWith(base))
    if (!vault) return undefined
    if (method === 'POST') {
      const metadata = JSON.parse(Buffer.from(String(headers[vault.header]), 'base64url').toString())
      if (metadata[vault.checksum] !== sha256(body) || headers['content-length'] !== String(body.length))
        return { status: 400, body: { error: 'checksum_mismatch' } }
      const id = vault.newId()
      backups.push({ id, bytes: body, metadata })
      return { status: 201, body: vault.stored(id) }
    }
    if (path === vault.base) return { status: 200, body: { backups: backups.map<object>(vault.entry).reverse() } }
    const found = backups.find(({ id }) => path === `${vault.base}/${id}/download`)
    if (!found) return { status: 404, body: { error: 'backup_not_found' } }
    const announced = { 'x-quillmart-cipher-sha256': String(found.metadata[vault.checksum]) }
    return { status: 200, headers: announced, body: found.bytes }
  }
  return { backups, answer }
}

export function sendReply(response: ServerResponse, { status, headers, body }: VaultReply): void {
  response.writeHead(status, headers).end(Buffer.isBuffer(body) ? body : JSON.stringify(body))
}

interface TestVault {
  readonly url: string
  /** For `openShop({ trust })`. */
  readonly cert: string
  readonly backups: StoredBackup[]
  readonly calls: VaultCall[]
  /** While set, the answer to every call. */
  refusal: VaultReply | undefined
  /** Runs once a call has arrived and before the server answers. */
  beforeAnswer: (() => unknown) | undefined
  stop(): Promise<void>
}

export const vaultToken = 'the-device-token'

/** Not on 127.0.0.1: nothing is uploaded by itself to a first-generation vault on the computer's own address. */
export async function startVault(): Promise<TestVault> {
  const { key, cert } = await testCertificate()
  const routes = vaultRoutes()
  const server = createServer({ key, cert }, async (request, response) => {
    const { method, url: path = '', headers } = request
    const call = { method, path, headers, body: await buffer(request) }
    vault.calls.push(call)
    await vault.beforeAnswer?.()
    const known = path.startsWith('/v1/')
      ? headers['x-quillmart-device-token'] === vaultToken
      : headers.authorization === `Bearer ${vaultToken}`
    const reply = known ? (vault.refusal ?? routes.answer(call)) : { status: 401, body: { error: 'unknown_token' } }
    sendReply(response, reply ?? { status: 404, body: {} })
  })
  await once(server.listen(0, '127.0.0.2').unref(), 'listening')
  const vault: TestVault = {
    url: `https://127.0.0.2:${(server.address() as AddressInfo).port}`,
    cert,
    backups: routes.backups,
    calls: [],
    refusal: undefined,
    beforeAnswer: undefined,
    async stop() {
      server.close().closeAllConnections()
      await once(server, 'close')
    },
  }
  return vault
}

type OwnerAtWork = Pick<TestShop, 'platform' | 'asOwner'>

/** The owner chooses a file with this record, for an operation of the vault. */
export function importRecord(shop: OwnerAtWork, method: string, record: object) {
  const path = join(temporaryFolder(), 'chosen.json')
  writeFileSync(path, JSON.stringify(record))
  shop.platform.chooseFile(path)
  return shop.asOwner('continuity', method)
}

/** Enrols with a first-generation vault; `fields` changes the file. Answers the status. */
export async function enrollInVault(shop: OwnerAtWork, endpoint: string, fields: object = {}) {
  const file = { format: 'Quillmart-Cloud-Enrollment', version: 1, storeId: 'store_1', deviceId: 'till_1' }
  return (await importRecord(shop, 'importEnrollment', { ...file, endpoint, deviceToken: vaultToken, ...fields }))
    .status
}

/** Answers the path of the key's file. */
export async function exportRecoveryKey(shop: OwnerAtWork): Promise<string> {
  shop.platform.chooseFile(join(temporaryFolder(), 'shop.orvarecovery'))
  return (await shop.asOwner('continuity', 'exportRecoveryKey')).path
}

/** A connected shop's first backup. Answers the path of the key's file. */
export async function backUpToVault(shop: OwnerAtWork): Promise<string> {
  const keyFile = await exportRecoveryKey(shop)
  await shop.asOwner('continuity', 'setPolicy', { enabled: true })
  await shop.asOwner('continuity', 'backupNow')
  return keyFile
}
