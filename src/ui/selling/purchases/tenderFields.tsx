/*
 * Lets a purchase be tied to what a won tender still has to buy, either as a full field for a
 * delivery of one product or as a bare select for one line among several. Both narrow the form's
 * requirements to the product and offer them below an entry for ordinary stock. The choice travels
 * as the requirement's id in text form. The full field also carries the quote's supplier and
 * currency into the delivery form, while the select reports the id and nothing else.
 */
import { formatQuantity } from '../../../shared/format/numbers.ts'
import type { TenderPurchaseRequirementRow } from '../../../shared/tenders/overviews.ts'
import { type Option, Select, SelectField, useText } from '../../kit/index.ts'
import type { DeliveryForm } from './useDeliveryForm.ts'

/* Says that goods were bought for a won tender. Nothing shows for a product that no tender waits for. */

interface Props {
  readonly form: DeliveryForm
  readonly productId: string
  /** The requirement's id; empty for ordinary stock. */
  readonly value: string
  readonly onChange: (requirementId: string) => void
}

/**
 * `productId` is text from a form, while the rows carry numbers, so it is converted before
 * comparing. Text that is no number becomes NaN, which equals nothing, and the list is empty.
 */
const waitingFor = ({ form, productId }: Props) =>
  form.requirements.filter((row) => row.productId === Number(productId))

const remaining = (row: TenderPurchaseRequirementRow) => `${formatQuantity(row.remainingQuantity)} ${row.unit}`

/** For a delivery of one product: the tender's selected quote brings its supplier and currency. */
export function TenderSourcingField(props: Props) {
  const { form, value, onChange } = props
  const { l } = useText()
  const open = waitingFor(props)
  if (open.length === 0) return null

  const find = (id: string) => open.find(({ requirementId }) => String(requirementId) === id)
  const choose = (id: string) => {
    // Ordinary stock has the empty id and finds no row. The empty object then leaves both names
    // undefined, so supplier, currency and rate stay as they were.
    const { selectedSupplierId, quoteCurrency } = find(id) ?? {}
    onChange(id)
    // Taken over only if the form offers this supplier; otherwise the one chosen before remains.
    if (form.choices.suppliers.some((supplier) => supplier.id === selectedSupplierId))
      form.set({ supplierId: String(selectedSupplierId) })
    // A rate typed earlier may belong to another currency, so it is emptied whenever the quote
    // names one, and has to be entered again.
    if (quoteCurrency) form.set({ exchangeRate: '' })
    if (quoteCurrency && form.choices.currencies.some(({ code }) => code === quoteCurrency))
      form.set({ currency: quoteCurrency })
  }
  // Absent parts are filtered out before joining, so no separator is left dangling: without a
  // selected supplier a label ends at the quantity, as in "T-7 · Rice · Remaining 20 kg".
  const option = (row: TenderPurchaseRequirementRow): Option => [
    String(row.requirementId),
    [row.tenderNumber, row.productName, `${l('Remaining', 'Hasigaye')} ${remaining(row)}`, row.selectedSupplierName]
      .filter(Boolean)
      .join(' · '),
  ]
  // Undefined for ordinary stock, and also when the id is no longer among the open rows; the help
  // then shows just its general text.
  const chosen = find(value)
  return (
    <SelectField
      label={l('Tender sourcing (optional)', 'Icyo iri gurwa rigenewe muri tender')}
      wide
      help={
        <>
          {chosen && <b className="strong">{`${chosen.title} · ${l('Needed', 'Bisabwa')} ${remaining(chosen)}. `}</b>}
          {l(
            'Choose a tender only when this receipt is fulfilling its shortage. Stock is received normally, then committed to that won tender without reducing on-hand until dispatch.',
            'Hitamo isoko gusa iyo ibi bicuruzwa byuzuza ibiribura. Byinjira mu bubiko bisanzwe, bikabikirwa iryo soko, ntibivemo kugeza byoherejwe.',
          )}
        </>
      }
      options={[['', l('Normal stock purchase', 'Ntabwo ari tender')], ...open.map(option)]}
      value={value}
      onChange={choose}
    />
  )
}

/** For one line of a delivery, under its product. Tab goes past it to the quantity, as it does past the unit. */
export function TenderRequirementSelect(props: Props) {
  const { l } = useText()
  // The same filter as in the field above, but a choice made here leaves the delivery's supplier,
  // currency and rate alone.
  const open = waitingFor(props)
  if (open.length === 0) return null
  const title = l('Tender sourcing requirement', 'Tender iri kwakira ibi bicuruzwa')
  const option = (row: TenderPurchaseRequirementRow): Option => [
    String(row.requirementId),
    `${row.tenderNumber} · ${l('Remaining', 'Hasigaye')} ${remaining(row)}`,
  ]
  return (
    <Select
      aria-label={title}
      title={title}
      tabIndex={-1}
      options={[['', l('Normal stock', 'Stock isanzwe')], ...open.map(option)]}
      value={props.value}
      onChange={props.onChange}
    />
  )
}
