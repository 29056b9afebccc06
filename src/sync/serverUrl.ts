import { asText } from '../gateway/input.ts'
import { platform } from '../platform/platform.ts'

const nearbyHost = /^(localhost|127\.0\.0\.1|\[::1\]|(10\.\d+|192\.168|172\.(1[6-9]|2\d|3[01]))\.\d+\.\d+)$/

const syncRefusals = {
  invalid: 'Quillmart Sync server URL is invalid',
  packaged: 'Packaged Quillmart rejects plaintext Sync endpoints',
  plain: 'Quillmart Sync requires HTTPS',
  distant: 'Development HTTP Sync is restricted to loopback/private test endpoints',
}

/** The address of a sync server as it is stored and used. Books and tokens travel in the clear only in development. */
export function normalizeSyncServerUrl(value: unknown, refusals = syncRefusals): string {
  const address = asText(value).trim().replace(/\/+$/, '')
  const url = URL.parse(address)
  if (!url) throw new Error(refusals.invalid)
  if (url.protocol === 'https:') return address
  if (url.protocol === 'http:' && platform().packaged) throw new Error(refusals.packaged)
  if (url.protocol !== 'http:' || process.env.QUILLMART_SYNC_ALLOW_HTTP !== '1') throw new Error(refusals.plain)
  if (!nearbyHost.test(url.hostname)) throw new Error(refusals.distant)
  return address
}
