/** What the three forms of a mailed report have in common. */

import { localDateIso } from '../../db/clock.ts'
import { INK } from '../../services/mail/frame.ts'
import { relativeLuminance } from '../../shared/format/colors.ts'
import { dotted, joined } from '../../shared/format/joined.ts'
import type { BusinessReportData } from '../data/record.ts'
import { quantity, reportMoney } from '../format.ts'
import { localClock, monthOf } from '../periods.ts'
import { type PulseMode, splitPulse } from '../pulse.ts'
import { reportText, type TextKey } from './texts.ts'

/** These colours carry meaning, whatever the business's own are. */
export const tones = { critical: '#b42318', attention: '#b45309', positive: '#15803d' }

export type ReportView = ReturnType<typeof reportView>

/** The figures with their words, for a channel that shows the pulse in this mode, or not at all. */
export function reportView(data: BusinessReportData, mode: PulseMode | undefined) {
  const say = (key: TextKey) => reportText(data.language, key)
  return {
    data,
    say,
    money: (amount: number) => reportMoney(amount, data.currency),
    pulse: mode && { mode, ...splitPulse(data.pulse, mode) },
    /** A colour that was chosen for a background may be too pale to read on white. */
    headingColour: relativeLuminance(data.secondaryColor) > 0.3 ? INK : data.secondaryColor,
    /** All others are of one day, and are compared with the whole day before. */
    isLong: data.kind === 'weekly' || data.kind === 'monthly',
    /** Else "No receivables" would deny what a buyer owes. Taxes are declared by the month's mail. */
    note: data.tendersEnabled && joined(' ', say('invoicesLeftOut'), data.kind === 'monthly' ? say('addForTaxes') : ''),
    ...presentation(data, say),
  }
}

function presentation({ kind, period: { from, to }, shopName }: BusinessReportData, say: (key: TextKey) => string) {
  const clock = localClock()
  // At its hour the last day isn't over, and what is sold in the evening is missing.
  const soFar = (time = clock) => to === localDateIso() && `${say('asOf')} ${time}`
  const forms = {
    daily: [dotted(to, soFar()), 'daily', to],
    weekly: [dotted(`${from} → ${to}`, soFar()), 'weeklySubject', to],
    monthly: [dotted(monthOf(from), soFar(`${to} ${clock}`)), 'monthlySubject', monthOf(from)],
    test: [`${to} · ${clock}`, 'test', to],
    update: [`${to} · ${say('asOf')} ${clock}`, 'update', `${to} ${clock}`],
  } as const
  const [subtitle, name, when] = forms[kind]
  return { title: say(kind), subtitle, subject: [shopName, say(name), when].join(' — ') }
}

type MenuLine = BusinessReportData['preparedMenu'][number]

/** "prepared 40", "sold 31", "remaining 6", "waste 3". */
export function servings({ say }: ReportView, line: MenuLine) {
  const told = (key: TextKey, count: number) => `${say(key).toLowerCase()} ${quantity(count)}`
  return {
    course: [
      told('prepared', line.preparedQuantity),
      told('sold', line.soldQuantity),
      told('servingsLeft', line.physicalRemaining),
    ],
    waste: told('waste', line.wasteQuantity),
  }
}
