import { isIP } from 'node:net'
import { generate } from 'selfsigned'

interface TestCertificate {
  readonly key: string
  /** As PEM text, for the server and for `startApp({ trust })`. */
  readonly cert: string
}

/** A new certificate for a year, signed by itself. Made on the spot, so that no key is committed. */
export async function makeCertificate(
  names: string | readonly string[],
  notBeforeDate = new Date(),
): Promise<TestCertificate> {
  const hosts = [names].flat()
  const altNames = hosts.map((host) =>
    isIP(host) ? { type: 7 as const, ip: host } : { type: 2 as const, value: host },
  )
  const made = await generate([{ name: 'commonName', value: hosts[0] }], {
    keyType: 'ec',
    algorithm: 'sha256',
    notBeforeDate,
    extensions: [{ name: 'subjectAltName', altNames }],
  })
  return { key: made.private, cert: made.cert }
}

let shared: Promise<TestCertificate> | undefined

/** The one certificate of all servers of a test file, so that an application can trust them all. */
export function testCertificate(): Promise<TestCertificate> {
  shared ??= makeCertificate(['localhost', '127.0.0.2'])
  return shared
}
