import { fixture } from '../../tests/support/intake.ts'
import { openTradingShop } from '../../tests/support/tenders.ts'
import { sellDuring } from './background.ts'
import { measure, measureReading } from './table.ts'

/** In a firm of its own, with 2,000 tenders, 290,000 lines and 6,000 invoices. */
export async function measureTenders(): Promise<void> {
  const shop = await openTradingShop()
  const { id: first } = await shop.won([{ quantity: 5 }])
  const { invoices } = await shop.change('invoice', { tenderId: first })
  await shop.change('collection', { invoiceId: invoices[0]?.id, amountMinor: 5 })

  /** Copies a table's first row. The columns that are named get an expression in the copy's number `n`. */
  function copy(table: string, times: number, changed: Readonly<Record<string, string>>): void {
    const columns = shop.sql("SELECT name FROM pragma_table_info(?) WHERE name <> 'id'", table).map(({ name }) => name)
    shop.sql(`WITH RECURSIVE copies (n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM copies WHERE n < ${times})
      INSERT INTO ${table} (${columns}) SELECT ${columns.map((name) => changed[name] ?? name)}
      FROM copies, ${table} WHERE id = 1`)
  }
  const tender_id = '2 + n % 2000'
  copy('tenders', 2000, { tender_number: "'TND-' || n" })
  copy('tender_lines', 290_000, { tender_id, line_no: 'n' })
  copy('tender_invoices', 6000, { tender_id, invoice_number: "'INV-' || n" })
  copy('tender_collections', 6000, { tender_id, invoice_id: 'n + 1' })

  await measureReading('request', 'tenders.list', () => shop.asOwner('tenders', 'list'))
  await measureReading('overview', 'tenders.dashboard', () => shop.asOwner('tenders', 'dashboard'))
  await measure('request', 'tenders.invoice, 145 lines', 20, (time) => shop.change('invoice', { tenderId: 2 + time }))
  const row = { description: 'Paper', specification: '', unit: 'ream', quantity: 1, quotedUnitPriceMinor: 5500 }
  const rows = Array(500).fill({ ...row, fulfilmentMode: 'physical' })
  await measure('request', 'tenders.importRequirements, 500 rows', 5, async (time) => {
    const { id: tenderId } = await shop.draft([])
    await shop.change('importRequirements', { tenderId, expectedRevision: 1, importId: `import-${time}`, rows })
  })
  const { id: productId } = await shop.asOwner('products', 'create', {
    name: 'Pen',
    sellingPrice: 100,
    openingStock: 1e6,
  })
  await sellDuring('the reading of a scan', shop.asOwner('documentIntake', 'extract', fixture('scan.pdf')), () =>
    shop.asOwner('sales', 'complete', { items: [{ productId, quantity: 1 }] }),
  )
  await shop.stop()
}
