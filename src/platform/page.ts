import { join } from 'node:path'
import { pathToFileURL } from 'node:url'

/** The page that the window shows, and may reload. Only it is answered. */
export interface OwnPage {
  readonly address: string
  /** A development server's page: every address of its origin is the page's own. */
  readonly byOrigin: boolean
}

/** Where a message came from, as the engine tells it. */
export interface Sender {
  /** A window of the application shows the sending page, and it is still open. */
  readonly window: boolean
  readonly mainFrame: boolean
  readonly address: string
  readonly pageAddress: string
}

/** A file's address as the engine tells it back: with a capital drive letter, however the program was started. */
export function fileAddress(url: URL): string {
  return url.href.replace(/(?<=^file:\/\/\/)[a-z](?=:)/, (drive) => drive.toUpperCase())
}

const builtPage = fileAddress(pathToFileURL(join(import.meta.dirname, '../../dist/index.html')))
const loopback: ReadonlySet<string> = new Set(['localhost', '127.0.0.1', '[::1]'])

/** The built page, or, in a run from the source tree only, the page of a development server on this computer. */
export function choosePage(packaged: boolean, developmentServer: string | undefined): OwnPage {
  const server = packaged ? '' : (developmentServer ?? '').trim()
  if (!server) return { address: builtPage, byOrigin: false }
  const { protocol, hostname } = new URL(server)
  if (protocol !== 'http:' && protocol !== 'https:') throw new Error('Orvanta development renderer must use http(s)')
  if (!loopback.has(hostname)) throw new Error('Orvanta development renderer must use a loopback origin')
  return { address: server, byOrigin: true }
}

export function isOwnAddress(page: OwnPage, target: string): boolean {
  const address = URL.parse(target)
  if (!address) return false
  if (page.byOrigin) return address.origin === new URL(page.address).origin
  address.hash = ''
  address.search = ''
  return address.href === page.address
}
