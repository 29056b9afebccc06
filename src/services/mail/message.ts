/** Writes mails as MIME text, piece by piece: the till doesn't wait while a large attachment is encoded. */
import { randomBytes } from 'node:crypto'
import { createReadStream } from 'node:fs'
import { now } from '../../db/clock.ts'
import type { Db } from '../../db/sql.ts'
import { businessLogoPart, LOGO_CONTENT_ID, type LogoPart } from '../../gateway/noticeLogo.ts'
import { DEFAULT_SENDER_NAME, type RawMessage, type SmtpSendResult, smtpConfig, smtpSendEnvelope } from './smtp.ts'

/** Bytes, or a file that must stay where it is until the send has ended. */
type Content = Buffer | { readonly file: string }
type Multipart = 'mixed' | 'related' | 'alternative'

type MimePart =
  | { readonly multipart: Multipart; readonly boundary: string; readonly parts: readonly (MimePart | undefined)[] }
  | { readonly headers: readonly string[]; readonly content: Content }

interface MailAttachment {
  readonly name: string
  readonly content: Content
  readonly contentType: string
}

export interface SimpleMail {
  readonly to: string
  readonly subject: string
  readonly html: string
  readonly text: string
  readonly attachment?: MailAttachment
  /** The one that the frame was given, which then refers to it. */
  readonly logoDataUrl?: string | null
  /** The name that the mail comes from; without it, the mailbox's own. */
  readonly businessName?: string | null
  /** For a mail that may be sent again, and is then to be known as the same. */
  readonly key?: string
}

/** So many bytes fill a line of 76 characters. */
const LINE_BYTES = 57
const PIECE_BYTES = 840 * LINE_BYTES

export function senderHeader(name: string, email: string): string {
  const shown = name.replace(/[\r\n<>]/g, ' ').trim() || DEFAULT_SENDER_NAME
  if (/\P{ASCII}/u.test(shown)) return `${encodeSubject(shown)} <${email}>`
  // Outside quotes, mail programs read these signs as a comment, a group or a second sender.
  return `${/[()[\]:;@\\,"]/.test(shown) ? `"${shown.replace(/[\\"]/g, '\\$&')}"` : shown} <${email}>`
}

export function mailerSender(db: Db, businessName?: string | null): { email: string; name: string; header: string } {
  const { senderEmail: email, senderName } = smtpConfig(db)
  const name = (businessName || senderName).trim()
  return { email, name, header: senderHeader(name, email) }
}

export function encodeSubject(subject: string): string {
  return `=?UTF-8?B?${Buffer.from(subject).toString('base64')}?=`
}

export function sanitizeFilename(name: string): string {
  return name.replace(/[^A-Za-z0-9._]+/g, '-').slice(0, 120)
}

function wrapBase64(bytes: Buffer): string {
  return (bytes.toString('base64').match(/.{1,76}/g) ?? []).join('\r\n')
}

function freshBoundary(): string {
  return `quillmart_${now().getTime()}_${randomBytes(6).toString('hex')}`
}

/** The one shape of all our mails: text or HTML, beside them the logo that the HTML shows, beside those a file. */
export function mailBody(
  { text, html, logo, attachment }: { text: string; html: string; logo?: LogoPart; attachment?: MailAttachment },
  boundary: (multipart: Multipart) => string = freshBoundary,
): MimePart {
  const group = (multipart: Multipart, ...parts: (MimePart | undefined)[]) => ({
    multipart,
    boundary: boundary(multipart),
    parts,
  })
  const alternatives = group('alternative', textPart('plain', text), textPart('html', html))
  return group('mixed', group('related', alternatives, logo && logoPart(logo)), attachment && filePart(attachment))
}

function textPart(subtype: 'plain' | 'html', text: string): MimePart {
  return { headers: [`Content-Type: text/${subtype}; charset=UTF-8`], content: Buffer.from(text) }
}

function logoPart({ contentType, fileName, content }: LogoPart): MimePart {
  const headers = [
    `Content-Type: ${contentType}; name="${fileName}"`,
    `Content-ID: <${LOGO_CONTENT_ID}>`,
    `Content-Disposition: inline; filename="${fileName}"`,
  ]
  return { headers, content }
}

function filePart({ contentType, name, content }: MailAttachment): MimePart {
  const headers = [
    `Content-Type: ${contentType}; name="${name}"`,
    `Content-Disposition: attachment; filename="${name}"`,
  ]
  return { headers, content }
}

const lines = (...texts: readonly string[]) => texts.map((text) => `${text}\r\n`).join('')

/** A whole message from its header lines (sender, recipient, subject) and its tree of parts. */
export async function* writeMessage(headers: readonly string[], body: MimePart): RawMessage {
  yield lines(...headers, 'MIME-Version: 1.0')
  yield* writePart(body)
}

async function* writePart(part: MimePart): RawMessage {
  if ('content' in part) {
    yield lines(...part.headers, 'Content-Transfer-Encoding: base64', '')
    yield* writeBase64(part.content)
    return
  }
  yield lines(`Content-Type: multipart/${part.multipart}; boundary="${part.boundary}"`, '')
  for (const child of part.parts) {
    if (!child) continue
    yield lines(`--${part.boundary}`)
    yield* writePart(child)
  }
  yield lines(`--${part.boundary}--`)
}

async function* writeBase64(content: Content): RawMessage {
  let rest: Buffer = Buffer.alloc(0)
  for await (const bytes of 'file' in content ? createReadStream(content.file) : [content]) {
    // Only the last piece may end inside a line: padding in the middle would end the content for its reader.
    for (rest = Buffer.concat([rest, bytes]); rest.length > PIECE_BYTES; rest = rest.subarray(PIECE_BYTES))
      yield lines(wrapBase64(rest.subarray(0, PIECE_BYTES)))
  }
  yield lines(wrapBase64(rest))
}

function simpleMessage(db: Db, mail: SimpleMail): RawMessage {
  const { to, subject, text, html } = mail
  const attachment = mail.attachment && { ...mail.attachment, name: sanitizeFilename(mail.attachment.name) }
  return writeMessage(
    [`From: ${mailerSender(db, mail.businessName).header}`, `To: ${to}`, `Subject: ${encodeSubject(subject)}`],
    mailBody({ text, html, logo: businessLogoPart(mail.logoDataUrl), attachment }),
  )
}

export async function sendSimpleEmail(db: Db, mail: SimpleMail): Promise<SmtpSendResult> {
  return smtpSendEnvelope(db, mail.to, simpleMessage(db, mail), mail.key)
}
