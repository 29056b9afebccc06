/*
 * Edits an order in a dialog and sends the result as a single update. The dialog holds its own
 * copy of the lines; `Line` and `AddLine` only report changes, and the dialog answers with a new
 * list, so the order itself is untouched until it is saved. From that copy, the note and the
 * reason, `missing` works out the first thing that stands in the way, which both disables saving
 * and fills the status line. After a successful update the dialog closes before the caller
 * receives the saved order.
 */
import { useMemo, useState } from 'react'
import {
  Button,
  Dialog,
  dropPress,
  Field,
  ProductPicker,
  QuantityField,
  TwoLines,
  toast,
  useAction,
  useApi,
  useFields,
  usePageError,
  useSession,
} from '../../kit/index.ts'
import { type SellableProduct, typedQuantity } from '../checkout/cart.ts'
import { noteInput } from './notes.ts'
import { addedLine, archivedText, type EditLine, editedItems, editLinesOf, isEdited, type Order } from './orders.ts'

interface Props {
  readonly order: Order
  /** What the business sells. */
  readonly products: readonly SellableProduct[]
  readonly onClose: () => void
  readonly onSaved: (order: Order) => Promise<void>
}

/** Quantities, notes and lines of an order that is not yet served. Every change takes a reason. */
export function EditOrderDialog({ order, products, onClose, onSaved }: Props) {
  const api = useApi()
  const { t, l } = useSession()
  const [run, busy] = useAction()
  // The function runs for the first render only. A newer `order` passed in later doesn't replace
  // the lines being edited.
  const [lines, setLines] = useState<readonly EditLine[]>(() => editLinesOf(order))
  /** Chosen, but not yet added. */
  const [next, setNext] = useState<SellableProduct>()
  // The reason starts with a ready-made text, so the check for a blank one matters only after
  // somebody has cleared it.
  const { values, field } = useFields({ note: order.note ?? '', reason: t('customerChangedMind') })
  /** What keeps the order from being saved. */
  const missing = next
    ? t('addChosenFirst')
    : editedItems(lines).length === 0
      ? l(
          `Nothing is left. Close this and use “${t('cancelCommande')}”.`,
          `Nta gisigaye. Funga hano ukoreshe “${t('cancelCommande')}”.`,
        )
      : !isEdited(order, lines, values.note)
        ? t('makeCommandeChangeToSave')
        : values.reason.trim() === '' && t('reasonRequiredToSave')
  const save = () =>
    run(async () => {
      // A line whose product is no longer sold stops the save before the request, and the first
      // one found is named. A line at 0 is passed over, since it leaves the order anyway.
      const archived = lines.find((line) => line.quantity > 0 && products.every(({ id }) => id !== line.productId))
      if (archived) throw new Error(archivedText(archived.productName, l))
      const { id: orderId, revision } = order
      // `values` brings the note and the reason. The revision belongs to the order as it was given
      // to this dialog, so it names the state that the edits started from.
      const saved = await api.orders.update({ orderId, revision, ...values, items: editedItems(lines) })
      onClose()
      toast.success(`${t('commandeUpdated')} · ${saved.orderNumber}`)
      if (saved.stationsToReprint?.length)
        toast.info(`${t('reprintChangedStations')}: ${saved.stationsToReprint.join(', ')}`)
      // Awaited inside `run`, so the action isn't over until the caller has finished. The order is
      // already stored at this point, whatever happens here.
      await onSaved(saved)
    })
  return (
    <Dialog
      title={`${t('editCommande')} · ${order.orderNumber}`}
      description={t('editCommandeHelp')}
      size="wide"
      onClose={onClose}
      onSubmit={save}
      submitLabel={t('saveCommandeChanges')}
      submitDisabled={!!missing}
      busy={busy}
      busyLabel={t('processing')}
    >
      <ul className="edit-lines">
        {lines.map((line, place) => (
          <Line
            key={line.lineId ?? `added ${line.productId}`}
            line={line}
            onChange={(changes) => setLines(lines.with(place, { ...line, ...changes }))}
            onRemove={() => setLines(lines.toSpliced(place, 1))}
          />
        ))}
      </ul>
      <AddLine
        products={products}
        lines={lines}
        chosen={next}
        onChoose={setNext}
        onAdd={(product) => setLines([...lines, addedLine(product)])}
      />
      <div className="fields">
        <Field {...noteInput} label={t('orderNote')} maxLength={500} {...field('note')} />
        <Field
          label={t('reasonForChange')}
          placeholder={t('reasonForChangePlaceholder')}
          help={t('commandeChangeReasonHelp')}
          maxLength={250}
          {...field('reason')}
        />
      </div>
      <p role="status" className={missing ? 'muted' : 'good'}>
        {missing || t('commandeChangesReadyToSave')}
      </p>
    </Dialog>
  )
}

interface LineProps {
  readonly line: EditLine
  /**
   * Carries only the fields that changed; the dialog lays them over the line at the same place in
   * its list.
   */
  readonly onChange: (changes: Partial<EditLine>) => void
  readonly onRemove: () => void
}

function Line({ line, onChange, onRemove }: LineProps) {
  const { t, l, money } = useSession()
  const { setError, clearError } = usePageError()
  const { productName, quantity } = line
  /**
   * Whole, but the till's 0.5 kg may stay. A line at 0 leaves the order once that is saved: gone before, it would shrink the
   * dialog away from under the press on "Save", which leaves this field.
   */
  const typeQuantity = (typed: string) => {
    // A commit without a change ends here. An untouched 0.5 would otherwise go through the check
    // meant for newly typed quantities.
    if (typed === String(quantity)) return
    // The result is either the new number or the words of the error, which are spread into `l` for
    // the session's language. On an error the line keeps its old quantity.
    const next = typedQuantity(typed, 0)
    if (typeof next !== 'number') {
      dropPress()
      return setError(l(...next))
    }
    onChange({ quantity: next })
  }
  // The minus button never takes a line to 0. From 2 it goes to 1 and there it stays; 1.5 becomes
  // max(1, 0.5) = 1, and 0.5 stays max(0.5, -0.5) = 0.5. Only typing reaches 0, while "Remove"
  // drops the line at once.
  return (
    // Not once the field is left: the press on "Save" leaves it, and the dialog would shrink away from under that press.
    <li onInput={clearError}>
      <TwoLines title={productName} detail={`${line.preparationStation} · ${money(line.actualUnitPrice)}`} />
      <input
        {...noteInput}
        className="input"
        autoComplete="off"
        aria-label={`${t('note')}: ${productName}`}
        placeholder={t('itemPreparationNote')}
        maxLength={250}
        value={line.note}
        onChange={(event) => onChange({ note: event.target.value })}
      />
      <QuantityField
        label={`${t('quantity')}: ${productName}`}
        value={quantity}
        onCommit={typeQuantity}
        onLess={() => onChange({ quantity: Math.max(Math.min(1, quantity), quantity - 1) })}
        onMore={() => onChange({ quantity: quantity + 1 })}
      />
      <Button look="text danger" aria-label={`${t('remove')}: ${productName}`} onClick={onRemove}>
        {t('remove')}
      </Button>
      {line.status !== 'sent' && <p className="warn small">{t('preparationWillReset')}</p>}
    </li>
  )
}

interface AddLineProps {
  readonly products: readonly SellableProduct[]
  readonly lines: readonly EditLine[]
  /**
   * Held by the dialog and not by this row, because a product that is chosen but not added must
   * keep the order from being saved.
   */
  readonly chosen: SellableProduct | undefined
  readonly onChoose: (product: SellableProduct | undefined) => void
  readonly onAdd: (product: SellableProduct) => void
}

function AddLine({ products, lines, chosen, onChoose, onAdd }: AddLineProps) {
  const { t, money } = useSession()
  // A product that has a line isn't offered a second time, not even when that line stands at 0.
  // Once the line is removed, the product can be picked again.
  const offered = useMemo(() => {
    const taken = new Set(lines.map(({ productId }) => productId))
    return products.filter(({ id }) => !taken.has(id))
  }, [products, lines])
  return (
    <div className="row add-line">
      <ProductPicker
        aria-label={t('addItemToCommande')}
        placeholder={t('addItemToCommande')}
        products={offered}
        words={({ name, sellingPrice }) => `${name} · ${money(sellingPrice)}`}
        value={String(chosen?.id ?? '')}
        onChange={(_, product) => onChoose(product)}
      />
      <Button
        icon="add"
        disabled={!chosen}
        onClick={() => {
          if (chosen) onAdd(chosen)
          // Emptying the choice lifts the block on saving that a chosen product puts up, and
          // disables this button until the next pick.
          onChoose(undefined)
        }}
      >
        {t('add')}
      </Button>
    </div>
  )
}
