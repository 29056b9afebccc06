/**
 * The frame around every branded mail. The business's colours decide only the header, so that amounts are always dark
 * ink on white. Mail programs drop style sheets and know no modern layout: hence tables, each with its own style.
 */
import { readSqlTime } from '../../db/clock.ts'
import { asText, isColour } from '../../gateway/input.ts'
import { businessLogoPart, LOGO_CONTENT_ID } from '../../gateway/noticeLogo.ts'
import { relativeLuminance } from '../../shared/format/colors.ts'
import { escapeHtml } from '../../shared/format/html.ts'

/**
 * Also serves as the page's lang attribute and, joined with "-RW", as the locale of dates, so a
 * new value here has to be a real language tag.
 */
export type MailLocale = 'en' | 'rw'

type BrandField =
  'shopName' | 'primaryColor' | 'secondaryColor' | 'logoDataUrl' | 'contactPhone' | 'contactEmail' | 'address' | 'tin'

/**
 * Fields may be missing or null, so a settings record can be spread straight in;
 * normalizeMailBrand turns it into a CleanBrand, where each field is a string and "absent" is the
 * empty string.
 */
export type MailBrand = { readonly [Field in BrandField]?: string | null }
type CleanBrand = Readonly<Record<BrandField, string>>

interface SignatureMailInput {
  readonly brand: MailBrand
  readonly locale: MailLocale
  /** The line under the business's name. */
  readonly category: string
  readonly title: string
  /**
   * Doubles as the hidden preview line at the top of the page; without it the title is used there.
   */
  readonly subtitle?: string
  /** HTML, taken as it is: the caller escapes its own texts. */
  readonly content: string
  readonly notice?: string
  /** Repeats the TIN in the footer. */
  readonly includeTin?: boolean
}

export const INK = '#14263D'
export const CREDIT_LINE = 'Powered by ORVANTA'

/**
 * Running it on its own result changes nothing, which matters because signatureMail cleans the
 * brand and mailHeaderPalette then cleans it again. Texts come out unescaped: whoever places them
 * in HTML must escape them.
 */
export function normalizeMailBrand(brand: MailBrand): CleanBrand {
  // The second trim is for the cut: a name whose 160th character is a space would otherwise keep
  // that space at its end.
  const text = (value: unknown, most: number) => asText(value).trim().slice(0, most).trimEnd()
  // The list of one lets find do the test and hand back the trimmed value; a colour that fails
  // gives undefined, and so the fallback.
  const colour = (value: unknown, fallback: string) => [asText(value).trim()].find(isColour) ?? fallback
  return {
    shopName: text(brand.shopName, 160) || 'Business',
    primaryColor: colour(brand.primaryColor, '#176B53'),
    secondaryColor: colour(brand.secondaryColor, '#15243B'),
    logoDataUrl: asText(brand.logoDataUrl),
    contactPhone: text(brand.contactPhone, 160),
    contactEmail: text(brand.contactEmail, 200),
    address: text(brand.address, 300),
    tin: text(brand.tin, 100),
  }
}

/** A header or a stripe that is nearly white would vanish into the white card. */
export function mailHeaderPalette(brand: MailBrand): { background: string; onHeader: string; accent: string } {
  // Cleaned here as well because the function is exported and may be handed a raw brand.
  const { primaryColor, secondaryColor } = normalizeMailBrand(brand)
  // A white primary colour has luminance 1, above 0.87, and is replaced by the dark blue.
  const background = relativeLuminance(primaryColor) > 0.87 ? '#17283E' : primaryColor
  // The ink is chosen from the background after its replacement, not from the primary colour. 1.05
  // / (L + 0.05) is the contrast of white on a colour of luminance L: at L = 0.1 it is 7, so the
  // text is white; at L = 0.5 it is about 1.9, below 4.5, so the text is INK. The accent is a bare
  // stripe without text, hence no such test and a looser limit.
  return {
    background,
    onHeader: 1.05 / (relativeLuminance(background) + 0.05) >= 4.5 ? '#FFFFFF' : INK,
    accent: relativeLuminance(secondaryColor) > 0.95 ? '#DDE7EE' : secondaryColor,
  }
}

/** A stored time on the computer's own clock, "21 Dec 2026, 18:07"; empty for what is no time. */
export function formatBusinessEventTime(value: unknown, locale: MailLocale = 'en'): string {
  // With h23 the hours run from 00 to 23, so midnight reads 00:00. A value that readSqlTime can't
  // read skips the formatting and ends as the empty text below.
  const shown = readSqlTime(asText(value).trim())?.toLocaleString(`${locale}-RW`, {
    year: 'numeric',
    month: 'short',
    day: 'numeric',
    hour: '2-digit',
    minute: '2-digit',
    hourCycle: 'h23',
  })
  return shown ?? ''
}

/** A table of full width that only lays its rows out. */
export function layoutTable(rows: string, style = ''): string {
  // The role tells screen readers that this is no table of data. Both arguments go in as they are,
  // so texts inside the rows must be escaped before they get here.
  return `<table role="presentation" width="100%" cellpadding="0" cellspacing="0" style="${style}">${rows}</table>`
}

/** A text in a block of its own; nothing for no text. */
export function textBlock(text: string | undefined, style: string): string {
  // Escapes the text, so pass plain text and no HTML; the style is not escaped. Leaving out the
  // whole block also leaves out its margin, so no gap marks the missing text.
  return text ? `<div style="${style}">${escapeHtml(text)}</div>` : ''
}

export function companyInitials(shopName: string): string {
  // "Kigali Fresh Market" gives "KF", as only two words count. A leading space would make the
  // first word empty, which the default below turns into no letter.
  const words = shopName.split(/\s+/).slice(0, 2)
  // Taking a word apart this way yields a whole character even where it needs two code units, such
  // as an emoji.
  return words.map(([first = '']) => first.toUpperCase()).join('') || 'B'
}

function logoBlock({ shopName, logoDataUrl }: CleanBrand): string {
  const tile = 'background:#FFFFFF;border-radius:10px'
  // simpleMessage asks the same function whether to attach the logo. While both get the same data
  // URL, the image is referred to just when it travels along; otherwise the initials stand in.
  if (businessLogoPart(logoDataUrl))
    return `<img src="cid:${LOGO_CONTENT_ID}" alt="${escapeHtml(shopName)} logo" width="58"
      style="display:block;width:auto;height:auto;max-width:58px;max-height:58px;border:3px solid #FFFFFF;${tile}">`
  // A line as high as the tile centres the letters vertically. The tile is white whatever the
  // header's colour, so its ink is fixed.
  return textBlock(
    companyInitials(shopName),
    `width:58px;height:58px;font:800 22px/58px Arial,sans-serif;text-align:center;color:${INK};${tile}`,
  )
}

/**
 * Gives a table cell, not a row: signatureMail puts the row around it.
 */
function header(brand: CleanBrand, category: string): string {
  const { background, onHeader, accent } = mailHeaderPalette(brand)
  const ink = `color:${onHeader};overflow-wrap:anywhere`
  // An empty TIN stays an empty text and is filtered out with the other blanks, so no bullet
  // stands alone. The TIN appears here whenever the brand has one; includeTin governs the footer
  // only.
  const identity = [brand.address, brand.tin && `TIN ${brand.tin}`, brand.contactPhone].filter(Boolean).join(' • ')
  return `<td class="mail-header" style="padding:22px 24px 20px;background:${background};border-bottom:4px solid ${accent}">
    ${layoutTable(`<tr>
      <td width="74" valign="middle" style="width:74px">${logoBlock(brand)}</td>
      <td valign="middle">
        ${textBlock(brand.shopName, `font-size:22px;line-height:27px;font-weight:800;letter-spacing:-0.3px;${ink}`)}
        ${textBlock(category, `margin-top:3px;font-size:12px;line-height:17px;${ink}`)}
      </td>
    </tr>`)}
    ${textBlock(identity, `margin-top:14px;font-size:11px;line-height:17px;${ink}`)}
  </td>`
}

/**
 * Of these four, content alone is inserted without escaping.
 */
function body({ title, subtitle, content, notice }: SignatureMailInput): string {
  // Made even when there is no subtitle, and then dropped by the check below.
  const lead = `<p style="margin:0 0 20px;font-size:14px;line-height:22px;color:#526174">${escapeHtml(subtitle)}</p>`
  return `<td class="mail-body" style="padding:26px 25px 28px">
    <h1 class="mail-title" style="margin:0 0 9px;font-size:25px;line-height:33px;font-weight:800;color:${INK}">${escapeHtml(title)}</h1>
    ${subtitle ? lead : ''}
    ${content}
    ${textBlock(notice, 'margin-top:20px;padding:12px 14px;border-radius:10px;background:#F6F8FB;font-size:12px;line-height:20px;color:#526174')}
  </td>`
}

/** Reads the same in both languages. */
function mailFooter(brand: CleanBrand, includeTin = false): string {
  // Without includeTin the last entry is false, which the filter removes like an empty text.
  const contacts = [
    brand.address,
    brand.contactPhone,
    brand.contactEmail,
    includeTin && brand.tin && `TIN: ${brand.tin}`,
  ]
  return layoutTable(
    `<tr><td align="center" style="padding:20px 24px 16px;overflow-wrap:anywhere">
      ${textBlock(brand.shopName, 'font-size:14px;line-height:20px;font-weight:700;color:#15243B')}
      ${textBlock(contacts.filter(Boolean).join(' · '), 'margin-top:4px;font-size:11px;line-height:18px;color:#64748B')}
    </td></tr>
    <tr><td style="padding:0 24px"><div style="border-top:1px solid #E7EAF0"></div></td></tr>
    <tr><td align="center" style="padding:12px 24px 16px;font-size:10px;color:#9CA3AF">${CREDIT_LINE}</td></tr>`,
    'background:#F8FAFC',
  )
}

/**
 * Each rule needs !important, since the elements' own styles would otherwise win over the sheet.
 * The frame sets no mail-figure class itself, so that rule acts only on content that brings it.
 */
const phoneAndPrint = `
  @media screen and (max-width: 480px) {
    .mail-page { padding: 10px 4px !important }
    .mail-header { padding: 17px 16px !important }
    .mail-body { padding: 19px 16px !important }
    .mail-title { font-size: 24px !important; line-height: 30px !important }
    .mail-figure { min-width: 50% !important }
  }
  @media print {
    .mail-page { padding: 0 !important }
    .mail-header { padding: 12px !important }
    .mail-body { padding: 14px !important }
  }`

/** A complete HTML document. Its logo shows only when the message is given the same one. */
export function signatureMail(input: SignatureMailInput): string {
  // Header and footer get this cleaned brand, never input.brand, so the defaults for name and
  // colours are the same throughout.
  const brand = normalizeMailBrand(input.brand)
  const card = layoutTable(
    `<tr>${header(brand, input.category)}</tr>
    <tr>${body(input)}</tr>
    <tr><td>${mailFooter(brand, input.includeTin)}</td></tr>`,
    'max-width:640px;background:#FFFFFF;border:1px solid #E5EAF0;text-align:left',
  )
  // The invisible block comes first in the body because mail programs commonly show a mail's first
  // text beside its subject in the list.
  return `<!doctype html>
<html lang="${input.locale}">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<style>${phoneAndPrint}</style>
</head>
<body style="margin:0;padding:0;background:#F2F4F7;font-family:Arial,Helvetica,sans-serif;color:${INK}">
${textBlock(input.subtitle || input.title, 'display:none;max-height:0;overflow:hidden;opacity:0')}
${layoutTable(`<tr><td class="mail-page" align="center" style="padding:22px 10px">${card}</td></tr>`, 'background:#F2F4F7')}
</body>
</html>`
}
