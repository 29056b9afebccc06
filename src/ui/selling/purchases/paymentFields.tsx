/*
 * Builds controlled form fields for an exchange rate and for payment out of an open till, along
 * with the currency options and the advice for those who can't pick a till. Nothing here keeps
 * state: each group of fields shows the `terms` it is given and reports only what changed through
 * `set`, so the form around it owns the values. Labels and advice come from the session's
 * translations.
 */
import type { ExchangeRateSource } from '../../../business/money/snapshots.ts'
import { Checkbox, type Option, RateField, SelectField, useSession } from '../../kit/index.ts'
import type { RateTerms, TillTerms } from './delivery.ts'
import { OpenTillField } from './OpenTillField.tsx'
import type { Currency } from './usePurchaseChoices.ts'

/* What a delivery and the payment of a debt both ask. They stand in the grid of their form. */

export function currencyOptions(currencies: readonly Currency[]): Option[] {
  // The code is the stored value and also leads the label: USD with the name "US Dollar" reads
  // "USD · US Dollar".
  return currencies.map(({ code, name }) => [code, `${code} · ${name}`])
}

/**
 * The type rejects a value that `ExchangeRateSource` doesn't have, but it won't point out a source
 * that is absent from this list.
 */
const rateSources: readonly Option<ExchangeRateSource>[] = [
  ['MANUAL', 'Manual'],
  ['BANK', 'Bank'],
  ['SUPPLIER', 'Supplier'],
  ['REFERENCE', 'Reference'],
]

interface RateProps {
  readonly label: string
  readonly help: string
  readonly terms: RateTerms
  readonly set: (changes: Partial<RateTerms>) => void
}

export function RateFields({ label, help, terms, set }: RateProps) {
  const { l } = useSession()
  return (
    <>
      <RateField
        label={label}
        help={help}
        value={terms.exchangeRate}
        onChange={(exchangeRate) => set({ exchangeRate })}
      />
      <SelectField
        label={l('Rate source', 'Aho ivunjisha ryavuye')}
        options={rateSources}
        value={terms.rateSource}
        onChange={(rateSource) => set({ rateSource })}
      />
    </>
  )
}

/** For those who can't say which till pays: only the owner can. */
export function useTillAdvice(): string | undefined {
  const { user } = useSession()
  // Fetched before the role is looked at, because hooks must run in the same order on every
  // render. For the owner the result is simply dropped.
  const advice = useCashOutAdvice()
  return user.role === 'owner' ? undefined : advice
}

/** Where nobody can say it, as no payment is recorded. */
export function useCashOutAdvice(): string {
  const { t, l } = useSession()
  return l(
    `If a till pays directly, its cashier records “${t('cashOut')}”.`,
    `Niba amafaranga ava muri till ako kanya, cashier wayo yandika “${t('cashOut')}”.`,
  )
}

interface TillProps {
  readonly terms: TillTerms
  readonly set: (changes: Partial<TillTerms>) => void
}

/**
 * Ticking and unticking both empty `shiftId`, so a shift picked earlier can't stay in the terms
 * while its field is hidden. The list of open tills is only rendered while the box is ticked.
 */
export function TillFields({ terms, set }: TillProps) {
  const { t, money } = useSession()
  return (
    <>
      <div className="level">
        <Checkbox
          label={t('payFromTill')}
          help={terms.fromTill && t('untickIfRecorded')}
          value={terms.fromTill}
          onChange={(fromTill) => set({ fromTill, shiftId: '' })}
        />
      </div>
      {terms.fromTill && (
        <OpenTillField
          label={t('selectOpenTill')}
          help={t('supplierTillPaymentHelp')}
          detail={({ openingFloat }) => money(openingFloat)}
          value={terms.shiftId}
          onChange={(shiftId) => set({ shiftId })}
        />
      )}
    </>
  )
}
