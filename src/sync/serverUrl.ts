import { asText } from '../gateway/input.ts'
import { platform } from '../platform/platform.ts'

const nearbyHost = /^(localhost|127\.0\.0\.1|\[::1\]|(10\.\d+|192\.168|172\.(1[6-9]|2\d|3[01]))\.\d+\.\d+)$/

/** The address of a sync server as it is stored and used. Books and tokens travel in the clear only in development. */
export function normalizeSyncServerUrl(value: unknown): string {
  const address = asText(value).trim().replace(/\/+$/, '')
  const url = URL.parse(address)
  if (!url) throw new Error('Quillmart Sync server URL is invalid')
  if (url.protocol === 'https:') return address
  if (url.protocol === 'http:' && platform().packaged)
    throw new Error('Packaged Quillmart rejects plaintext Sync endpoints')
  if (url.protocol !== 'http:' || process.env.QUILLMART_SYNC_ALLOW_HTTP !== '1')
    throw new Error('Quillmart Sync requires HTTPS')
  if (!nearbyHost.test(url.hostname))
    throw new Error('Development HTTP Sync is restricted to loopback/private test endpoints')
  return address
}
