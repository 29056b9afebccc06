import type { ProjectedTender } from '../../src/shared/tenders/submissions.ts'
import { openShop, type TestShop } from './business.ts'

export interface TradingShop extends TestShop {
  /** 60 pcs at a cost of 4,000. */
  readonly paper: number
  readonly supplierId: number
  /** A change of the group `tenders`, as the owner. */
  change(method: string, input: object): Promise<ProjectedTender>
  /** A draft with these lines; what a line doesn't say is paper from stock at 5,500. */
  draft(lines: readonly object[], head?: object): Promise<ProjectedTender>
  won(lines: readonly object[], head?: object): Promise<ProjectedTender>
  /** A supplier's delivery of paper at 4,200 for a requirement. */
  receive(requirementId: unknown, quantity: number): ReturnType<TestShop['call']>
  /** Sends all that the tender's lines still lack. */
  dispatchAll(tender: ProjectedTender): Promise<ProjectedTender>
}

/** A firm that bids for tenders: francs and dollars, 18 % VAT on top of its prices, one supplier and one product. */
export async function openTradingShop(options: Parameters<typeof openShop>[0] = {}): Promise<TradingShop> {
  const shop = await openShop({ ...options, setup: { businessSubcategory: 'Tenders', ...options.setup } })
  const change = (method: string, input: object): Promise<ProjectedTender> => shop.asOwner('tenders', method, input)
  await shop.asOwner('trading', 'configureCurrencies', { baseCurrency: 'RWF', enabledCurrencies: [{ code: 'USD' }] })
  const vat = await change('saveTaxProfile', { name: 'VAT', ratePercent: 18 })
  const { id: supplierId } = await shop.asOwner('suppliers', 'create', { name: 'Lake Paper' })
  const product = { name: 'Paper', costPrice: 4000, sellingPrice: 6000, openingStock: 60 }
  const { id: paper } = await shop.asOwner('products', 'create', product)

  async function draft(lines: readonly object[], head: object = {}) {
    const named = { title: 'Office supplies', procuringEntity: 'Huye District', taxProfileId: vat.id }
    let tender = await change('create', { ...named, ...head })
    for (const line of lines)
      tender = await change('saveLine', { tenderId: tender.id, productId: paper, quotedUnitPriceMinor: 5500, ...line })
    return tender
  }

  return Object.assign(shop, {
    paper,
    supplierId,
    change,
    draft,
    async won(lines: readonly object[], head?: object) {
      const { id: tenderId } = await draft(lines, head)
      await change('setStatus', { tenderId, status: 'submitted' })
      return change('setStatus', { tenderId, status: 'won' })
    },
    receive: (tenderRequirementId: unknown, quantity: number) =>
      shop.asOwner('control', 'createReceipt', {
        supplierId,
        items: [{ productId: paper, quantity, unitCost: '4200', tenderRequirementId }],
      }),
    dispatchAll: ({ id, lines }: ProjectedTender) =>
      change('dispatch', {
        tenderId: id,
        lines: lines.map((line) => ({ lineId: line.id, quantity: line.quantity - line.deliveredQuantity })),
      }),
  })
}

/** A line that needs no goods. */
export const service = { productId: null, fulfilmentMode: 'service_non_stock', description: 'Training', quantity: 1 }

export const dollars = { currencyCode: 'USD', exchangeRateScaled: 1_300_000_000 }
