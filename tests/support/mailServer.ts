import { once } from 'node:events'
import { writeFileSync } from 'node:fs'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { buffer } from 'node:stream/consumers'
import PostalMime, { type Email } from 'postal-mime'
import { SMTPServer } from 'smtp-server'
import type { TestShop } from './business.ts'
import { testCertificate } from './certificate.ts'
import { temporaryFolder } from './folder.ts'

/** A mail as a mail program reads it, with what only the server saw. */
interface ReceivedMail extends Email {
  readonly envelope: { readonly from: string; readonly to: string }
  readonly raw: string
}

export interface TestMailServer {
  readonly port: number
  /** For `openShop({ trust })`. */
  readonly cert: string
  /** The accepted mails, oldest first. */
  readonly mails: ReceivedMail[]
  /** While set, every message is refused with 550 and these words. */
  refusal: string | undefined
  /** Runs once a message has arrived and before the server answers: what happens during a send. */
  beforeAnswer: (() => unknown) | undefined
  stop(): Promise<void>
}

export const mailbox = { senderEmail: 'shop@example.com', appPassword: 'abcdefghijklmnop' } as const

const refused = (responseCode: number, words: string) => Object.assign(new Error(words), { responseCode })

/** A mail server and a reader of mails that are not ours, on loopback. It knows the one mailbox above. */
export async function startMailServer(): Promise<TestMailServer> {
  const { key, cert } = await testCertificate()
  const server = new SMTPServer({
    secure: true,
    key,
    cert,
    authMethods: ['LOGIN'],
    disableReverseLookup: true,
    closeTimeout: 1,
    onAuth({ username, password }, _session, answer) {
      if (username === mailbox.senderEmail && password === mailbox.appPassword) answer(null, { user: username })
      else answer(refused(535, 'Username and password not accepted'))
    },
    async onData(stream, { envelope: { mailFrom, rcptTo } }, answer) {
      const raw = await buffer(stream).catch(() => undefined)
      if (!raw) return answer(refused(451, 'The message broke off'))
      await handle.beforeAnswer?.()
      if (handle.refusal) return answer(refused(550, handle.refusal))
      const envelope = { from: mailFrom ? mailFrom.address : '', to: rcptTo.map(({ address }) => address).join() }
      handle.mails.push({ ...(await PostalMime.parse(raw)), envelope, raw: raw.toString() })
      answer(null)
    },
  })
  // A sender that hangs up is no fault of the server.
  server.on('error', () => {})
  const listener = server.listen(0, '127.0.0.1').unref()
  await once(listener, 'listening')
  const handle: TestMailServer = {
    port: (listener.address() as AddressInfo).port,
    cert,
    mails: [],
    refusal: undefined,
    beforeAnswer: undefined,
    stop: () => new Promise((stopped) => server.close(() => stopped())),
  }
  return handle
}

/** Writes the file that an installer would hand to the owner; `fields` changes it. */
export function provisioningFile(server: Pick<TestMailServer, 'port'>, fields: Record<string, unknown> = {}): string {
  const path = join(temporaryFolder(), 'shop.orvamailer')
  const file = { format: 'Quillmart-Mailer-Provisioning', version: 1, smtpHost: 'localhost', smtpPort: server.port }
  writeFileSync(path, JSON.stringify({ ...file, ...mailbox, ...fields }))
  return path
}

/** The owner imports such a file. Answers the status. */
export async function provisionMailer(shop: TestShop, server: TestMailServer, fields?: Record<string, unknown>) {
  shop.platform.chooseFile(provisioningFile(server, fields))
  return (await shop.asOwner('online', 'importProvisioning')).status
}

export const codeIn = (mail: ReceivedMail | undefined) => /\d{6}/.exec(mail?.text ?? '')?.[0]

/** The owner confirms an address with the mailed code; that mail is taken off the list. Answers the status. */
export async function confirmOwnerAddress(shop: TestShop, server: TestMailServer, email = 'owner@shop.rw') {
  await shop.asOwner('online', 'sendVerification', { email })
  return shop.asOwner('online', 'confirmVerification', { email, code: codeIn(server.mails.pop()) })
}
