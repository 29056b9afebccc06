/*
 * Loads the receipts of one product and lists up to eight of them with supplier, reference, note,
 * quantity, unit cost and receiver. An empty list is replaced by a sentence that says so.
 */
import { formatQuantity } from '../../../shared/format/numbers.ts'
import { TwoLines, useApi, useLoad, useSession } from '../../kit/index.ts'

/** Who brought the product last, and at what cost. */
export function PurchaseHistory({ productId }: { productId: number }) {
  const api = useApi()
  const { t, money } = useSession()
  // Keyed on the product id, so another product loads its own receipts. They aren't sorted here:
  // the eight that are shown are the first in the order of the answer.
  const { data: receipts } = useLoad(() => api.products.receipts(productId), [productId], { silent: true })
  return (
    <section>
      <h3>{t('purchaseHistory')}</h3>
      {receipts?.length ? (
        <ul>
          {receipts.slice(0, 8).map((receipt) => (
            <li key={receipt.id}>
              <div>
                <TwoLines title={receipt.supplierName ?? t('noSupplier')} detail={receipt.supplierReference} />
                <div className="note">{receipt.note}</div>
              </div>
              <span className="num">
                <TwoLines
                  title={`${formatQuantity(receipt.quantity)} ${receipt.unit}`}
                  detail={`${money(receipt.purchaseUnitCost)} / ${receipt.unit} · ${receipt.receivedBy}`}
                />
              </span>
            </li>
          ))}
        </ul>
      ) : (
        <p>{t('noPurchaseHistory')}</p>
      )}
    </section>
  )
}
