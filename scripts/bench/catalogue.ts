/*
 * Compares the reading of the whole catalogue with a bare SQLite query for the same rows. Both run
 * in turns within one process, and the ratio of their medians is recorded. The queries must be
 * kept in step with what the requests read, or the ratio compares different work.
 */
import { DatabaseSync } from 'node:sqlite'
import type { BigShop } from './shop.ts'
import { measureReading, median, record, timed } from './table.ts'

const columns = `p.id, p.sku, p.barcode, p.name, p.item_type, p.unit, p.cost_price, p.selling_price, p.stock_quantity,
  p.low_stock_threshold, p.min_sell_price, p.max_sell_price, p.is_active, c.name AS category`

/** Each with a query for the same rows. */
const catalogues = [
  [
    'catalog',
    'listSellable',
    `SELECT ${columns}, p.menu_production_mode, p.preparation_station
     FROM products p LEFT JOIN categories c ON c.id = p.category_id
     WHERE p.item_type = 'retail' AND p.is_active = 1 ORDER BY c.name COLLATE NOCASE, p.name`,
  ],
  [
    'products',
    'list',
    `SELECT ${columns}, p.preferred_supplier_id, s.name AS supplier, p.archived_at, p.subcategory_id, b.name AS below
     FROM products p LEFT JOIN categories c ON c.id = p.category_id
     LEFT JOIN subcategories b ON b.id = p.subcategory_id LEFT JOIN suppliers s ON s.id = p.preferred_supplier_id
     WHERE p.item_type <> 'menu' ORDER BY p.is_active DESC, p.name`,
  ],
] as const

/** Ours counts up to the packed text for the window; SQLite's only up to the rows. */
export async function measureCatalogues(shop: BigShop): Promise<void> {
  // A connection of its own, which can't write and is closed when the function ends.
  using db = new DatabaseSync(shop.file, { readOnly: true })
  // A negative cache size counts in KiB, so this is 32 MiB.
  db.exec('PRAGMA cache_size = -32768; PRAGMA temp_store = MEMORY')
  for (const [group, method, query] of catalogues) {
    const name = `${group}.${method}`
    const read = () => shop.read(group, method)
    await measureReading(undefined, name, read)
    const ours: number[] = []
    const bare: number[] = []
    for (let turn = 0; turn < 9; turn++) {
      ours.push(await timed(read))
      // Preparing the query is part of the time in every turn.
      bare.push(await timed(() => db.prepare(query).all()))
    }
    // With medians of 90 ms and 60 ms the ratio is 1.5.
    record('catalogue', `${name} in turns with it`, median(ours) / record(undefined, 'SQLite alone', ...bare))
  }
}
