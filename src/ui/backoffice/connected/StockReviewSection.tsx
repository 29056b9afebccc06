/*
 * Lists the products whose recorded stock on this computer is below zero and leads the owner to
 * the stock count. It only reads the shared status and changes no stock itself: the button hands
 * over to the parent.
 */
import { Button, useText } from '../../kit/index.ts'
import type { SectionProps } from './connection.ts'
import { Part } from './parts.tsx'

/** Two devices that were apart may each have sold the last piece. */
export function StockReviewSection({
  connection,
  onReviewStock,
}: SectionProps & { readonly onReviewStock: () => void }) {
  const { l } = useText()
  // `count` is the full number, while `products` may hold only some of them. With a count of 12
  // and 10 products listed, a last line says that more need review.
  const { count, products } = connection.status.negativeStock
  // With nothing negative the whole section is absent, and so is the `negative-stock` id that a
  // task's link would look for.
  if (count === 0) return null
  // The shortage is the stock with its sign turned, so -2.5 reads as short by 2.5. Rounding to six
  // decimals removes floating-point residue, and `Number` then drops the trailing zeros:
  // -0.30000000000000004 becomes "0.300000" and shows as 0.3.
  return (
    <Part
      id="negative-stock"
      label={l('Stock balance review', 'Isuzuma rya stock')}
      title={l('Stock balance review needed', 'Stock ikeneye gusuzumwa')}
      description={
        <>
          {l(
            'This PC currently shows negative recorded stock for ',
            'Kuri iyi mudasobwa stock yanditse iri munsi ya zero ku bicuruzwa ',
          )}
          <b>{count}</b>
          {l(
            ' product(s). Disconnected sales may exceed available stock after devices reconnect. All sales and stock movements remain recorded.',
            '. Kugurisha kuri mudasobwa zitari kuri internet bishobora kurenga stock ihari igihe zihujwe. Ibyagurishijwe n’impinduka za stock byose byabitswe.',
          )}
        </>
      }
    >
      <ul className="connected-list">
        {products.map(({ id, name, sku, stock, unit }) => (
          <li key={id}>
            <b>{name}</b>
            {sku && ` · ${sku}`} — {l('short by', 'habura')} {Number((-stock).toFixed(6))} {unit}
          </li>
        ))}
        {count > products.length && (
          <li>{l('More products need review in Inventory.', 'Hari ibindi bicuruzwa bigomba gusuzumwa mu Bubiko.')}</li>
        )}
      </ul>
      <p className="muted small">
        {l(
          'Check the physical count and the original stock movements before recording an authorized adjustment. Never delete, repeat or silently correct sales. This is the balance recorded on this PC, not proof that every device is up to date.',
          'Banza ubare ibicuruzwa bihari kandi usuzume impinduka za stock z’umwimerere mbere yo kwandika ihinduka ryemewe. Ntusibe, ntusubiremo kandi ntukosore ibyagurishijwe bucece. Iyi ni stock yanditse kuri iyi mudasobwa; ntihamya ko ibikoresho byose bifite amakuru agezweho.',
        )}
      </p>
      <div className="row">
        <Button look="primary" onClick={onReviewStock}>
          {l('Review stock count', 'Suzuma ibarura rya stock')}
        </Button>
      </div>
    </Part>
  )
}
