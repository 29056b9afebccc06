/*
 * Grows one won tender, with its line, invoice and collection, into a long history by SQL, then
 * times requests on the copies. After that it makes new drafts and fills them with lines, and
 * finally sells while a scan is being read. The order matters: the copies need the first rows, and
 * the later steps on drafts need what the earlier ones wrote.
 */
import { fixture } from '../../tests/support/intake.ts'
import { openTradingShop } from '../../tests/support/tenders.ts'
import { sellDuring } from './background.ts'
import { copyFirst, measureSteps } from './ownShop.ts'
import { measure, measureReading, TIMES } from './table.ts'

/** In a firm of its own, with 2,000 tenders, 290,000 lines and 6,000 invoices. */
export async function measureTenders(): Promise<void> {
  const shop = await openTradingShop()
  const { id: first } = await shop.won([{ quantity: 5 }])
  const { invoices } = await shop.change('invoice', { tenderId: first })
  await shop.change('collection', { invoiceId: invoices[0]?.id, amountMinor: 5 })

  // Runs from 2 to 2001, past the original tender 1: `n` = 1 gives 3, and `n` = 2000 gives 2. So
  // each copied tender gets 290,000 / 2000 = 145 lines and three invoices.
  const tender_id = '2 + n % 2000'
  copyFirst(shop, 'tenders', 2000, { tender_number: "'TND-' || n" })
  copyFirst(shop, 'tender_lines', 290_000, { tender_id, line_no: 'n' })
  copyFirst(shop, 'tender_invoices', 6000, { tender_id, invoice_number: "'INV-' || n" })
  // Invoice copy `n` follows the original and so has id `n + 1`. As both tables use the same
  // `tender_id`, a collection and its invoice agree on the tender.
  copyFirst(shop, 'tender_collections', 6000, { tender_id, invoice_id: 'n + 1' })

  await measureReading('request', 'tenders.list', () => shop.asOwner('tenders', 'list'))
  await measureReading('overview', 'tenders.dashboard', () => shop.asOwner('tenders', 'dashboard'))
  // Another copied tender each time, beginning with 2, since tender 1 has no such number of lines.
  const named = (time: number) => ({ tenderId: 2 + time })
  await measureSteps(shop, [
    ['tenders.purchaseRequirements'],
    ['tenders.get', named, '145 lines'],
    ['tenders.invoice', named, '145 lines'],
    ['tenders.cost', (time) => ({ ...named(time), costType: 'Transport', amountBase: 5000 }), '145 lines'],
  ])
  const row = { description: 'Paper', specification: '', unit: 'ream', quantity: 1, quotedUnitPriceMinor: 5500 }
  const rows = Array(500).fill({ ...row, fulfilmentMode: 'physical' })
  const drafts: number[] = []
  // Keeps the ids, as run number `time` of the steps below works on `drafts[time]`.
  await measure('request', 'tenders.create', TIMES, async () => drafts.push((await shop.draft([])).id))
  const drafted = (time: number) => ({ tenderId: drafts[time] })
  const imported = (time: number) => ({ ...drafted(time), expectedRevision: 1, importId: `import-${time}`, rows })
  // All imports end before the first `saveLine`, which therefore meets drafts that already hold
  // their 500 rows.
  await measureSteps(shop, [
    ['tenders.importRequirements', imported, '500 rows'],
    ['tenders.saveLine', (time) => ({ ...drafted(time), ...row, productId: shop.paper }), '500 lines'],
  ])
  const { id: productId } = await shop.asOwner('products', 'create', {
    name: 'Pen',
    sellingPrice: 100,
    openingStock: 1e6,
  })
  // The extraction is already under way when `sellDuring` gets its promise, while the sale is
  // passed as a function to be called meanwhile.
  await sellDuring('the reading of a scan', shop.asOwner('documentIntake', 'extract', fixture('scan.pdf')), () =>
    shop.asOwner('sales', 'complete', { items: [{ productId, quantity: 1 }] }),
  )
  await shop.stop()
}
