/*
 * Frames a delivery's form: the caller's fields, then the totals, one line of status and the
 * submit button. The amounts come from the preview; only the landed cost is added up here.
 * Whatever is still lacking both fills the status line and disables the button, and once nothing
 * lacks, the advice takes its place.
 */
import './purchases.css'
import type { FormEvent, ReactNode } from 'react'
import { Button, endField, Panel, useSession } from '../../kit/index.ts'
import { type DeliveryPreview, formatPurchaseAmount } from './delivery.ts'

interface Props {
  readonly title: string
  readonly description: string
  readonly preview: DeliveryPreview
  /** What one unit comes to, where there is only one product. */
  readonly perUnit?: string | undefined
  /** No cost is known: the totals are none, not 0. */
  readonly unvalued?: boolean
  /**
   * What the caller finds missing in the lines. It is named before anything that the preview
   * lacks.
   */
  readonly linesLack: 'goods' | 'cost' | undefined
  /** What to know before it is sent. It stands in the place of what the form still lacked. */
  readonly advice: string
  readonly submitLabel: string
  readonly busy?: boolean
  readonly onSubmit: (event: FormEvent<HTMLFormElement>) => void
  readonly children: ReactNode
}

/**
 * A delivery's form, whose totals and button stay in sight. Enter does not send it: a delivery can't be taken back, and
 * Enter is a habit at the end of a line.
 */
export function DeliverySheet(props: Props) {
  // What remains in head is the title and the description, which go to the panel as they are.
  const { preview, perUnit, unvalued, linesLack, advice, submitLabel, busy, onSubmit, children, ...head } = props
  const { t, l, money } = useSession()
  const { currency, isForeign, baseValue, acquisitionCosts } = preview
  const lacks = linesLack ?? preview.lacks
  // A row whose value is false is left out. A purchase of 50,000 in the base currency, paid at
  // once and without extra costs, shows two rows, the purchase value and the landed cost, both
  // 50,000. Extra costs of 2,000 add their own row and raise the landed cost to 52,000.
  const figures: readonly (readonly [label: string, value: string | false, detail?: string | undefined])[] = [
    [
      l('Supplier total', 'Agaciro ku nyemezabuguzi'),
      isForeign && formatPurchaseAmount(preview.invoiceMinor, currency),
    ],
    [isForeign ? l('Base equivalent', 'Mu faranga ry’ibanze') : t('totalPurchaseValue'), money(baseValue)],
    [l('Acquisition costs', 'Ibindi byakoreshejwe'), acquisitionCosts > 0 && money(acquisitionCosts)],
    [l('Landed stock cost', 'Igiciro nyacyo cyinjiye mu bubiko'), money(baseValue + acquisitionCosts), perUnit],
    [t('amountDue'), preview.isDebt && money(preview.outstanding)],
  ]
  // Needs an entry for each code that linesLack or preview.lacks can hold, since the status line
  // looks its text up here.
  const wants = {
    goods: l('Choose a product and enter the received quantity.', 'Hitamo igicuruzwa kandi wandike ingano yakiriwe.'),
    cost: l('Enter the purchase unit cost in the selected currency.', 'Andika igiciro cy’igurwa muri iryo faranga.'),
    currency: l('Choose the purchase currency.', 'Hitamo ifaranga ry’igurwa.'),
    supplier: l(
      'Choose a supplier before creating a supplier payable.',
      'Hitamo supplier kugira ngo wandike umwenda wo kumwishyura.',
    ),
    rate: l(
      'Enter the confirmed exchange rate for this purchase.',
      'Andika igipimo cy’ivunjisha gikoreshwa kuri iri gurwa.',
    ),
    smallerPayment: l(
      'Amount paid now cannot exceed the received purchase value.',
      'Amafaranga yishyuwe ubu ntashobora kurenga agaciro k’ibyakiriwe.',
    ),
    method: l('Choose the payment method.', 'Hitamo uburyo bwo kwishyura.'),
    till: l('Choose the till that pays.', 'Hitamo till yishyura.'),
  }
  // Without preventDefault the browser would send the form itself and load the page anew.
  const submit = (event: FormEvent<HTMLFormElement>) => {
    event.preventDefault()
    onSubmit(event)
  }
  // The key handler sits on the form, so key presses from all fields inside bubble up to it. With
  // unvalued set, the rows that would be shown keep their labels but have a dash for the amount.
  return (
    <form className="delivery" onSubmit={submit} onKeyDown={endField}>
      <Panel {...head} flush>
        <div className="delivery-body">{children}</div>
        <footer className="delivery-foot">
          <dl>
            {figures.map(
              ([label, value, detail]) =>
                value && (
                  <div key={label}>
                    <dt>{label}</dt>
                    <dd>
                      {unvalued ? '—' : value} {detail && <small>{detail}</small>}
                    </dd>
                  </div>
                ),
            )}
          </dl>
          <p role="status">{lacks ? wants[lacks] : advice}</p>
          <Button type="submit" look="primary" icon="receive" disabled={lacks !== undefined} busy={busy}>
            {submitLabel}
          </Button>
        </footer>
      </Panel>
    </form>
  )
}
