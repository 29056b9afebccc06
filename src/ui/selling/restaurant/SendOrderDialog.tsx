/*
 * Shows the dialog that sends the cart to preparation, with one note for the whole order and one
 * for each line. Cart, notes and busy state belong to the sale that is passed in, and typing is
 * written back through it, so the dialog keeps no state of its own. It closes after submitting
 * only if sending reports success; otherwise it stays open with its notes.
 */
import { formatQuantity } from '../../../shared/format/numbers.ts'
import { unitLabel } from '../../kit/format/units.ts'
import { Dialog, Field, Notice, useSession } from '../../kit/index.ts'
import { hasChangedPrice } from '../checkout/cart.ts'
import { LeftOutNotice } from '../checkout/LeftOutNotice.tsx'
import type { Sale } from '../checkout/useSale.ts'
import { noteInput } from './notes.ts'

interface Props {
  readonly sale: Sale
  readonly onClose: () => void
}

/** The cart goes to the kitchen and the bar, to be paid later. The notes stay with the cart when the dialog closes. */
export function SendOrderDialog({ sale, onClose }: Props) {
  const { t, l, lang, settings } = useSession()
  const { cart, form, change } = sale
  const { lines } = cart
  // An empty cart can't be sent. Preparation notes are kept by product id, not by line, and a
  // product without one shows an empty field. Each keystroke copies the notes of the other
  // products along, as the new object takes the place of the whole set.
  return (
    <Dialog
      title={t('sendCommande')}
      description={t('sendCommandeHelp')}
      onClose={onClose}
      onSubmit={async () => (await sale.sendOrder()) && onClose()}
      submitLabel={t('sendToPreparation')}
      submitDisabled={lines.length === 0}
      submitWaitsFor={cart.waitsFor}
      busy={sale.busy}
      busyLabel={t('processing')}
    >
      <LeftOutNotice cart={cart} />
      {/* Also for the owner's own price: whoever takes the payment answers for it. */}
      {hasChangedPrice(lines) && settings.salespersonPriceOverridePolicy !== 'within_range' && (
        <Notice
          type="warning"
          message={l(
            'A price was changed. The owner must be here to approve it or take the payment when this Commande is paid.',
            'Hari igiciro cyahinduwe. Nyir’ubucuruzi agomba kuba ahari ngo acyemeze cyangwa yakire ubwishyu iyi commande yishyurwa.',
          )}
        />
      )}
      {/* It says which table: the cursor starts there. */}
      <Field
        {...noteInput}
        label={t('orderNote')}
        placeholder={t('orderNotePlaceholder')}
        maxLength={500}
        value={form.orderNote}
        onChange={(orderNote) => change({ orderNote })}
      />
      {lines.map(({ product, quantity, displayUnit }) => (
        <Field
          {...noteInput}
          key={product.id}
          label={`${formatQuantity(quantity)} ${unitLabel(displayUnit, quantity, lang)} × ${product.name}`}
          placeholder={t('itemPreparationNote')}
          maxLength={250}
          value={form.preparationNotes[product.id] ?? ''}
          onChange={(note) => change({ preparationNotes: { ...form.preparationNotes, [product.id]: note } })}
        />
      ))}
    </Dialog>
  )
}
