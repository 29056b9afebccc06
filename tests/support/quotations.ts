import { openShop, type TestShop } from './business.ts'

/** From now on the business, or one product, is taxed by a group of 18 % within its prices. */
export async function assignTax(shop: Pick<TestShop, 'asOwner'>, productId?: number): Promise<void> {
  const { id: groupId } = await shop.asOwner('taxPolicy', 'saveGroup', {
    name: `Standard ${productId ?? 'business'}`,
    treatment: 'STANDARD_RATED',
    priceMode: 'inclusive',
    effectiveFrom: '2020-01-01',
    isActive: true,
    components: [{ name: 'VAT', rateBps: 1800 }],
  })
  const scope = productId ? 'product' : 'business'
  await shop.asOwner('taxPolicy', 'assign', { scope, scopeId: productId ?? 0, groupId })
}

/** A trading firm that charges 18 % on top, with paper in stock, dollars, and the salesperson "grace" signed in. */
export async function openQuotingFirm(now?: Date) {
  const shop = await openShop({
    ...(now && { now }),
    setup: { businessCategory: 'Trading & Distribution', businessSubcategory: 'Supplies and tenders' },
  })
  const vat = { name: 'VAT', ratePercent: 18, priceMode: 'exclusive', effectiveFrom: '2020-01-01', isDefault: true }
  const { id: vatId } = await shop.asOwner('tenders', 'saveTaxProfile', vat)
  await shop.asOwner('trading', 'configureCurrencies', { baseCurrency: 'RWF', enabledCurrencies: [{ code: 'USD' }] })
  const product = async (name: string, fields: object): Promise<number> =>
    (await shop.asOwner('products', 'create', { name, category: 'Office', ...fields })).id
  const paper = await product('Paper', { costPrice: 3000, sellingPrice: 5000, openingStock: 100 })
  const customerId: number = (await shop.asOwner('customers', 'create', { name: 'Umucyo School', phone: '0788123456' }))
    .id
  const grace = await shop.staff('salesperson', 'grace')
  const asOwner = (method: string, input?: object) => shop.asOwner('quotations', method, input)
  const move = (quotationId: number, status: string) => asOwner('transition', { quotationId, status })
  const tenPaper = { productId: paper, quantity: 10 }
  /** Ten paper for the school, unless the fields say otherwise. */
  const draft = (fields: object = {}) => asOwner('create', { customerId, lines: [tenPaper], ...fields })
  return {
    shop,
    paper,
    tenPaper,
    customerId,
    grace,
    product,
    asOwner,
    asGrace: (method: string, input?: object) => shop.call('quotations', method, grace, input),
    move,
    draft,
    async accepted(fields?: object) {
      const { id } = await draft(fields)
      await move(id, 'presented')
      return move(id, 'accepted')
    },
    setVat: (ratePercent: number) => shop.asOwner('tenders', 'saveTaxProfile', { ...vat, id: vatId, ratePercent }),
    assignTax: (productId?: number) => assignTax(shop, productId),
  }
}

type Amounts = Record<`${'net' | 'tax' | 'gross'}_money_snapshot`, { original_amount_minor: number }>

/** Net, tax and gross of a payload or of one of its lines, in the customer's currency. */
export const amountsOf = ({ net_money_snapshot, tax_money_snapshot, gross_money_snapshot }: Amounts): number[] =>
  [net_money_snapshot, tax_money_snapshot, gross_money_snapshot].map((money) => money.original_amount_minor)
