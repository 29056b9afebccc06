/** How quotations, tenders and orders say the same things. */
import type { ComponentProps } from 'react'
import { dotted } from '../../shared/format/joined.ts'
import { formatTaxRate } from '../../shared/format/numbers.ts'
import { Badge, Notice, useText } from '../kit/index.ts'

export const taxProfileName = ({ name, rateBps }: { readonly name: string; readonly rateBps: number }) =>
  dotted(name, formatTaxRate(rateBps))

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
