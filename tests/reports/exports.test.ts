/*
 * Checks how finished reports are saved and how the workbook behind an export is built. The page
 * delivers the content, and the business checks the caller's role and the content, asks for a
 * place, writes the file and logs it. The workbooks are read back with independent readers, for
 * their cells as well as their column widths.
 */
import assert from 'node:assert/strict'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { workbookBase64 } from '../../src/ui/kit/format/workbook.ts'
import { openShop, refuses } from '../support/business.ts'
import { temporaryFolder } from '../support/folder.ts'
import { readPackage, readRows, readWorkbook } from '../support/readers.ts'

test('what the page made of a report is saved as it is, for the owner alone and within limits', async (t) => {
  const shop = await openShop()
  t.after(shop.stop)
  const save = (method: string, input: object) => shop.asOwner('reports', method, input)
  await refuses(shop.call('reports', 'exportCsv', await shop.staff('salesperson'), { content: 'a' }), 'Access denied')
  await refuses(save('exportCsv', { content: 'a'.repeat(5_000_001) }), 'Invalid CSV report')
  await refuses(save('exportExcel', { base64: '' }), 'Invalid Excel report')
  await refuses(save('exportPdf', {}), 'Invalid PDF report')
  // No place has been chosen yet, so this counts as a cancelled dialog, not as an error. It leaves
  // no entry in the log, as the last check shows.
  assert.deepEqual(await save('exportCsv', { content: 'a' }), { canceled: true })

  const path = join(temporaryFolder(), 'March')
  shop.platform.chooseFile(path)
  await save('exportCsv', { content: '"Café"' })
  // The byte order mark in front lets Excel recognise UTF-8; without it the accent could come out
  // garbled.
  assert.equal(readFileSync(path, 'utf8'), '\uFEFF"Café"')
  await save('exportPdf', { html: '<p>March</p>' })
  assert.deepEqual(shop.platform.printed, ['<p>March</p>'])

  // Longer than one piece of the encoding, with texts that would break the file or run in it.
  const many = Array.from({ length: 1000 }, (_, row) => [`Café ${row}`, row])
  const base64 = workbookBase64([
    { name: 'Profit & Loss', rows: [['=1+2', 'bell\u0007 <b>', '007', 1500.5]] },
    { name: 'Losses / adjustments', rows: many },
  ])
  await save('exportExcel', { base64 })
  const bytes = readFileSync(path)
  await readPackage(bytes)
  // Excel allows no slash in a sheet name. It becomes a space, which makes three in a row here.
  assert.deepEqual(readWorkbook(bytes).SheetNames, ['Profit & Loss', 'Losses   adjustments'])
  // The text that looks like a formula stays text, 007 keeps its zeros, and the bell character,
  // which XML does not allow, is dropped.
  assert.deepEqual([readRows(bytes), readRows(bytes, 1)], [[['=1+2', 'bell <b>', '007', 1500.5]], many])
  assert.deepEqual(
    shop.sql("SELECT action, entity_id FROM audit_logs WHERE entity_type = 'report' ORDER BY id").map(Object.values),
    ['CSV', 'PDF', 'EXCEL'].map((format) => [`REPORT_EXPORTED_${format}`, 'March']),
  )
})

test('a workbook’s column fits its longest cell, within bounds, and no text that is alone in its row', async () => {
  const rows = [
    ['Takings of the whole year, but for what was brought back'],
    ['Date', 'Customer', 'Reason', '#'],
    ['2026-05-20 12:46:00', 'MUKAMANA WHOLESALE MUHANGA', 'Broken '.repeat(20), 7],
  ]
  // Widths are read from the sheet's raw XML, in the order of the columns.
  const parts = await readPackage(Buffer.from(workbookBase64([{ name: 'Sales', rows }]), 'base64'))
  const widths = [...String(parts.get('xl/worksheets/sheet1.xml')).matchAll(/<col [^>]*width="([\d.]+)"/g)].map(
    ([, width]) => Number(width),
  )
  const [date = 0, customer = 0, ...others] = widths
  // The date takes 19 characters. The much longer title above it stands alone in its row and must
  // not widen the column.
  assert.ok(date > 19 && date < 25, `${date}`)
  assert.ok(customer > 30, `${customer}: capitals are wide`)
  // The reason is 140 characters long and stops at the upper bound of 60; the column of single
  // characters is held at 9.
  assert.deepEqual(others, [60, 9])
})
