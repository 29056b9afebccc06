/** How quotations, tenders and orders say the same things. */
import type { ComponentProps } from 'react'
import { dotted } from '../../shared/format/joined.ts'
import { formatMoney, formatTaxRate } from '../../shared/format/numbers.ts'
import { taxPartsV24 } from '../../shared/tax/flat.ts'
import { FULL_RATE_BPS, type TaxPriceMode } from '../../shared/tax/policy.ts'
import { Badge, Notice, useSession, useText } from '../kit/index.ts'

export const taxProfileName = ({ name, rateBps }: { readonly name: string; readonly rateBps: number }) =>
  dotted(name, formatTaxRate(rateBps))

interface Tax {
  readonly rateBps: number
  readonly priceMode: TaxPriceMode
}

/**
 * What a tax does to prices in a currency, the books' own unless given. Its line is kept where it does nothing: what stands
 * below would move with the choice.
 */
export function usePriceExample(profile: Tax | undefined, currency?: string): string {
  const { l, settings } = useSession()
  const money = (amount: number) => formatMoney(amount, currency ?? settings.currency)
  const price = 1000
  const { rateBps, priceMode } = profile ?? { rateBps: 0, priceMode: 'exclusive' }
  if (!(rateBps > 0 && rateBps <= FULL_RATE_BPS)) return '\u00a0'
  const { tax, gross } = taxPartsV24(price, rateBps, priceMode)
  return priceMode === 'inclusive'
    ? l(
        `A price of ${money(price)} stays; ${money(tax)} of it is tax.`,
        `Igiciro cya ${money(price)} ntigihinduka; ${money(tax)} yacyo ni umusoro.`,
      )
    : l(`A price of ${money(price)} becomes ${money(gross)}.`, `Igiciro cya ${money(price)} kiba ${money(gross)}.`)
}

type State = readonly [english: string, kinyarwanda: string, tone?: ComponentProps<typeof Badge>['tone']]
export type States<Code extends string = string> = Readonly<Record<Code, State>>

export const invoiceStates: States<'unpaid' | 'part_paid' | 'paid'> = {
  unpaid: ['Unpaid', 'Ntibirishyurwa', 'warn'],
  part_paid: ['Partly paid', 'Byishyuwe igice', 'warn'],
  paid: ['Paid', 'Byishyuwe', 'good'],
}

/** A newer device may know a state that this one doesn't. */
export function labelAmong(states: States, state: string, language: string): string {
  return states[state]?.[language === 'rw' ? 1 : 0] ?? state.replaceAll('_', ' ')
}

interface BadgeProps extends Pick<ComponentProps<typeof Badge>, 'icon'> {
  readonly states: States
  readonly state: string
}

export function BadgeAmong({ states, state, icon }: BadgeProps) {
  const { lang } = useText()
  return (
    <Badge tone={states[state]?.[2]} icon={icon}>
      {labelAmong(states, state, lang)}
    </Badge>
  )
}

/** What a tender or an order is paid in cash moves no till by itself. */
export function useCashHelp(): string {
  const { t, l } = useText()
  return l(
    `If a till takes the money, its cashier records “${t('cashIn')}” there.`,
    `Niba amafaranga yakiriwe na till, cashier wayo yandika “${t('cashIn')}” muri yo.`,
  )
}

/** For a tender or quotation that stays on this desktop for its length. */
export function NotSharedNotice() {
  const { l } = useText()
  return (
    <Notice
      type="info"
      message={l(
        'Not shared: too long to be sent. Other devices don’t see this record, or see an earlier version.',
        'Ntibyasangijwe: ni birebire cyane ku buryo bitoherezwa. Ibindi bikoresho ntibibibona, cyangwa bibona verisiyo ya mbere.',
      )}
    />
  )
}
