/*
 * Edits the price and the price range of one menu item and lists its latest price changes. The
 * form starts from the item's known prices, with the user's edits kept apart from them. On saving,
 * those edits are laid over the prices as the server holds them at that moment; then the item and
 * the history are loaded anew and the edits dropped.
 */
import type { FormEvent } from 'react'
import {
  Button,
  Field,
  NumberField,
  Panel,
  toast,
  useAction,
  useApi,
  useEdits,
  useLoad,
  useSession,
  useUnsaved,
} from '../../kit/index.ts'
import { priceForm } from '../inventory/products.ts'
import type { MenuItem } from './menuItems.ts'

interface Props {
  readonly item: MenuItem
  readonly onSaved: () => Promise<void>
}

/** The price of a menu item and the range in which salespeople may move it, with its latest changes. */
export function MenuPricePanel({ item, onSaved }: Props) {
  const api = useApi()
  const { t, money } = useSession()
  const [run, busy] = useAction()
  // A menu item's id serves as the product id in the pricing calls.
  const history = useLoad(() => api.pricing.history({ productId: item.id }), [api, item.id])
  const known = priceForm(item)
  const { values, field, typedOver, forget } = useEdits(known)
  // Compared as JSON text, so both objects must hold their fields in the same order. A field typed
  // back to its known value no longer counts as unsaved.
  useUnsaved(JSON.stringify(values) !== JSON.stringify(known))
  const save = (event: FormEvent) => {
    // Without this the browser would submit the form itself and leave the page.
    event.preventDefault()
    run(async () => {
      // The item on screen may be old. If another window has meanwhile moved the maximum from 1500
      // to 1800, the form beneath the edits is built with 1800. An item that isn't in the list
      // falls back to the one on screen.
      const stored = (await api.menu.list()).find(({ id }) => id === item.id) ?? item
      await api.pricing.update({ ...typedOver(priceForm(stored)), productId: item.id })
      toast.success(t('priceUpdated'))
      // The edits are forgotten after both reloads; earlier, the fields would fall back to the old
      // price for a moment.
      await Promise.all([onSaved(), history.reload()])
      forget()
    })
  }
  // At most the first eight, in the order of the server's answer. While the history loads this is
  // empty and its section is left out.
  const changes = history.data?.slice(0, 8) ?? []
  return (
    <Panel title={t('updatePrice')} description={t('priceHistoryHelp')}>
      <form className="stack" onSubmit={save}>
        <p>
          {t('currentPrice')}: <b>{money(item.sellingPrice)}</b>
        </p>
        <div className="fields three prices">
          <NumberField label={t('newPrice')} min={0} step={1} {...field('newPrice')} />
          <NumberField label={t('minimumPrice')} min={0} step={1} {...field('minSellPrice')} />
          <NumberField label={t('maximumPrice')} min={0} step={1} {...field('maxSellPrice')} />
        </div>
        <div className="field-and-button">
          <Field label={t('reason')} required maxLength={200} {...field('reason')} />
          <Button type="submit" disabled={!values.newPrice} busy={busy}>
            {t('updatePrice')}
          </Button>
        </div>
        {changes.length > 0 && (
          <section>
            <h3>{t('priceHistory')}</h3>
            <ul className="order-lines">
              {changes.map(({ id, oldPrice, newPrice, reason, changedBy }) => (
                <li key={id}>
                  <b>
                    {money(oldPrice)} → {money(newPrice)}
                  </b>
                  <small>
                    {reason} · {changedBy}
                  </small>
                </li>
              ))}
            </ul>
          </section>
        )}
      </form>
    </Panel>
  )
}
