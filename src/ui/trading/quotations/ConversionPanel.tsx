/*
 * Turns a quotation into a posted sale, or explains why that can't be done here. An existing
 * customer order or a line without a product replaces the controls with a warning. Otherwise the
 * user picks a way of paying, and the button hands the conversion to the page's runner. The sale
 * is completed first, then the page is told of the change, and the toast with the new sale number
 * comes last.
 */
import { useState } from 'react'
import type { PaymentMethodCode } from '../../../business/paymentMethods.ts'
import { joined } from '../../../shared/format/joined.ts'
import { todayOrLater } from '../../kit/format/dates.ts'
import { Button, Notice, Panel, SelectField, toast, useApi, useSession } from '../../kit/index.ts'
import type { SectionProps } from './section.ts'

/** Sells an accepted quotation. Only the way of paying is chosen here; all else comes from the quotation. */
export function ConversionPanel({
  quotation,
  run,
  busy,
  onChanged,
  hasOrder,
}: SectionProps & { readonly hasOrder: boolean }) {
  const api = useApi()
  const { t, l, settings } = useSession()
  // The empty string means that nothing is chosen yet. It disables the button, and the check in
  // the click handler also narrows the type, so that the conversion can't receive it.
  const [method, setMethod] = useState<PaymentMethodCode | 'credit' | ''>('')
  const { payload } = quotation

  // Takes the method as an argument instead of reading the state, so it works with the narrowed
  // value that the click passed in.
  const convert = async (paymentMethod: PaymentMethodCode | 'credit') => {
    // The customer fields go along for credit alone: for another method the condition is false,
    // and spreading false adds nothing. A missing name or phone is sent as an empty string. The
    // initial payment is 0 in each case, so a credit sale starts with no part of it paid.
    const { saleNumber } = await api.sales.complete({
      quoteId: quotation.id,
      paymentMethod,
      creditInitialPaymentAmount: 0,
      ...(paymentMethod === 'credit' && {
        creditCustomerName: payload.customer_name ?? '',
        creditCustomerPhone: payload.customer_phone ?? '',
        // The offer may have expired: the debt must not be overdue from the start.
        creditDueDate: todayOrLater(payload.valid_until),
      }),
    })
    // Awaited before the toast, so the success message appears after the page has taken in the
    // change. If completing the sale rejects, neither step runs.
    await onChanged()
    toast.success(`Sale ${saleNumber} created from ${quotation.quoteNumber}`)
  }
  // The sale counts in the owner's own till, and in nobody's while that is closed.
  const cashHelp = l(
    `If a cashier’s till takes the money, its cashier records “${t('cashIn')}”, and you “${t('cashOut')}” if your own till is open.`,
    `Niba amafaranga yakiriwe na till ya cashier, cashier yandika “${t('cashIn')}”, nawe ukandika “${t('cashOut')}” niba till yawe ifunguye.`,
  )
  const noSale = l(
    'This Devis contains non-catalog goods/services. Use Customer PO for sourcing, delivery and invoicing; a direct POS sale would create false stock movements.',
    'Iyi devis irimo ibitari muri kataloge cyangwa serivisi. Koresha Customer PO ku kugura, kugeza no gukora fagitire, ntukore POS ya stock itabaho.',
  )
  // Added to the refusal only when the tender module is off, since the advice to use a Customer PO
  // is of no use until that is switched on.
  const openOrders = l(
    'Customer PO comes with the tender module: switch it on in Settings → Tender & Institutional Trading.',
    'Customer PO izana na module y’amasoko: yifungure mu Igenamiterere → Amasoko n’ubucuruzi n’ibigo.',
  )
  // The existing order is checked first, because its message tells where to continue, whatever the
  // lines contain. Next, a single line without a product id is enough to refuse: two catalog lines
  // and one service give the warning. If neither applies the value is false, and the controls are
  // shown.
  const obstacle = hasOrder
    ? l(
        'This Devis has a Customer PO. Continue fulfillment, delivery and invoicing under Tenders → Customer POs. Do not post a second sale.',
        'Iyi Devis ifite Customer PO. Komeza ibikorwa, kugeza no gukora fagitire mu Amasoko → Komande z’abakiriya. Nta rindi gurisha wandika.',
      )
    : payload.lines.some((line) => !line.product_id) && (settings.tendersEnabled ? noSale : `${noSale} ${openOrders}`)
  return (
    <Panel
      eyebrow={l('Accepted commitment', 'Devis yemejwe')}
      title={l('Convert to sale', 'Hindura igurisha')}
      description={l(
        'Quoted price, tax and FX stay frozen. Orvanta checks stock availability now before completing the sale.',
        'Igiciro, umusoro n’ivunjisha bya devis biguma uko byemejwe. Orvanta igenzura stock mbere yo kurangiza igurisha.',
      )}
    >
      {obstacle ? (
        <Notice type="warning" message={obstacle} />
      ) : (
        <div className="quotation-command">
          <SelectField
            label={l('Settlement', 'Uburyo bwo kwishyura')}
            value={method}
            onChange={setMethod}
            options={[
              ['', l('Choose how it is paid', 'Hitamo uko yishyurwa')],
              ['cash', 'Cash'],
              ['momo', l('Mobile money', 'Mobile Money')],
              ['card', l('Card', 'Ikarita')],
              ['other', l('Other', 'Ubundi')],
              ['credit', l('Customer credit', 'Ideni ry’umukiriya')],
            ]}
          />
          <Button
            look="primary"
            waitsWhenNew
            disabled={busy || !method}
            onClick={() => method && run(() => convert(method))}
          >
            {l('Convert accepted quote to sale', 'Hindura devis yemejwe igurisha')}
          </Button>
          <p className="quotation-hint muted small">
            {joined(
              ' ',
              l('Don’t convert what was sold already.', 'Ntuhindure ibyamaze kugurishwa.'),
              method === 'cash' && cashHelp,
            )}
          </p>
        </div>
      )}
    </Panel>
  )
}
