/*
 * Packs a report view and its printed PDF into one raw mail, ready for the SMTP envelope. The same
 * view yields the text and the HTML, so both tell of the same data, and the logo and the PDF go in
 * as further parts.
 */
import { randomBytes } from 'node:crypto'
import { now } from '../../db/clock.ts'
import { anyLogoPart } from '../../gateway/noticeLogo.ts'
import { encodeSubject, mailBody, writeMessage } from '../../services/mail/message.ts'
import type { RawMessage } from '../../services/mail/smtp.ts'
import type { BusinessReportData } from '../data/record.ts'
import type { ReportKind } from '../periods.ts'
import { emailHtml } from './html.ts'
import { textVersion } from './plain.ts'
import type { ReportView } from './view.ts'

const fileNames: Readonly<Record<ReportKind, string>> = {
  update: 'Business-Update',
  daily: 'Daily-Report',
  weekly: 'Weekly-Report',
  monthly: 'Monthly-Report',
  test: 'Test-Report',
}

function attachmentName({ shopName, kind, period }: BusinessReportData): string {
  // Each run of other characters becomes one hyphen, and those at the ends go: "Joe's Café" gives
  // Joe-s-Caf. A name with no ASCII letter, digit or underscore ends up empty and falls back to
  // Business.
  const shop = shopName.replace(/[^\w-]+/g, '-').replace(/^-+|-+$/g, '')
  return `${shop.slice(0, 60) || 'Business'}-${fileNames[kind]}-${period.to}.pdf`
}

/** The whole mail of a report, with its printed page attached. */
export function mimeMessage(
  view: ReportView,
  { to, from, pdf }: { to: string; from: string; pdf: Buffer },
): RawMessage {
  const parts = {
    text: textVersion(view),
    html: emailHtml(view),
    logo: anyLogoPart(view.data.logoDataUrl),
    attachment: { name: attachmentName(view.data), contentType: 'application/pdf', content: pdf },
  }
  // A boundary must not occur inside the parts it divides, hence the time and twelve random hex
  // digits. The first letter of the multipart tells nested ones apart.
  return writeMessage(
    [`To: ${to}`, `From: ${from}`, `Subject: ${encodeSubject(view.subject)}`],
    mailBody(parts, (multipart) => `quillmart_${multipart[0]}_${now().getTime()}_${randomBytes(6).toString('hex')}`),
  )
}
