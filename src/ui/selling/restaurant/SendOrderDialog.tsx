import { formatQuantity } from '../../../shared/format/numbers.ts'
import { unitLabel } from '../../kit/format/units.ts'
import { Dialog, Field, Notice, useSession } from '../../kit/index.ts'
import { needsOwner } from '../checkout/cart.ts'
import type { Sale } from '../checkout/useSale.ts'
import { noteInput } from './notes.ts'

interface Props {
  readonly sale: Sale
  readonly onClose: () => void
}

/** The cart goes to the kitchen and the bar, to be paid later. The notes stay with the cart when the dialog closes. */
export function SendOrderDialog({ sale, onClose }: Props) {
  const session = useSession()
  const { t, l, lang } = session
  const { cart, form, change } = sale
  return (
    <Dialog
      title={t('sendCommande')}
      description={t('sendCommandeHelp')}
      onClose={onClose}
      onSubmit={async () => (await sale.sendOrder()) && onClose()}
      submitLabel={t('sendToPreparation')}
      submitDisabled={cart.length === 0}
      busy={sale.busy}
      busyLabel={t('processing')}
    >
      {needsOwner(cart, session) && (
        <Notice
          type="warning"
          message={l(
            'A price was changed. The owner must be here to approve it when this Commande is paid.',
            'Hari igiciro cyahinduwe. Nyir’ubucuruzi agomba kuba ahari ngo acyemeze iyi commande yishyurwa.',
          )}
        />
      )}
      {cart.map(({ product, quantity, displayUnit }) => (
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
      <Field
        {...noteInput}
        label={t('orderNote')}
        placeholder={t('orderNotePlaceholder')}
        maxLength={500}
        value={form.orderNote}
        onChange={(orderNote) => change({ orderNote })}
      />
    </Dialog>
  )
}
