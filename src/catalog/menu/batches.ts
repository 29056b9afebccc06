/*
 * Records servings that the kitchen makes in advance, draws their ingredients from the stock, and
 * reads a day's batches back. The day, quantity and note are checked first; the rest runs in one
 * transaction, from looking up the item to the audit entry. Within it the whole recipe is checked
 * against the stock before the first write, and the batch gets its number before the stock ledger
 * refers to it. The day report reuses the date reading and the list of batches.
 */
import { roundBaseQuantityV3 } from '../../business/units/quantities.ts'
import { localDateIso, sqlTime } from '../../db/clock.ts'
import { isDateText } from '../../db/localDay.ts'
import { all, type Db, insert, tx, update } from '../../db/sql.ts'
import { audit } from '../../gateway/audit.ts'
import { optionalText, quantityForUnit } from '../../gateway/input.ts'
import type { Request, Untrusted } from '../../gateway/operation.ts'
import { QUANTITY_TOLERANCE } from '../../shared/quantities.ts'
import { moveStock } from '../../stock/ledger.ts'
import { batchPreparedSnapshot } from './batchFigures.ts'
import { activeMenuItem } from './items.ts'
import { type Ingredient, recipeCost, recipeOf } from './recipes.ts'

/** Servings that the kitchen made ahead of their sale. A batch is never changed. */
interface Batch {
  readonly id: number
  readonly productionNumber: string
  readonly businessDate: string
  readonly menuItemId: number
  readonly menuItemName: string
  readonly quantity: number
  readonly unit: string
}

interface BatchInput {
  readonly businessDate?: string
  readonly menuItemId: number
  readonly quantity: number
  readonly note?: string
}

/**
 * `consumed` is what the whole batch takes, in the unit the ingredient is stocked in; `perServing`
 * beside it is for one serving.
 */
type Consumed = Ingredient & { readonly consumed: number }

/** Today, unless a day is named. */
export function readBusinessDate(value: unknown): string {
  // An empty text or null counts as no day and becomes today. Other values have to pass the date
  // check, which also narrows the type from unknown to string.
  const date = value || localDateIso()
  if (!isDateText(date)) throw new Error('Invalid business date')
  return date
}

/** Takes the ingredients out of the stock now; the sales of the day then draw on the servings. */
export function produceBatch({ db, session }: Request, input: Untrusted<BatchInput>) {
  const businessDate = readBusinessDate(input.businessDate)
  if (businessDate !== localDateIso())
    throw new Error('Prepared-menu production can only be recorded for the current business day')
  const quantity = quantityForUnit(input.quantity, 'pcs', 'Prepared quantity')
  const note = optionalText(input.note, 300)
  const { userId } = session
  return tx(db, () => {
    const item = activeMenuItem(db, input.menuItemId)
    if (item.productionMode !== 'batch_prepared')
      throw new Error(
        `${item.name} is configured as made-to-order. Change its preparation method in Menu settings before recording a batch.`,
      )
    // Name and unit are copied into the batch, so that renaming the item later leaves its old
    // batches as they were recorded.
    const made = { businessDate, menuItemId: item.id, menuItemName: item.name, quantity, unit: item.unit || 'serving' }
    const ingredients = ingredientsFor(db, made)
    // The cost of one serving, not of the batch: it goes on the batch row and, further down, on
    // the product.
    const unitCost = recipeCost(ingredients)
    const time = sqlTime()
    const id = insert(db, 'prepared_menu_productions', {
      business_date: businessDate,
      menu_item_id: item.id,
      menu_item_name: item.name,
      unit_snapshot: made.unit,
      quantity_prepared: quantity,
      unit_cost_snapshot: unitCost,
      prepared_by: userId,
      note,
      created_at: time,
    })
    // The number contains the row's own id, so the row has to be inserted first and updated after.
    // Id 42 gives the ending 000042; an id of more than six digits is kept whole.
    const productionNumber = `PREP-${businessDate.replaceAll('-', '')}-${String(id).padStart(6, '0')}`
    update(db, 'prepared_menu_productions', id, { production_number: productionNumber })
    const batch: Batch = { id, productionNumber, ...made }
    for (const ingredient of ingredients) consume(db, batch, ingredient, { userId, note })
    update(db, 'products', item.id, { cost_price: unitCost, updated_at: time })
    const taken = ingredients.map(({ name, consumed, unit }) => ({ name, quantity: consumed, unit }))
    const details = { productionNumber, ...made, unitCost, ingredients: taken }
    audit(db, { user: userId, action: 'MENU_BATCH_PREPARED', type: 'prepared_menu_production', id, details })
    // Read after the writes, so that the figures in the answer come from tables that already hold
    // this batch.
    return { ...batch, ...batchPreparedSnapshot(db, item.id) }
  })
}

/** Refuses at the first ingredient of which there is too little. */
function ingredientsFor(db: Db, batch: Omit<Batch, 'id' | 'productionNumber'>): Consumed[] {
  const recipe = recipeOf(db, batch.menuItemId)
  if (recipe.length === 0)
    throw new Error(`${batch.menuItemName}: record the recipe ingredients before preparing a batch`)
  return recipe.map((ingredient) => {
    const { name, stockQuantity, unit, perServing } = ingredient
    // At 0.05 per serving, 40 servings need 2; a stock of 1.5 refuses the batch. A shortfall no
    // larger than QUANTITY_TOLERANCE still passes.
    const consumed = roundBaseQuantityV3(perServing * batch.quantity)
    if (stockQuantity + QUANTITY_TOLERANCE < consumed)
      throw new Error(
        `${name}: only ${stockQuantity} ${unit} available; ${consumed} ${unit} required to prepare ${batch.quantity} ${batch.unit} of ${batch.menuItemName}`,
      )
    return { ...ingredient, consumed }
  })
}

/**
 * Leaves two traces of one ingredient: the batch's own record, with name, unit and cost as they
 * are now, and the movement in the ledger. Both use the same rounded quantity, so they agree; in
 * the ledger it is negative because stock goes out.
 */
function consume(db: Db, batch: Batch, ingredient: Consumed, by: { userId: number; note: string | null }): void {
  insert(db, 'prepared_menu_production_ingredients', {
    production_id: batch.id,
    ingredient_product_id: ingredient.id,
    ingredient_name: ingredient.name,
    unit_snapshot: ingredient.unit,
    quantity_consumed: ingredient.consumed,
    unit_cost_snapshot: ingredient.costPrice,
  })
  // The ledger has no type of its own for this: the batch's number tells it from a sale.
  moveStock(db, {
    productId: ingredient.id,
    type: 'SALE',
    delta: -ingredient.consumed,
    unitCost: ingredient.costPrice,
    reason: `Prepared menu batch ${batch.menuItemName} × ${batch.quantity}`,
    reference: batch.productionNumber,
    ...by,
  })
}

/** The newest first. */
export function batchesOf(db: Db, businessDate: string) {
  // Sorted by id, not by `created_at`, so that batches recorded at the same time still have a
  // fixed order.
  return all<Batch & { readonly note: string | null; readonly createdAt: string; readonly preparedBy: string }>(
    db,
    `SELECT b.id, b.production_number AS productionNumber, b.business_date AS businessDate,
       b.menu_item_id AS menuItemId, b.menu_item_name AS menuItemName, b.unit_snapshot AS unit,
       b.quantity_prepared AS quantity, b.note, b.created_at AS createdAt, u.full_name AS preparedBy
     FROM prepared_menu_productions b JOIN users u ON u.id = b.prepared_by
     WHERE b.business_date = ? ORDER BY b.id DESC`,
    businessDate,
  )
}
