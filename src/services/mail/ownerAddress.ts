/** Before any report or notice goes to an address, the owner proves it by a code that was mailed there. */
import { hash, randomInt } from 'node:crypto'
import { type BusinessSettings, getSettings } from '../../business/settings/record.ts'
import { now, readSqlTime, sqlTime } from '../../db/clock.ts'
import { holdDatabase } from '../../db/hold.ts'
import { tx } from '../../db/sql.ts'
import { asText } from '../../gateway/input.ts'
import { operation, type Request, type Untrusted } from '../../gateway/operation.ts'
import { INK, layoutTable, type MailLocale, normalizeMailBrand, signatureMail, textBlock } from './frame.ts'
import { type SimpleMail, sendSimpleEmail } from './message.ts'
import { type OnlineServicesStatus, onlineStatus } from './policy.ts'
import { auditOnline, reportLanguage, reportSettings, updateOnline } from './record.ts'
import { plainEmail, smtpConfig, validEmail } from './smtp.ts'

/**
 * In milliseconds. The ten minutes are also written out in codeTexts, in both languages, and have
 * to change together with this.
 */
const CODE_LIFE = 10 * 60_000

const codeTexts = {
  en: {
    title: 'Confirm your Orvanta report email',
    subtitle: 'Use this code in Orvanta:',
    category: 'Account security',
    caption: 'YOUR VERIFICATION CODE',
    expiry: 'Expires in 10 minutes',
    notice: 'The code expires in 10 minutes. If you did not request this, ignore this message.',
    plain: (code: string) => `Your Orvanta confirmation code is ${code}. It expires in 10 minutes.`,
  },
  rw: {
    title: 'Emeza email yakira raporo za Orvanta',
    subtitle: 'Koresha iyi kode muri Orvanta:',
    category: 'Umutekano wa konti',
    caption: 'KODE YO KWEMEZA',
    expiry: 'Iminota 10',
    notice: 'Iyi kode imara iminota 10. Niba utarayisabye, wirengagize ubu butumwa.',
    plain: (code: string) => `Kode yawe yo kwemeza Orvanta ni ${code}. Imara iminota 10.`,
  },
}

/**
 * Settings may be null: spreading null adds nothing, and the mail goes out with the frame's
 * default name and colours.
 */
function codeMail(to: string, code: string, locale: MailLocale, settings: BusinessSettings | null): SimpleMail {
  const { title, subtitle, category, caption, expiry, notice, plain } = codeTexts[locale]
  // The address may be a stranger's, by a slip of the finger: the TIN stays at home.
  const brand = normalizeMailBrand({ ...settings, logoDataUrl: settings?.businessLogoDataUrl, tin: null })
  // Letter spacing also follows the last digit, so the code has 10px of padding on its left to
  // stay centred.
  const content = layoutTable(
    `<tr><td align="center" style="padding:24px 12px">
      ${textBlock(caption, 'font-size:11px;font-weight:800;letter-spacing:1.2px;color:#667085')}
      ${textBlock(code, `margin:10px 0;padding-left:10px;font-size:38px;line-height:44px;font-weight:800;letter-spacing:10px;color:${INK}`)}
      ${textBlock(expiry, 'font-size:12px;color:#667085')}
    </td></tr>`,
    'background:#F3F7F5;border:1px solid #E3ECE7;border-radius:12px',
  )
  // The logo is handed over twice from the same brand: signatureMail refers to it, and the message
  // attaches it.
  return {
    to,
    subject: title,
    html: signatureMail({ brand, locale, category, title, subtitle, content, notice }),
    text: plain(code),
    logoDataUrl: brand.logoDataUrl,
    businessName: brand.shopName,
  }
}

/**
 * Ties the code to one address and one expiry. The expiry must be the very text that was stored,
 * since confirming computes the digest again from the column; the same moment written otherwise
 * would not match.
 */
const digestOf = (email: string, code: string, expiresAt: string) => hash('sha256', `${email}|${code}|${expiresAt}`)

async function sendVerificationCode(
  { db, session }: Request,
  input: Untrusted<{ email: string }>,
): Promise<{ ok: true; email: string; expiresAt: string }> {
  const email = plainEmail(input.email)
  if (!validEmail(email)) throw new Error('Enter a valid report email address')
  // The result isn't used: called here, a failure to read the mailbox settings stops the request
  // before the record is changed.
  smtpConfig(db)
  // The upper bound is excluded, so codes run from 100000 to 999999: always six digits, with no
  // leading zero to lose.
  const code = String(randomInt(100_000, 1_000_000))
  const expiresAt = new Date(now().getTime() + CODE_LIFE).toISOString()
  // From here on nothing is mailed to the former address, even when this code never arrives.
  updateOnline(db, {
    verification_email: email,
    verification_hash: digestOf(email, code, expiresAt),
    verification_expires_at: expiresAt,
    report_recipient: email,
    report_verified_email: '',
    report_verified_at: null,
    updated_at: sqlTime(),
  })
  // Read after the update, and the record stands even if the sending below fails. Asking again
  // overwrites digest and expiry, so only the newest code can be confirmed.
  const settings = getSettings(db)
  // The mail server is waited for, and another database may be open by then. The log entry is
  // written only if it is still this one.
  const sameDatabase = holdDatabase(db)
  await sendSimpleEmail(db, codeMail(email, code, reportLanguage(reportSettings(db), settings?.language), settings))
  if (sameDatabase()) auditOnline(db, session.userId, 'REPORT_EMAIL_VERIFICATION_SENT', { email })
  // The code itself is left out of the answer; it reaches the owner by mail alone.
  return { ok: true, email, expiresAt }
}

function confirmVerificationCode(
  { db, session }: Request,
  input: Untrusted<{ email: string; code: string }>,
): OnlineServicesStatus {
  const email = plainEmail(input.email)
  // The stored request is the measure: the address sent in must equal the one the code was made
  // for.
  const {
    verification_email: asked,
    verification_hash: digest,
    verification_expires_at: expiresAt,
  } = reportSettings(db)
  // Also catches a second use of a code, because success empties the digest and the expiry.
  if (email !== asked || !digest || !expiresAt) throw new Error('Request a new confirmation code')
  const expiry = readSqlTime(expiresAt)
  // The last moment still counts: a code made at 18:07:00 is good up to and including 18:17:00.
  if (!expiry || now() > expiry) throw new Error('Confirmation code expired; request a new one')
  if (digestOf(email, asText(input.code).trim(), expiresAt) !== digest)
    throw new Error('Confirmation code is incorrect')
  // In one transaction, so that no address is confirmed without its entry in the activity log.
  tx(db, () => {
    // The confirmed address and its time are what isConfirmed in policy.ts looks at.
    updateOnline(db, {
      report_recipient: email,
      report_verified_email: email,
      report_verified_at: sqlTime(),
      verification_email: '',
      verification_hash: '',
      verification_expires_at: null,
      updated_at: sqlTime(),
    })
    auditOnline(db, session.userId, 'REPORT_EMAIL_VERIFIED', { email })
  })
  return onlineStatus(db)
}

export const ownerAddressOperations = {
  sendVerification: operation({ roles: ['owner'] }, sendVerificationCode),
  confirmVerification: operation({ roles: ['owner'] }, confirmVerificationCode),
}
