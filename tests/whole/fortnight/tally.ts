/**
 * What a careful bookkeeper would write down of all that the system accepted. It takes nothing from `src/` and only ids
 * and numbers of papers from the system's answers, or it would repeat the mistakes that it is there to find.
 */

export type Person = 'owner' | 'grace' | 'jean' | 'eric'
export type Method = 'cash' | 'momo' | 'card'

export interface TaxRule {
  readonly percent: number
  readonly onTop: boolean
  /** A tax group's tax is refunded in shares; the flat one is worked out anew. */
  readonly byGroup: boolean
}

interface Offered {
  readonly id: number
  readonly name: string
  price: number
  tax: TaxRule
}

export interface Goods extends Offered {
  readonly isWeighed: boolean
  readonly isIngredient: boolean
  stock: number
  cost: number
  /** Promised to a tender. */
  held: number
  pack?: { readonly unitId: number; readonly pieces: number; readonly price: number }
}

interface Dish extends Offered {
  readonly recipe: readonly (readonly [Goods, perServing: number])[]
  readonly inBatches: boolean
}

export type Item = Goods | Dish

export interface Taxed {
  net: number
  tax: number
}

export interface SoldLine extends Taxed {
  readonly item: Item
  readonly quantity: number
  /** Base units in the unit sold. */
  readonly pieces: number
  readonly price: number
  readonly standardGross: number
  readonly unitCost: number
  readonly rule: TaxRule
  readonly returned: Taxed & { quantity: number }
}

export interface Till {
  readonly id: number
  readonly person: Person
  readonly day: string
  cash: number
  closed?: { readonly day: string; readonly expected: number; readonly counted: number }
}

interface Dated {
  readonly day: string
}

export interface Payment extends Dated {
  readonly method: Method
  readonly amount: number
}

export interface Sale extends Dated {
  readonly id: number
  readonly number: string
  readonly seller: Person
  readonly lines: readonly SoldLine[]
  readonly total: number
  readonly taken: ReadonlyMap<Goods, number>
  readonly till: Till | undefined
  /** Its prepared food left the kitchen on that day: before a table pays. */
  readonly servedOn: string
  readonly payments: Payment[]
  readonly debt: { readonly customer: string; readonly due: string } | undefined
  owed: number
  voidedOn?: string
}

/** `amount` is what was paid out; the rest lowered a debt. */
interface Return extends Payment, Taxed {
  readonly sale: Sale
  readonly recorder: Person
  readonly restockedCost: number
}

export interface Delivery extends Dated {
  readonly id: number
  readonly total: number
  readonly due: string | undefined
  /** 0 unless the invoice is in dollars. */
  readonly invoicedCents: number
  /** Each with what the debt fell by; `spent` is what it cost at the day's rate. */
  readonly payments: (Payment & { readonly cents: number; readonly spent: number })[]
  owed: number
}

export interface Expense extends Payment {
  readonly id: number
  readonly till: Till | undefined
  isVoided?: true
}

interface Servings extends Dated {
  readonly dish: Dish
  readonly quantity: number
}

/** A tender's or an order's. */
export interface Invoice {
  billed: number
  readonly payments: (Dated & { readonly amount: number })[]
  readonly refunds: (Dated & { readonly amount: number })[]
}

export class Tally {
  readonly goods: Goods[] = []
  readonly dishes: Dish[] = []
  readonly tills: Till[] = []
  readonly sales: Sale[] = []
  readonly returns: Return[] = []
  readonly deliveries: Delivery[] = []
  readonly expenses: Expense[] = []
  readonly losses: (Dated & { readonly type: string; readonly value: number })[] = []
  readonly countVariances: (Dated & { readonly value: number })[] = []
  readonly batches: Servings[] = []
  /** Served, and not paid yet. */
  readonly atTables = new Set<readonly Servings[]>()
  /** Counted on that day, to be sold on the next. `unserved` is what the day had made and not served by then. */
  readonly leftovers: (Servings & { readonly nextDay: string; readonly unserved: number })[] = []
  readonly tenderInvoices: Invoice[] = []
  readonly orderInvoices: Invoice[] = []

  get standingSales(): Sale[] {
    return this.sales.filter(({ voidedOn }) => !voidedOn)
  }

  get openTills(): Till[] {
    return this.tills.filter(({ closed }) => !closed)
  }

  tillOf(person: Person): Till | undefined {
    return this.openTills.find((till) => till.person === person)
  }

  /** What lies in the kitchen for the evening's count. The till may still sell what has gone to a table. */
  servingsToCount(dish: Dish, day: string): number {
    return Math.max(0, this.#carriedInto(dish, day) + this.madeAndNotServed(dish, day))
  }

  servingsLeft(dish: Dish, day: string): number {
    return Math.max(0, this.#carriedInto(dish, day) + this.#madeAndNotSold(dish, day))
  }

  /** What was counted the evening before, and whatever that day has made, served or taken back since. */
  #carriedInto(dish: Dish, day: string): number {
    const counted = this.leftovers.find((left) => left.dish === dish && left.nextDay === day)
    return counted ? Math.max(0, counted.quantity + this.madeAndNotServed(dish, counted.day) - counted.unserved) : 0
  }

  madeAndNotServed(dish: Dish, on: string): number {
    const served = [...this.atTables].flat().filter(({ dish: one, day }) => one === dish && day === on)
    return this.#madeAndNotSold(dish, on) - sum(served, 'quantity')
  }

  #madeAndNotSold(dish: Dish, on: string): number {
    const made = this.batches.filter((batch) => batch.dish === dish && batch.day === on)
    const lines = this.standingSales.flatMap(({ servedOn, lines }) => (servedOn === on ? lines : []))
    const sold = lines.filter(({ item }) => item === dish)
    return sum(made, 'quantity') - sum(sold, 'quantity')
  }
}

export const isDish = (item: Item): item is Dish => 'recipe' in item

/** Without the dust that doubles leave. */
export const clean = (quantity: number) => Math.round(quantity * 1e6) / 1e6

export function sum<Row>(rows: readonly Row[], of: keyof Row | ((row: Row) => number)): number {
  return clean(rows.reduce((total, row) => total + (typeof of === 'function' ? of(row) : Number(row[of])), 0))
}

export function move(goods: Goods, by: number): void {
  goods.stock = clean(goods.stock + by)
}

export const free = ({ stock, held }: Goods) => Math.max(0, clean(stock - held))

export const gross = ({ net, tax }: Taxed) => net + tax

export function taxed(amount: number, { percent, onTop }: TaxRule): Taxed {
  if (onTop) return { net: amount, tax: Math.round((amount * percent) / 100) }
  const net = Math.round((amount * 100) / (100 + percent))
  return { net, tax: amount - net }
}
