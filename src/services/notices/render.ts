/*
 * Builds the subject, HTML and plain text of one mail from a queued payload. The payload first
 * becomes a checked notice that carries its own translator and money formatter; the layout
 * registered for its action then picks the facts to show. That one layout feeds all three results:
 * its rows go to the drawing, its lines to the plain text and its amount to the subject. Nothing
 * is stored or sent here, and an unknown action throws before a layout is looked up.
 */
import { asText, recordOf } from '../../gateway/input.ts'
import { isNoticeAction, type NoticeAction, type TransactionEmailPayload } from '../../gateway/noticeQueue.ts'
import { auditActionLabels } from '../../shared/auditActions.ts'
import { dotted, joined } from '../../shared/format/joined.ts'
import { formatMoney } from '../../shared/format/numbers.ts'
import { CREDIT_LINE, formatBusinessEventTime, signatureMail } from '../mail/frame.ts'
import { drawLayout } from './drawing.ts'
import { layouts } from './layouts.ts'
import { type Fact, firstOf, type Layout, type Notice, prettyKey } from './notice.ts'

/** A notice is called what the activity log calls its event, with one exception. */
const ACTION_LABELS: Readonly<Record<NoticeAction, readonly [string, string]>> = {
  ...auditActionLabels,
  INVENTORY_ADJUSTED: ['Inventory adjustment', 'Ihinduka rya stock'],
}

/** The notices that tell of money, and so repeat the TIN in their footer. */
const aboutMoney = /SALE|PAYMENT|EXPENSE|SHIFT|BUSINESS_DAY|STOCK_RECEIPT/

/** Turns a queued notice into a mail. It shows what was recorded with the event, and works nothing out anew. */
export function render(
  payload: TransactionEmailPayload,
  baseCurrency: string,
): { subject: string; html: string; text: string } {
  const notice = noticeOf(payload, baseCurrency)
  const { action, title, l } = notice
  const layout = layouts[action](notice)
  const locale = payload.language === 'rw' ? 'rw' : 'en'
  const time = formatBusinessEventTime(payload.eventAt, locale)
  // Only a missing lead gets the general sentence; an empty one stays empty, because ?? does not
  // replace ''.
  const lead =
    layout.lead ?? l('This activity has been recorded in your business.', 'Iki gikorwa cyanditswe mu bucuruzi bwawe.')
  const rows: Fact[] = [...layout.rows, [l('Recorded at', 'Igihe byanditswe'), time]]
  const html = signatureMail({
    brand: payload,
    locale,
    category: l('Business activity notification', 'Ubutumwa ku gikorwa cy’ubucuruzi'),
    title,
    subtitle: lead,
    content: drawLayout({ ...layout, rows }, l('Details', 'Ibisobanuro')),
    notice: l(
      'This notification reflects an activity recorded in your business.',
      'Ubu butumwa bwerekana igikorwa cyanditswe mu bucuruzi bwawe.',
    ),
    includeTin: aboutMoney.test(action),
  })
  // The label stays English here, unlike the one in the HTML rows, while the time itself follows
  // the chosen locale.
  const lines: Fact[] = [...layout.lines, ['Recorded at', time]]
  // A fact without a value turns into an empty string, so no label stands there with nothing
  // behind it.
  const facts = lines.map(([label, value]) => asText(value) && `${label}: ${value}`)
  const contacts = dotted(payload.address, payload.contactPhone, payload.contactEmail)
  return {
    subject: subjectOf(payload.shopName, notice, layout),
    html,
    text: joined('\n', payload.shopName, title, lead, ...facts, contacts, CREDIT_LINE),
  }
}

/**
 * Must run before any lookup by action, since its check is what narrows the queued value to a
 * known key. Any language but 'rw' counts as English.
 */
function noticeOf(payload: TransactionEmailPayload, baseCurrency: string): Notice {
  const { action, actorName, actorRole } = payload
  if (!isNoticeAction(action)) throw new Error('The queued notice tells of no known event')
  const l = (english: string, kinyarwanda: string) => (payload.language === 'rw' ? kinyarwanda : english)
  return {
    action,
    title: l(...ACTION_LABELS[action]),
    actor: dotted(actorName, actorRole === 'system' ? '' : prettyKey(actorRole)),
    entityId: asText(payload.entityId),
    details: recordOf(payload.details),
    l,
    money: (amount) => formatMoney(amount, baseCurrency),
  }
}

function subjectOf(shopName: string, { title, details, money }: Notice, { amount }: Layout): string {
  const { saleNumber, receiptNumber, reference, orderNumber, productionNumber } = details
  // The order decides which number wins: a sale number goes before a receipt number. Line breaks
  // become one blank, as a subject is a single header line: "A1\r\nB2" gives "A1 B2". The cut to
  // 90 comes last.
  const number = firstOf(saleNumber, receiptNumber, reference, orderNumber, productionNumber)
    .trim()
    .replace(/[\r\n]+/g, ' ')
    .slice(0, 90)
  // The test for empty text is needed because Number('') is 0 and would pass as finite. "12.5" is
  // shown as money, "abc" becomes NaN and is left out.
  const hasAmount = asText(amount) !== '' && Number.isFinite(Number(amount))
  return joined(' • ', shopName, title, hasAmount ? money(amount) : '', number)
}
