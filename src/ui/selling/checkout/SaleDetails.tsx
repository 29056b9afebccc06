import { useState } from 'react'
import type { CommercialTaxProfile } from '../../../shared/tax/flat.ts'
import type { TaxParts } from '../../../shared/tax/policy.ts'
import type { Answer } from '../../bridge.ts'
import { Facts, Icon, NumberField, SelectField, useSession } from '../../kit/index.ts'
import type { SaleForm } from './form.ts'
import { customerTotal, ratePercent } from './settlement.ts'

export type Currency = Answer<'trading', 'currencies'>[number]

interface SaleDetailsProps {
  readonly form: SaleForm
  readonly set: (changes: Partial<SaleForm>) => void
  readonly totals: TaxParts
  /** Each product follows its own tax policy; then there is no profile to choose. */
  readonly perProduct: boolean
  /** None until they are loaded. */
  readonly profiles: readonly CommercialTaxProfile[] | undefined
  readonly profile: CommercialTaxProfile | undefined
  readonly onProfile: (id: number) => void
  readonly currencies: readonly Currency[]
  readonly baseCurrency: string
}

/** In which currency and with which tax: settled for most sales, so it stays folded. */
export function SaleDetails(props: SaleDetailsProps) {
  const { t, l } = useSession()
  const { form, perProduct, profiles, profile, currencies, baseCurrency } = props
  const [open, setOpen] = useState(false)
  const rate = profile && `${ratePercent(profile.rateBps)}%`
  const taxes = perProduct
    ? l('Product taxes', 'Imisoro ku bicuruzwa')
    : profile
      ? `${profile.name} ${rate}`
      : t('noTax')
  return (
    <section className="sale-block">
      <button type="button" className="details-toggle" aria-expanded={open} onClick={() => setOpen(!open)}>
        <span>
          <b>{l('Sale details', 'Ibisobanuro by’igurisha')}</b> {form.currency ?? baseCurrency} · {taxes}
        </span>
        <span className="link">
          {l('Currency & tax', 'Ifaranga n’umusoro')}
          <Icon name="chevronRight" size={14} />
        </span>
      </button>
      {perProduct && (
        <p className="muted small">
          {l('Taxes are determined separately for each product.', 'Imisoro igenwa kuri buri gicuruzwa.')}
        </p>
      )}
      {!perProduct && profiles?.length === 0 && (
        <p className="muted small">
          {l(
            'No usable tax profile is available. Ask the Owner to configure Settings → Taxes & VAT, or explicitly choose no tax.',
            'Nta buryo bw’umusoro bukora bwabonetse. Saba nyir’ubucuruzi kubushyiraho muri Settings → Taxes & VAT, cyangwa uhitemo kutagira umusoro.',
          )}
        </p>
      )}
      {open && currencies.length > 1 && <CurrencyFields {...props} />}
      {open && <TaxFields {...props} />}
    </section>
  )
}

function CurrencyFields({ form, set, totals, currencies, baseCurrency }: SaleDetailsProps) {
  const { t, money } = useSession()
  const code = form.currency ?? baseCurrency
  const chosen = currencies.find((currency) => currency.code === code)
  const isForeign = form.currency !== undefined
  return (
    <div className="stack">
      <SelectField
        label={t('customerCurrency')}
        value={code}
        onChange={(next) => set({ currency: next === baseCurrency ? undefined : next, rate: '' })}
        options={currencies.map(({ code, name, isBase }) => [code, `${code} · ${name}${isBase ? ' · base' : ''}`])}
      />
      {isForeign && (
        <div className="fields">
          <NumberField
            label={t('fxRate')}
            help={t('fxRateHelp')}
            placeholder={`1 ${code} = ? ${baseCurrency}`}
            min="0"
            step="0.000001"
            value={form.rate}
            onChange={(rate) => set({ rate })}
          />
          <SelectField
            label={t('rateSource')}
            value={form.rateSource}
            onChange={(rateSource) => set({ rateSource })}
            options={[
              ['MANUAL', t('rateManual')],
              ['BANK', t('rateBank')],
              ['REFERENCE', t('rateReference')],
            ]}
          />
        </div>
      )}
      {isForeign ? (
        <>
          <Facts
            rows={[
              [t('customerTotal'), customerTotal(totals.gross, form.rate, code, chosen?.decimalPrecision ?? 2)],
              [t('ledgerTotal'), money(totals.gross)],
            ]}
          />
          <p className="muted small">
            {t('fxFrozenHelp')} ({baseCurrency})
          </p>
        </>
      ) : (
        <Facts rows={[[t('sameCurrency'), `${baseCurrency} · ${t('noFxConversion')}`]]} />
      )}
    </div>
  )
}

function TaxFields({ totals, perProduct, profiles = [], profile, onProfile }: SaleDetailsProps) {
  const { t, l, money } = useSession()
  const mode = (one: CommercialTaxProfile) =>
    one.rateBps > 0 ? ` · ${one.priceMode === 'inclusive' ? l('incl.', 'irimo') : l('excl.', 'wiyongeraho')}` : ''
  const taxName = perProduct
    ? l('Product tax components', 'Imisoro y’ibicuruzwa')
    : profile
      ? `${profile.name} (${ratePercent(profile.rateBps)}%)`
      : t('tax')
  return (
    <div className="stack">
      {perProduct ? (
        <Facts rows={[[t('taxTreatment'), l('Per item', 'Buri gicuruzwa')]]} />
      ) : (
        <SelectField
          label={t('taxTreatment')}
          value={String(profile?.id ?? 0)}
          onChange={(id) => onProfile(Number(id))}
          options={[
            ['0', t('noTax')],
            ...profiles.map(
              (one) => [String(one.id), `${one.name} · ${ratePercent(one.rateBps)}%${mode(one)}`] as const,
            ),
          ]}
        />
      )}
      <Facts
        rows={[
          [t('netAmount'), money(totals.net)],
          [taxName, money(totals.tax)],
        ]}
      />
    </div>
  )
}
