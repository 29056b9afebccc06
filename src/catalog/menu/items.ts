/*
 * Manages the dishes on the menu and their recipes. A dish is a row among the products with the
 * item type 'menu', so reads here filter on that type, and its cost follows from the recipe. Input
 * is brought into a standard form before it is written, and each change runs in a transaction
 * together with its audit entry. A new dish starts without a recipe and with a cost of 0; setting
 * the recipe fills in the cost. Batch production and the day report look up their items here as
 * well.
 */
import { menuMode } from '../../business/settings/guards.ts'
import { hasStructuredTaxPolicy } from '../../business/tax/assignments.ts'
import { resolveProductTaxV24 } from '../../business/tax/effectiveTax.ts'
import { calculateTaxLineV24 } from '../../business/tax/taxLine.ts'
import { resolveCommercialTaxProfileV24 } from '../../business/tax/taxProfiles.ts'
import { localDateIso, now, sqlTime } from '../../db/clock.ts'
import { all, type Db, get, insert, run, tx, update } from '../../db/sql.ts'
import { audit } from '../../gateway/audit.ts'
import { asText, bookedAmount, idOf, quantityForUnit, safeText } from '../../gateway/input.ts'
import { type Access, onValue, operation, type Request, type Untrusted } from '../../gateway/operation.ts'
import { taxPartsV24 } from '../../shared/tax/flat.ts'
import { stockUnits } from '../../shared/units.ts'
import { categoryAsItIs, categoryNamed } from '../categories.ts'
import { type MenuProductionMode, type MenuSellAvailability, menuSellAvailability } from './availability.ts'
import { batchPreparedSnapshot } from './batchFigures.ts'
import { allRecipes, recipeCost, recipeOf, recipeQuantityInStockUnit, servingsInStock } from './recipes.ts'

/** A product without stock of its own: it is made of others, by its recipe. */
interface MenuItem {
  readonly id: number
  readonly name: string
  readonly itemType: 'menu'
  readonly unit: string
  readonly sellingPrice: number
  /**
   * The cost as stored on the product. listItems replaces it with a freshly computed one where
   * there is a recipe.
   */
  readonly costPrice: number
  readonly minSellPrice: number | null
  readonly maxSellPrice: number | null
  readonly preparationStation: string
  readonly productionMode: MenuProductionMode
  readonly isActive: 0 | 1
  readonly category: string | null
  /**
   * Counts the recipe's rows, those of archived ingredients included.
   */
  readonly recipeCount: number
}

/**
 * Ends in its WHERE clause, so that a caller can append a further AND or an ORDER BY. The LEFT
 * JOIN keeps dishes without a category.
 */
const menuItems = `
  SELECT p.id, p.name, p.item_type AS itemType, p.unit, p.selling_price AS sellingPrice, p.cost_price AS costPrice,
    p.min_sell_price AS minSellPrice, p.max_sell_price AS maxSellPrice, p.preparation_station AS preparationStation,
    p.menu_production_mode AS productionMode, p.is_active AS isActive, c.name AS category,
    (SELECT COUNT(*) FROM menu_recipes WHERE menu_item_id = p.id) AS recipeCount
  FROM products p LEFT JOIN categories c ON c.id = p.category_id
  WHERE p.item_type = 'menu'`

const notFound = 'Menu item not found'

/**
 * Finds archived dishes too, which editing and reactivating need. The caller may pass its own
 * message for a dish that isn't there.
 */
function menuItem(db: Db, id: unknown, missing = notFound): MenuItem {
  const item = get<MenuItem>(db, `${menuItems} AND p.id = ?`, idOf(id))
  if (!item) throw new Error(missing)
  return item
}

/**
 * An archived dish gives the same message as one that doesn't exist. For work that needs a dish in
 * use, such as preparing a batch or setting a recipe.
 */
export function activeMenuItem(db: Db, id: unknown, missing = notFound): MenuItem {
  const item = menuItem(db, id, missing)
  if (!item.isActive) throw new Error(missing)
  return item
}

/** What the business keeps of a dish's price today. One whose tax isn't settled counts without. */
function netPrices(db: Db): (item: MenuItem) => number {
  // The day and the kind of tax rules are settled once, and the function returned is then applied
  // to each dish. Under a structured policy each dish has its own tax; otherwise one profile
  // serves them all.
  const today = localDateIso()
  if (hasStructuredTaxPolicy(db))
    return ({ id, sellingPrice }) => {
      // Any status but 'assigned' leaves the selling price as it is, so the list still shows a
      // margin.
      const policy = resolveProductTaxV24(db, id, today)
      return policy.status === 'assigned' ? calculateTaxLineV24(sellingPrice, policy).net : sellingPrice
    }
  const profile = resolveCommercialTaxProfileV24(db, { atDate: today })
  // Without a profile the rate is 0.
  return ({ sellingPrice }) => taxPartsV24(sellingPrice, profile?.rateBps ?? 0, profile?.priceMode).net
}

/** Each with the cost that a sale would book now. One from another desktop has no recipe here, but came with its cost. */
function listItems({ db }: Request): (MenuItem & MenuSellAvailability & { readonly margin: number })[] {
  const items = all<MenuItem>(db, `${menuItems} ORDER BY p.is_active DESC, c.name COLLATE NOCASE, p.name`)
  // Loaded once for the whole list and shared by the availability and the cost, so both work from
  // the same recipes and no dish needs its own recipe query.
  const recipes = allRecipes(db)
  const availabilityOf = menuSellAvailability(db, recipes)
  const netPriceOf = netPrices(db)
  return items.map((item) => {
    const recipe = recipes.get(item.id)
    const costPrice = recipe ? recipeCost(recipe) : item.costPrice
    // The fresh cost has to come after the spread of `item`, or the stored one would win. A net
    // price of 100 and a cost of 60 give a margin of 40; a cost above the price gives a negative
    // one.
    return { ...item, ...availabilityOf(item), costPrice, margin: netPriceOf(item) - costPrice }
  })
}

interface ItemInput {
  readonly name: string
  readonly category?: string
  readonly servingUnit?: string
  readonly preparationStation?: string
  readonly productionMode?: MenuProductionMode
}

/**
 * Allows 1 to 30 characters: a letter first, then letters, spaces or hyphens. "Half Plate" becomes
 * "half plate", while "2 pieces" is refused for its digit.
 */
function normalizeServingUnit(value: unknown): string {
  const unit = asText(value ?? 'serving')
    .trim()
    .toLowerCase()
  if (!/^[a-z][a-z -]{0,29}$/.test(unit)) throw new Error('Invalid serving unit')
  return unit
}

/**
 * Runs of white space become one space, so "Hot   Kitchen" and "Hot Kitchen" are the same station.
 * A text of spaces alone is refused, not replaced by the default.
 */
export function normalizePreparationStation(value: unknown): string {
  const station = asText(value ?? 'Kitchen / Chef')
    .trim()
    .replace(/\s+/g, ' ')
  if (!station || station.length > 80)
    throw new Error('Preparation station is required and must be 80 characters or fewer')
  return station
}

/** What is missing or left empty takes its default, in an edit too. */
function readItem(input: Untrusted<ItemInput>) {
  // The normalizers apply their default to undefined or null, not to an empty text, hence `||
  // undefined`. A category is cut to 100 characters, and an empty one becomes null. A production
  // mode other than 'batch_prepared' is read as made to order.
  return {
    name: safeText(input.name, 'Menu item name'),
    category: asText(input.category).trim().slice(0, 100) || null,
    servingUnit: normalizeServingUnit(input.servingUnit || undefined),
    preparationStation: normalizePreparationStation(input.preparationStation || undefined),
    productionMode: input.productionMode === 'batch_prepared' ? 'batch_prepared' : 'made_to_order',
  }
}

function createItem(
  { db, session }: Request,
  input: Untrusted<ItemInput & { sellingPrice: number | string }>,
): { id: number } {
  const { name, category, servingUnit, preparationStation, productionMode } = readItem(input)
  const sellingPrice = bookedAmount(input.sellingPrice)
  if (sellingPrice === 0) throw new Error('Selling price must be greater than zero')
  return tx(db, () => {
    const time = sqlTime()
    // Cost and stock start at 0: the cost comes with the recipe, and what can be sold depends on
    // ingredients or prepared batches, not on a stock of the dish.
    const id = insert(db, 'products', {
      name,
      category_id: category && categoryAsItIs(db, category),
      item_type: 'menu',
      unit: servingUnit,
      cost_price: 0,
      selling_price: sellingPrice,
      stock_quantity: 0,
      low_stock_threshold: 0,
      preparation_station: preparationStation,
      menu_production_mode: productionMode,
      created_by: session.userId,
      created_at: time,
      updated_at: time,
    })
    const details = { name, categoryName: category, sellingPrice, servingUnit, preparationStation, productionMode }
    audit(db, { user: session.userId, action: 'MENU_ITEM_CREATED', type: 'product', id, details })
    return { id }
  })
}

function updateItem({ db, session }: Request, input: Untrusted<ItemInput & { menuItemId: number }>): { ok: true } {
  // A complete new set of values, not a patch: an edit that leaves out the category removes it.
  // The selling price isn't part of it and stays unchanged.
  const after = readItem(input)
  return tx(db, () => {
    const { id, name, unit, preparationStation, productionMode, category } = menuItem(db, input.menuItemId)
    // Leaving batch preparation is the one change of mode that is checked. Going from made to
    // order to batches needs no check, nor does an edit that keeps the mode.
    if (productionMode === 'batch_prepared' && after.productionMode !== productionMode) requireSoldOut(db, id)
    update(db, 'products', id, {
      name: after.name,
      category_id: after.category && categoryNamed(db, after.category),
      unit: after.servingUnit,
      preparation_station: after.preparationStation,
      menu_production_mode: after.productionMode,
      updated_at: sqlTime(),
    })
    const details = { before: { name, unit, preparationStation, productionMode, category }, after }
    audit(db, { user: session.userId, action: 'MENU_ITEM_UPDATED', type: 'product', id, details })
    return { ok: true }
  })
}

/** Sold as made to order, the servings that are left would take their ingredients a second time. */
function requireSoldOut(db: Db, id: number): void {
  // With 12 servings available the change is refused; with 0 it goes through.
  const { available } = batchPreparedSnapshot(db, id)
  if (available > 0)
    throw new Error(
      `This item still has ${available} prepared unit(s) available today. Complete the closing count before changing it to made-to-order.`,
    )
}

function setItemActive(
  { db, session }: Request,
  input: Untrusted<{ menuItemId: number; isActive: boolean }>,
): { ok: true } {
  const isActive = Boolean(input.isActive)
  return tx(db, () => {
    // Uses menuItem, not activeMenuItem, because a dish to be reactivated is an archived one.
    const { id, name } = menuItem(db, input.menuItemId)
    // Archiving keeps the row and its recipe, so past batches and reports still find the dish.
    // Reactivating clears the archive time.
    update(db, 'products', id, {
      is_active: isActive,
      archived_at: isActive ? null : now().toISOString(),
      updated_at: sqlTime(),
    })
    const action = isActive ? 'MENU_ITEM_REACTIVATED' : 'MENU_ITEM_ARCHIVED'
    audit(db, { user: session.userId, action, type: 'product', id, details: { name } })
    return { ok: true }
  })
}

interface ComponentInput {
  readonly ingredientProductId: number
  /** For one serving, in `unit`. */
  readonly quantity: number
  readonly unit: string
}

/**
 * `quantity` and `unit` keep the recipe as it was written; `stockQuantityPerServing` is the same
 * amount in the unit the ingredient is stocked in.
 */
interface Component extends ComponentInput {
  readonly ingredientName: string
  readonly stockQuantityPerServing: number
}

/**
 * Adds the ingredient's present stock, cost and state, read from its product at the time of the
 * query and not kept with the recipe.
 */
interface StoredComponent extends Component {
  readonly id: number
  readonly stockUnit: string
  readonly stockQuantity: number
  readonly costPrice: number
  /** An archived ingredient counts for nothing. */
  readonly isActive: 0 | 1
}

/** The recipe as it was written, archived ingredients included. */
function getRecipe({ db }: Request, menuItemId: unknown) {
  const { id, name, sellingPrice, costPrice } = menuItem(db, menuItemId)
  const components = all<StoredComponent>(
    db,
    `SELECT r.id, p.id AS ingredientProductId, p.name AS ingredientName, p.unit AS stockUnit,
       p.stock_quantity AS stockQuantity, p.cost_price AS costPrice, p.is_active AS isActive, r.quantity, r.unit,
       r.stock_quantity_per_serving AS stockQuantityPerServing
     FROM menu_recipes r JOIN products p ON p.id = r.ingredient_product_id
     WHERE r.menu_item_id = ? ORDER BY p.name`,
    id,
  )
  return { menu: { id, name, sellingPrice, costPrice }, components }
}

/**
 * Accepts the units that stock can be kept in, whatever their case, so that the amount can be
 * related to the ingredient's own unit.
 */
function normalizeRecipeUnit(value: unknown): string {
  const unit = asText(value).trim().toLowerCase()
  if (!stockUnits.includes(unit)) throw new Error('Invalid recipe unit')
  return unit
}

/**
 * Checks the recipe as a whole, from 1 to 50 ingredients, and looks each one up. It writes
 * nothing, so the old recipe is still there when a component is refused.
 */
function readComponents(db: Db, value: unknown): Component[] {
  if (!Array.isArray(value) || value.length === 0)
    throw new Error('A menu item must have at least one recipe ingredient')
  if (value.length > 50) throw new Error('A recipe cannot contain more than 50 ingredients')
  const seen = new Set<number>()
  return value.map((component: Untrusted<ComponentInput> | null) => {
    const id = idOf(component?.ingredientProductId)
    // A null entry, a missing id and a repeated id all end in this one message. An ingredient
    // needed twice has to be written as one component with the sum.
    if (!component || !id || seen.has(id)) throw new Error('Recipe ingredients must be unique')
    seen.add(id)
    // Dishes are excluded, so a recipe can't contain another dish or itself. Archived products are
    // too: a recipe that getRecipe shows with an archived ingredient can't be saved again until
    // that is taken out.
    const ingredient = get<{ name: string; unit: string }>(
      db,
      "SELECT name, unit FROM products WHERE id = ? AND is_active = 1 AND item_type <> 'menu'",
      id,
    )
    if (!ingredient) throw new Error('Recipe ingredients must be inventory items')
    // The unit is settled first, because the check of the quantity depends on it.
    const unit = normalizeRecipeUnit(component.unit)
    const quantity = quantityForUnit(component.quantity, unit, `${ingredient.name} recipe quantity`)
    const stockQuantityPerServing = recipeQuantityInStockUnit(ingredient.unit, unit, quantity)
    return { ingredientProductId: id, ingredientName: ingredient.name, quantity, unit, stockQuantityPerServing }
  })
}

/** Replaces the whole recipe. The servings in the answer are those that the stock allows, also for a batch item. */
function setRecipe(
  { db, session }: Request,
  input: Untrusted<{ menuItemId: number; components: readonly ComponentInput[] }>,
) {
  return tx(db, () => {
    const { id, name } = activeMenuItem(db, input.menuItemId)
    // Must come before the DELETE, so that a recipe which fails its checks doesn't replace the old
    // one.
    const components = readComponents(db, input.components)
    const time = sqlTime()
    run(db, 'DELETE FROM menu_recipes WHERE menu_item_id = ?', id)
    for (const component of components)
      insert(db, 'menu_recipes', {
        menu_item_id: id,
        ingredient_product_id: component.ingredientProductId,
        quantity: component.quantity,
        unit: component.unit,
        stock_quantity_per_serving: component.stockQuantityPerServing,
        created_at: time,
      })
    // Read back from the database, because the cost and the possible servings need the
    // ingredients' prices and stock, which the components don't carry.
    const recipe = recipeOf(db, id)
    const unitCost = recipeCost(recipe)
    // Keeps the stored cost in step with the new recipe, for readers that take it from the
    // product, such as getRecipe.
    update(db, 'products', id, { cost_price: unitCost, updated_at: time })
    const details = { name, unitCost, components }
    audit(db, { user: session.userId, action: 'MENU_RECIPE_UPDATED', type: 'product', id, details })
    const maxServings = servingsInStock(recipe)
    return { menuItemId: id, unitCost, available: maxServings > 0, maxServings }
  })
}

const owner: Access = { roles: ['owner'], checks: [menuMode] }

/**
 * The whole menu administration is for the owner. getRecipe is wrapped by onValue because it takes
 * a bare id, where the others take an object or nothing.
 */
export const menu = {
  list: operation(owner, listItems),
  create: operation(owner, createItem),
  update: operation(owner, updateItem),
  setActive: operation(owner, setItemActive),
  getRecipe: onValue<number>()(owner, getRecipe),
  setRecipe: operation(owner, setRecipe),
}
