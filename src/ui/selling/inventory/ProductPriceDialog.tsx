/*
 * Asks for a new selling price, its lower and upper limits and a reason, and shows up to four
 * earlier changes below the fields. Saving fetches the product once more, lays the typed values
 * over it, sends the result, and then closes the dialog and refreshes that product in the list
 * around it.
 */
import { Dialog, Field, NumberField, useAction, useApi, useEdits, useLoad, useSession } from '../../kit/index.ts'
import { type Product, priceForm } from './products.ts'
import { useSavedNotice } from './savedNotice.ts'

interface Props {
  readonly product: Product
  readonly onClose: () => void
  readonly reload: (id: number) => Promise<void>
}

/** The way to a new price that remembers the old one and why. */
export function ProductPriceDialog({ product, onClose, reload }: Props) {
  const api = useApi()
  const { t, money } = useSession()
  const [run, busy] = useAction()
  const noticeSaved = useSavedNotice()
  const { field, typedOver } = useEdits(priceForm(product))
  const { data: changes } = useLoad(() => api.pricing.history({ productId: product.id }), [product.id], {
    silent: true,
  })
  const save = () =>
    run(async () => {
      // The list is asked for this one product. If the answer is empty, the default keeps the
      // product that the dialog was opened with.
      const [stored = product] = await api.products.list({ productIds: [product.id] })
      // The typed values are laid over a form built from the product as stored at this moment, not
      // from the one that the list passed in.
      await api.pricing.update({ productId: product.id, ...typedOver(priceForm(stored)) })
      await noticeSaved(t('priceUpdated'), stored)
      // The dialog closes before the refresh, so nobody waits for that with it open. If a step
      // above throws, neither happens and the entries stay in the fields.
      onClose()
      await reload(product.id)
    })
  return (
    <Dialog
      title={`${t('updatePrice')} · ${product.name}`}
      onClose={onClose}
      onSubmit={save}
      submitLabel={t('updatePrice')}
      busy={busy}
    >
      <div className="fields">
        <NumberField
          label={t('newPrice')}
          // Whoever types at once may have read an old one in the list.
          help={`${t('currentPrice')}: ${money(product.sellingPrice)}`}
          wide
          min={0}
          step={1}
          required
          data-focus
          {...field('newPrice')}
        />
        <NumberField label={t('minimumPrice')} min={0} step={1} {...field('minSellPrice')} />
        <NumberField label={t('maximumPrice')} min={0} step={1} {...field('maxSellPrice')} />
        <Field label={t('reason')} wide required maxLength={200} {...field('reason')} />
      </div>
      {changes && changes.length > 0 && (
        <ul className="price-changes">
          {changes.slice(0, 4).map((change) => (
            <li key={change.id}>
              <b className="num">
                {money(change.oldPrice)} → {money(change.newPrice)}
              </b>
              {` · ${change.reason}`}
            </li>
          ))}
        </ul>
      )}
    </Dialog>
  )
}
