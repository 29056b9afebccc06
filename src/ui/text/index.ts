import { checkout } from './checkout.ts'
import { codes } from './codes.ts'
import { common } from './common.ts'
import { control } from './control.ts'
import { customerCredit } from './customerCredit.ts'
import { dailyClosing } from './dailyClosing.ts'
import { dashboard } from './dashboard.ts'
import { finance } from './finance.ts'
import { inventory } from './inventory.ts'
import { management } from './management.ts'
import { menu } from './menu.ts'
import { reports } from './reports.ts'
import { returns } from './returns.ts'
import { sales } from './sales.ts'
import { serviceOrders } from './serviceOrders.ts'
import { settings } from './settings.ts'
import { setup } from './setup.ts'
import { shell } from './shell.ts'
import { shifts } from './shifts.ts'
import { signIn } from './signIn.ts'
import { staff } from './staff.ts'
import { stockCounts } from './stockCounts.ts'
import { suppliers } from './suppliers.ts'
import type { Texts } from './texts.ts'

const texts = {
  ...shell,
  ...signIn,
  ...setup,
  ...common,
  ...codes,
  ...dashboard,
  ...checkout,
  ...serviceOrders,
  ...control,
  ...shifts,
  ...returns,
  ...customerCredit,
  ...stockCounts,
  ...dailyClosing,
  ...suppliers,
  ...inventory,
  ...menu,
  ...sales,
  ...finance,
  ...reports,
  ...staff,
  ...management,
  ...settings,
}

export type TextKey = keyof typeof texts

/** Keys that a screen builds from a stored code. The code may be one that has no text. */
type CodeKey = `orderStatus_${string}` | `servingUnit_${string}`

export interface Translate {
  (key: TextKey): string
  (key: CodeKey): string | undefined
}

type Table = Readonly<Record<TextKey, string>>

// Without a prototype, so that a stored code such as "constructor" finds nothing.
function table(language: 0 | 1): Table {
  const entries = Object.entries(texts as Texts).map(([key, text]) => [key, text[language]])
  return Object.assign(Object.create(null), Object.fromEntries(entries))
}

export const translations: Readonly<Record<'en' | 'rw', Table>> = { en: table(0), rw: table(1) }

/** The lookup of texts in a language; any language but Kinyarwanda reads the English texts. */
export function translator(language: string): Translate {
  const texts = language === 'rw' ? translations.rw : translations.en
  return ((key: TextKey) => texts[key]) as Translate
}
