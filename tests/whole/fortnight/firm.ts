/** A minimarket with a café corner that also supplies schools: its people, its shelves and its clock. */
import assert from 'node:assert/strict'
import type { startApp } from '../../support/app.ts'
import { openShop, password, refuses } from '../../support/business.ts'
import { dice } from '../../support/dice.ts'
import { allowStaffExpenses } from '../../support/finance.ts'
import { type Goods, type Method, type Person, Tally, type TaxRule } from './tally.ts'

/**
 * Derived from what openFirm returns, so anything added there is known wherever a Firm is passed.
 */
export type Firm = Awaited<ReturnType<typeof openFirm>>

/**
 * The options of startApp without its clock, which openFirm sets itself from lastDay.
 */
export type FirmOptions = Omit<NonNullable<Parameters<typeof startApp>[0]>, 'now'> & {
  seed?: number
  /** The day after the fortnight. A window asks for the computer's own today: give that. */
  lastDay?: Date
}

/**
 * Day 0 of the clock is the first day and day 13 the last. Day 14 is lastDay itself.
 */
export const DAYS = 14
export const CASH_TOLERANCE = 500
/**
 * Used both for the shop's settings and when a return decides whether to send the owner's
 * approval, so the two change together.
 */
export const REFUND_THRESHOLD = 8000

/**
 * The keys serve as user names at sign-in, the values are full name and role. The full names also
 * key the expected rows by employee.
 */
export const people = {
  owner: ['Aline Uwase', 'owner'],
  grace: ['Grace Mukamana', 'salesperson'],
  jean: ['Jean Habimana', 'salesperson'],
  eric: ['Eric Niyonzima', 'housekeeper'],
} as const

/**
 * The last three numbers are stock, cost and selling price for one unit. A price of 0 marks goods
 * that are not sold themselves but go into dishes.
 */
const shelves: readonly (readonly [string, category: string, unit: string, stock: number, cost: number, number])[] = [
  ['Cooking oil 1 L', 'Groceries', 'pcs', 70, 2150, 2975],
  ['Sugar', 'Groceries', 'kg', 60.5, 1235, 1649],
  ['Rice', 'Groceries', 'kg', 80, 1090, 1475],
  ['Fresh milk', 'Drinks', 'litre', 30, 615, 875],
  ['Soda 30 cl', 'Drinks', 'bottle', 120, 370, 525],
  ['Laundry soap', 'Household', 'pcs', 9, 790, 1125],
  ['Copy paper A4', 'Office', 'pcs', 50, 4130, 5925],
  ['Wheat flour', 'Kitchen', 'kg', 12, 1110, 0],
  ['Tea leaves', 'Kitchen', 'kg', 1.5, 6150, 0],
]

/**
 * Takes the local parts of the date, as toISOString would give the day in UTC. getMonth counts
 * from 0, hence the 1 added. The padding lets the texts be compared as dates.
 */
const dayText = (time: Date) =>
  [time.getFullYear(), time.getMonth() + 1, time.getDate()].map((part) => String(part).padStart(2, '0')).join('-')

export async function openFirm({ seed = 1, lastDay = new Date(2026, 5, 7), ...options }: FirmOptions = {}) {
  const chance = dice(seed)
  // The Date constructor carries overflow over: 420 minutes are 7:00, and a day before the first
  // of the month falls into the month before. With the default lastDay, day 0 is 24 May 2026.
  const timeOf = (day: number, minutes: number) =>
    new Date(lastDay.getFullYear(), lastDay.getMonth(), lastDay.getDate() - DAYS + day, 0, minutes)
  let time = timeOf(0, 7 * 60)
  const profile = { businessCategory: 'Trading & Distribution', businessSubcategory: 'Supplies and tenders' }
  const setup = { shopName: 'Kivu Market & Supplies', businessType: 'hybrid', ...profile }
  const shop = await openShop({ ...options, now: time, setup })
  // Only the owner has a token at first. The others are signed in by their first call.
  const tokens: Partial<Record<Person, string>> = { owner: shop.owner }
  let papers = 0

  async function signIn(username: Person): Promise<string> {
    const { token } = await shop.call('auth', 'login', { username, password })
    tokens[username] = token
    return token
  }

  /** Calls an operation, written "group.method". Whose session has ended signs in again. */
  async function ask(person: Person, operation: string, ...input: unknown[]): ReturnType<typeof shop.call> {
    const [group = '', method = ''] = operation.split('.')
    const send = (token: string) => shop.call(group, method, token, ...input)
    // Only an ended session is tried again, once and with the same input. Other errors, and a
    // failure of the second try, reach the caller.
    return send(tokens[person] ?? (await signIn(person))).catch(async (error) => {
      if (!error.message.startsWith('Session expired')) throw error
      return send(await signIn(person))
    })
  }

  // The draws come from one seeded source, so adding, removing or reordering a draw changes what a
  // given seed leads to afterwards.
  const needsTill = chance.oneIn(2)
  // Goods and dishes share this one object as their tax rule. To change the tax of a single item,
  // give it a new object.
  const vat: TaxRule = { percent: 18, onTop: chance.oneIn(2), byGroup: false }
  const firm = {
    ...chance,
    app: shop,
    tally: new Tally(),
    needsTill,
    /** What was done, for the reader of a failure. */
    log: [] as string[],
    ask,
    signIn,
    /** As `ask`, but where the tally knows a reason it must be refused for that, and nothing is answered. */
    async attempt(refusal: RegExp | false, ...request: Parameters<typeof ask>) {
      // A call that succeeds without an answer fails here. Callers can therefore take an empty
      // result to mean the expected refusal, and leave the tally alone.
      if (!refusal) return (await ask(...request)) ?? assert.fail(`${request[1]} gave no answer`)
      await refuses(ask(...request), refusal, `${request[1]} should be refused: ${refusal}`)
    },
    /** Today, or so many days from it. */
    day: (offset = 0) => dayText(new Date(time.getFullYear(), time.getMonth(), time.getDate() + offset)),
    firstDay: dayText(time),
    // A function rather than a value, because setClock replaces the time. By contrast, firstDay is
    // worked out once and stays.
    now: () => time,
    /** Minutes count from the midnight with which that day of the fortnight begins. */
    setClock(day: number, minutes: number) {
      // The firm's own time and the clock of the app have to move together, or the tally would
      // book on other days than the system.
      time = timeOf(day, minutes)
      shop.at(time)
    },
    // Cash is listed twice to make it more likely than the other two.
    method: () => chance.pick<Method>(['cash', 'cash', 'momo', 'card']),
    /** A reference that no paper has yet. */
    fresh: (prefix: string) => `${prefix}-${1000 + ++papers}`,
    ...(await register(ask, vat, needsTill)),
  }
  await allowStaffExpenses(shop, {
    housekeeperEnabled: true,
    mode: 'approval',
    allowedPaymentMethods: ['cash', 'momo'],
  })
  // Adds the goods and the dish used by name to the same firm object, whose tally is filled along
  // the way.
  return Object.assign(firm, await fillShelves(ask, firm.tally, vat))
}

type Ask = (person: Person, operation: string, ...input: unknown[]) => Promise<{ id: number }>

/** The rules of the house, and those with whom it deals. */
async function register(ask: Ask, vat: TaxRule, needsTill: boolean) {
  const create = async (group: string, record: object) => (await ask('owner', `${group}.create`, record)).id
  // The current settings are read and sent back with the changes. Those come after the spread and
  // so win over the old values.
  await ask('owner', 'settings.update', {
    ...(await ask('owner', 'settings.get')),
    debtsEnabled: true,
    requireShiftBeforeSale: needsTill,
    salespersonPriceOverridePolicy: 'owner_approval',
    cashVarianceTolerance: CASH_TOLERANCE,
    refundApprovalThreshold: REFUND_THRESHOLD,
    address: 'KN 4 Avenue, Kigali',
    contactPhone: '0788 300 200',
    tin: '104 552 871',
  })
  await ask('owner', 'trading.configureCurrencies', { baseCurrency: 'RWF', enabledCurrencies: [{ code: 'USD' }] })
  // Exclusive means that tax is added to the price, inclusive that the price contains it. It must
  // say the same as the rule kept in the tally.
  const priceMode = vat.onTop ? 'exclusive' : 'inclusive'
  const profile = { name: 'VAT', ratePercent: vat.percent, priceMode, effectiveFrom: '2020-01-01', isDefault: true }
  const { id: vatId } = await ask('owner', 'tenders.saveTaxProfile', profile)
  // The owner is not created here but comes with the shop, and is taken to have id 1. The loop
  // below fills in the others, which is why the cast is needed.
  const userIds = { owner: 1 } as Record<Person, number>
  for (const username of ['grace', 'jean', 'eric'] as const) {
    const [fullName, role] = people[username]
    userIds[username] = await create('users', { fullName, username, role, password })
  }
  const supplierIds = [
    await create('suppliers', { name: 'Lake Farms', phone: '0788 410 220' }),
    await create('suppliers', { name: 'Nyabugogo Wholesale', phone: '0722 118 904' }),
  ]
  const schoolId = await create('customers', { name: 'Umucyo School', phone: '0788 123 456' })
  return { vatId, userIds, supplierIds, schoolId }
}

async function fillShelves(ask: Ask, tally: Tally, tax: TaxRule) {
  for (const [name, category, unit, stock, cost, price] of shelves) {
    const fields = { openingStock: stock, costPrice: cost, sellingPrice: price, itemType: price ? 'retail' : 'stock' }
    const { id } = await ask('owner', 'products.create', { name, category, unit, lowStockThreshold: 8, ...fields })
    const isWeighed = unit === 'kg' || unit === 'litre'
    // The tally starts from the same numbers that were sent to the system, and from here on each
    // side keeps its own count.
    tally.goods.push({ id, name, stock, cost, price, tax, held: 0, isWeighed, isIngredient: !price })
  }
  // Finds goods by the start of their name and fails at once if none match, so the callers need
  // not handle a missing one.
  const goods = (start: string) => tally.goods.find(({ name }) => name.startsWith(start)) ?? assert.fail(start)

  // A pack costs less than its pieces: six bottles of oil come to 17,850 singly and 16,900 as a
  // box.
  for (const [packed, displayUnit, pieces, price] of [
    [goods('Cooking oil'), 'box', 6, 16_900],
    [goods('Soda'), 'crate', 12, 5750],
  ] as const) {
    const conversion = { productId: packed.id, displayUnit, factorToBase: pieces, sellingPrice: price }
    const units = await ask('owner', 'products.saveUnitConversion', conversion)
    // The answer is read as a list whose second entry carries the id of the pack's unit. Object()
    // loosens the type, which promises no more than an id.
    packed.pack = { unitId: Object(units)[1].unitId, pieces, price }
  }

  async function offer(name: string, price: number, fields: object, ...recipe: [Goods, number, unit: string][]) {
    const { id } = await ask('owner', 'menu.create', { name, sellingPrice: price, ...fields })
    const components = recipe.map(([{ id }, quantity, unit]) => ({ ingredientProductId: id, quantity, unit }))
    await ask('owner', 'menu.setRecipe', { menuItemId: id, components })
    // Recipes are sent in grams and millilitres, but the tally counts stock in kilograms and
    // litres: 200 ml of milk become 0.2.
    const perServing = recipe.map(([ingredient, thousandths]) => [ingredient, thousandths / 1000] as const)
    // The mere presence of productionMode marks a dish as made in batches, whatever its value.
    const dish = { id, name, price, tax, recipe: perServing, inBatches: 'productionMode' in fields }
    tally.dishes.push(dish)
    return dish
  }
  const [milk, sugar] = [goods('Fresh milk'), goods('Sugar')]
  const drink = { category: 'Hot drinks', servingUnit: 'cup', preparationStation: 'Bar / Barista' }
  const snack = { category: 'Snacks', servingUnit: 'piece', productionMode: 'batch_prepared' }
  await offer('Milk tea', 925, drink, [milk, 200, 'ml'], [goods('Tea'), 7, 'g'], [sugar, 15, 'g'])
  const mandazi = await offer('Mandazi', 275, snack, [goods('Wheat'), 45, 'g'], [sugar, 8, 'g'], [milk, 15, 'ml'])
  return { mandazi, milk, paper: goods('Copy paper'), rice: goods('Rice') }
}

/** From now on tax goes by groups: 18 % within the prices, but none on milk and on top for paper. */
export async function taxByGroups({ ask, tally, milk, paper }: Firm): Promise<void> {
  // The order matters: the first row sets the rule for everything, and the next two replace it for
  // milk and paper. With the general row last, the tally would lose both exceptions.
  for (const [name, percent, onTop, product] of [
    ['Standard', 18, false, undefined],
    ['Exempt food', 0, false, milk],
    ['Office supplies', 18, true, paper],
  ] as const) {
    // Rates are given in hundredths of a percent, so 18 becomes 1800. An exempt group has no
    // components at all.
    const { id: groupId } = await ask('owner', 'taxPolicy.saveGroup', {
      name,
      treatment: percent ? 'STANDARD_RATED' : 'EXEMPT',
      priceMode: onTop ? 'exclusive' : 'inclusive',
      effectiveFrom: '2020-01-01',
      isActive: true,
      components: percent ? [{ name: 'VAT', rateBps: percent * 100 }] : [],
    })
    const scope = product ? 'product' : 'business'
    await ask('owner', 'taxPolicy.assign', { scope, scopeId: product?.id ?? 0, groupId })
    // Each item gets a new rule object instead of a change to the shared one, so whatever still
    // holds the earlier rule keeps it as it was.
    for (const item of product ? [product] : [...tally.goods, ...tally.dishes])
      item.tax = { percent, onTop, byGroup: true }
  }
}
