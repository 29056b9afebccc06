/*
 * Shows the currency and tax of a sale in one folded row, with the fields to change them below.
 * Everything shown is read from `sale`, and choices go back through its `change` and
 * `chooseProfile`; only the folding is kept here. Tax comes in two forms: where the preview brings
 * taxes per product, there is nothing to choose and the fields only report, otherwise one profile
 * holds for the whole sale.
 */
import { useState } from 'react'
import type { CommercialTaxProfile } from '../../../shared/tax/flat.ts'
import { Facts, Icon, Notice, RateField, SelectField, useSession } from '../../kit/index.ts'
import { customerTotal, ratePercent, taxName } from './settlement.ts'
import type { Sale } from './useSale.ts'

interface SaleDetailsProps {
  readonly sale: Sale
}

/** In which currency and with which tax: settled for most sales, so it stays folded. */
export function SaleDetails({ sale }: SaleDetailsProps) {
  const { t, l } = useSession()
  const { form, taxPreview, profile, currencies, baseCurrency } = sale
  const [opened, setOpened] = useState(false)
  // A missing rate keeps the section open whatever was clicked, so that the field which holds up
  // the sale is in view.
  const open = opened || sale.lacksRate
  const perProduct = taxPreview.taxes !== undefined
  let tax = t('noTax')
  // Taxes per product go before a profile, even if one is set: the row must name what the totals
  // are made of.
  if (perProduct) tax = l('Product taxes', 'Imisoro ku bicuruzwa')
  else if (profile) tax = `${profile.name} ${ratePercent(profile.rateBps)}%`
  return (
    <section className="sale-block">
      <button type="button" className="details-toggle" aria-expanded={open} onClick={() => setOpened(!open)}>
        <span>
          <b>{l('Sale details', 'Ibisobanuro by’igurisha')}</b>{' '}
          <span>
            {form.currency ?? baseCurrency} · {tax}
          </span>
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
      {!perProduct && sale.isTaxUndecided && (
        <Notice
          type="warning"
          message={l(
            'No default tax applies today. Choose it here, or ask the Owner to set it in Settings → Taxes & VAT.',
            'Nta musoro w’ibanze ukora uyu munsi. Wuhitemo hano, cyangwa usabe nyir’ubucuruzi kuwushyiraho muri Igenamiterere → Imisoro na TVA.',
          )}
        />
      )}
      {open && currencies.length > 1 && <CurrencyFields sale={sale} />}
      {open && <TaxFields sale={sale} />}
    </section>
  )
}

/**
 * The base currency is kept as `undefined` in the form, never as its code, so choosing it again
 * takes the sale back to no conversion. Each change of currency empties the rate, because a rate
 * for one currency would give a wrong total in another.
 */
function CurrencyFields({ sale }: SaleDetailsProps) {
  const { t, money } = useSession()
  const { form, change, totals, currencies, baseCurrency } = sale
  const code = form.currency ?? baseCurrency
  // This relies on the base currency being stored as `undefined`: with its code in the form, the
  // rate fields would appear for a sale that needs none.
  const isForeign = form.currency !== undefined
  return (
    <div className="stack">
      <SelectField
        label={t('customerCurrency')}
        value={code}
        onChange={(next) => change({ currency: next === baseCurrency ? undefined : next, rate: '' })}
        options={currencies.map(({ code, name, isBase }) => [code, `${code} · ${name}${isBase ? ' · base' : ''}`])}
      />
      {isForeign && (
        <div className="fields">
          <RateField
            // For another currency another field: its rate is the next thing to type.
            key={code}
            autoFocus
            label={t('fxRate')}
            help={t('fxRateHelp')}
            placeholder={`1 ${code} = ? ${baseCurrency}`}
            value={form.rate}
            onChange={(rate) => change({ rate })}
          />
          <SelectField
            label={t('rateSource')}
            value={form.rateSource}
            onChange={(rateSource) => change({ rateSource })}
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
              [t('customerTotal'), customerTotal(totals.gross, form, currencies)],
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

/**
 * The select works with text: '0' stands for no tax and '' for not yet decided. Both are needed,
 * since an undecided sale may have no profile either and would otherwise show "no tax" as if
 * somebody had chosen it. The empty choice is offered only while the sale is undecided.
 */
function TaxFields({ sale }: SaleDetailsProps) {
  const { t, l, money } = useSession()
  const { totals, taxPreview, taxProfiles, profile } = sale
  const perProduct = taxPreview.taxes !== undefined
  // Tells whether the tax is within the price or comes on top. At a rate of 0 both give the same
  // total, so nothing is added to the name.
  const mode = ({ rateBps, priceMode }: CommercialTaxProfile) =>
    rateBps > 0 ? ` · ${priceMode === 'inclusive' ? l('incl.', 'irimo') : l('excl.', 'wiyongeraho')}` : ''
  // Net and tax stand below in both forms, in the books' currency even when the customer pays in
  // another.
  return (
    <div className="stack">
      {perProduct ? (
        <Facts rows={[[t('taxTreatment'), l('Per item', 'Buri gicuruzwa')]]} />
      ) : (
        <SelectField
          label={t('taxTreatment')}
          value={sale.isTaxUndecided ? '' : String(profile?.id ?? 0)}
          onChange={(id) => sale.chooseProfile(Number(id))}
          options={[
            ...(sale.isTaxUndecided ? [['', l('Choose', 'Hitamo'), true] as const] : []),
            ['0', t('noTax')],
            ...taxProfiles.map(
              (one) => [String(one.id), `${one.name} · ${ratePercent(one.rateBps)}%${mode(one)}`] as const,
            ),
          ]}
        />
      )}
      <Facts
        rows={[
          [t('netAmount'), money(totals.net)],
          [perProduct ? l('Product tax components', 'Imisoro y’ibicuruzwa') : taxName(profile, t), money(totals.tax)],
        ]}
      />
    </div>
  )
}
