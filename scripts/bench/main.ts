/**
 * How fast the application answers in a shop with a long history. A measurement, never a test.
 *
 *   npm run bench                             everything, with a million sales: 45 GB, and a long while
 *   npm run bench -- --sales 100000           fewer sales
 *   npm run bench -- --folder FOLDER          keeps the shop there, and uses it again the next time
 *   npm run bench -- start till               only these subjects
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync } from 'node:fs'
import { availableParallelism, loadavg } from 'node:os'
import { join, resolve } from 'node:path'
import { parseArgs } from 'node:util'
import { databaseName } from '../../src/db/files.ts'
import { temporaryFolder } from '../../tests/support/folder.ts'
import { measureBackup, measureReport, measureSync } from './background.ts'
import { measureCafe } from './cafe.ts'
import { measureCatalogues } from './catalogue.ts'
import { measureCheckout, measureManagedCheckout } from './checkout.ts'
import { measureCommands } from './commands.ts'
import { measureStart, measureTill } from './program.ts'
import { measureReadings } from './readings.ts'
import { inBigShop } from './shop.ts'
import { printHeading, printSummary } from './table.ts'
import { measureTenders } from './tenders.ts'
import { measureCustomerOrders, measureQuotations, measureTransfers } from './trading.ts'

const subjects: Readonly<Record<string, (folder: string) => Promise<void>>> = {
  start: measureStart,
  till: measureTill,
  checkout: inBigShop(measureCheckout),
  catalogue: inBigShop(measureCatalogues),
  readings: inBigShop(measureReadings),
  commands: inBigShop(measureCommands),
  staff: measureManagedCheckout,
  cafe: measureCafe,
  quotations: measureQuotations,
  orders: measureCustomerOrders,
  transfers: measureTransfers,
  tenders: measureTenders,
  report: inBigShop(measureReport),
  backup: inBigShop(measureBackup),
  sync: inBigShop(measureSync),
}

const { values, positionals: chosen } = parseArgs({
  options: { sales: { type: 'string', default: '1000000' }, folder: { type: 'string' } },
  allowPositionals: true,
})
const unknown = chosen.find((name) => !(name in subjects))
if (unknown) throw new Error(`There is no subject ${unknown}, only ${Object.keys(subjects).join(', ')}`)

const folder = resolve(values.folder ?? temporaryFolder())
if (!existsSync(join(folder, databaseName))) {
  console.log(`Making ${Number(values.sales).toLocaleString('en')} sales …`)
  const filling = spawn(process.execPath, [join(import.meta.dirname, 'fill.ts'), folder, values.sales], {
    stdio: 'inherit',
  })
  // Left alone, it would go on to fill the disk.
  const end = () => filling.kill()
  process.on('SIGTERM', end)
  const [failed] = await once(filling, 'exit')
  process.off('SIGTERM', end)
  if (failed !== 0) process.exit(1)
}
for (const [name, measure] of Object.entries(subjects)) {
  if (chosen.length > 0 && !chosen.includes(name)) continue
  printHeading(`${name} (load ${loadavg()[0]?.toFixed(1)} on ${availableParallelism()} cores)`)
  await measure(folder)
}
printSummary()
process.exit()
