/*
 * Draws the lines of a cart with their amounts, and the controls to change them when actions are
 * given. It keeps no state of its own: each control hands its line to a callback in CartActions,
 * and the change shows once the parent passes new lines. Money format, language, user and settings
 * come from the session.
 */
import { formatQuantity } from '../../../shared/format/numbers.ts'
import { unitLabel } from '../../kit/format/units.ts'
import { Button, QuantityField, Select, type Session, useSession } from '../../kit/index.ts'
import { type CartLine, lineAmount } from './cart.ts'

/**
 * Each change gets the line it is for. typeQuantity receives the text as it was typed, so reading
 * and checking it is up to whoever supplies the actions. A unitId of null is a choice too: the
 * unit option that has no id.
 */
export interface CartActions {
  readonly less: (line: CartLine) => void
  readonly more: (line: CartLine) => void
  readonly typeQuantity: (line: CartLine, text: string) => void
  readonly setUnit: (line: CartLine, unitId: number | null) => void
  readonly changePrice: (line: CartLine) => void
  readonly focusSearch: () => void
}

interface CartLinesProps {
  readonly lines: readonly CartLine[]
  /** None while the sale is being settled or recorded, and for a service order: then the lines are only read. */
  readonly actions?: CartActions
}

/** What was scanned last must be in sight, however long the cart is. */
export const lineId = (productId: number) => `cart-line-${productId}`

export function CartLines({ lines, actions }: CartLinesProps) {
  const session = useSession()
  const { money } = session
  // Enter in any input of the list bubbles up to this one handler and sends the cursor back to the
  // search. Selects and buttons are no HTMLInputElement, so Enter keeps its own meaning there.
  return (
    <ul
      className={actions ? 'cart-lines' : 'cart-lines brief'}
      onKeyDown={({ key, target }) => key === 'Enter' && target instanceof HTMLInputElement && actions?.focusSearch()}
    >
      {lines.map((line) => (
        <li key={line.orderLineId ?? line.product.id} id={lineId(line.product.id)}>
          <div>
            <b>{line.product.name}</b>
            <b className="num">{money(lineAmount(line))}</b>
          </div>
          <div>
            <div className="terms">
              <small>{unitPriceText(line, session)}</small>
              {line.actualUnitPrice !== line.standardUnitPrice && <PriceChange line={line} />}
              {actions && <UnitAndPrice line={line} actions={actions} />}
            </div>
            {actions && <Quantity line={line} actions={actions} />}
          </div>
        </li>
      ))}
    </ul>
  )
}

/** "2,500 RWF × 2 cups" */
function unitPriceText({ actualUnitPrice, quantity, displayUnit }: CartLine, { money, lang }: Session): string {
  return `${money(actualUnitPrice)} × ${formatQuantity(quantity)} ${unitLabel(displayUnit, quantity, lang)}`
}

function PriceChange({ line }: { line: CartLine }) {
  const { t, money } = useSession()
  // Above zero when sold dearer than the standard: 2,700 against 2,500 gives 200, shown as good
  // with a plus set by hand. 2,300 gives -200, shown as danger without one. Zero doesn't get here,
  // as CartLines leaves this out for equal prices.
  const difference = line.actualUnitPrice - line.standardUnitPrice
  return (
    <small className={difference > 0 ? 'good' : 'danger'}>
      {t('standardPrice')}: {money(line.standardUnitPrice)} · {difference > 0 && '+'}
      {money(difference)}
    </small>
  )
}

interface ControlProps {
  readonly line: CartLine
  readonly actions: CartActions
}

function UnitAndPrice({ line, actions }: ControlProps) {
  const { t, user, settings } = useSession()
  const { product, unitId } = line
  // An owner may whatever the policy says; anyone else may unless it is 'none'. This decides only
  // whether the button is shown.
  const mayChangePrice = user.role === 'owner' || settings.salespersonPriceOverridePolicy !== 'none'
  // A select holds only strings, so a null unit travels as an empty one and is turned back by
  // hand: Number('') would give 0, which is another id than null. With a single unit there is
  // nothing to choose, and the select is left out.
  return (
    <>
      {product.unitOptions.length > 1 && (
        <Select
          aria-label={`${t('unit')}: ${product.name}`}
          value={String(unitId ?? '')}
          onChange={(chosen) => actions.setUnit(line, chosen === '' ? null : Number(chosen))}
          options={product.unitOptions.map((unit) => [
            String(unit.unitId ?? ''),
            `${unit.displayUnit} · 1 = ${formatQuantity(unit.factorToBase)} ${unit.baseUnit}`,
          ])}
        />
      )}
      {mayChangePrice && (
        <Button look="text" onClick={() => actions.changePrice(line)}>
          {t('changeSalePrice')}
        </Button>
      )}
    </>
  )
}

function Quantity({ line, actions }: ControlProps) {
  const { t } = useSession()
  return (
    <QuantityField
      label={`${t('quantity')}: ${line.product.name}`}
      value={line.quantity}
      onCommit={(text) => actions.typeQuantity(line, text)}
      onLess={() => actions.less(line)}
      onMore={() => actions.more(line)}
    />
  )
}
