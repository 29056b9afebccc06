import assert from 'node:assert/strict'
import { DatabaseSync } from 'node:sqlite'
import { test } from 'node:test'
import { onLocalDays } from '../../src/db/localDay.ts'
import { value } from '../../src/db/sql.ts'

test('the quick way to the rows of some local days finds the same as the slow one, wherever the shop stands', (t) => {
  if (process.platform === 'win32') return t.skip('There SQLite knows no zone by its name')
  const db = new DatabaseSync(':memory:')
  // Every half hour and the second before it, as we write a time and as other programs do.
  db.exec(`CREATE TABLE times AS
    WITH RECURSIVE n(i) AS (SELECT 0 UNION ALL SELECT i + 1 FROM n WHERE i < 2000),
      forms(form) AS (VALUES ('%F %T'), ('%FT%T.500Z'), ('%FT%T+11:00')), leads(lead) AS (VALUES (0), (1))
    SELECT strftime(form, '2026-02-27', (i * 1800 - lead) || ' seconds') AS at FROM n, forms, leads`)
  const rows = (condition: string) => value(db, `SELECT COUNT(*) || ' ' || TOTAL(rowid) FROM times WHERE ${condition}`)
  const ranges = [
    { from: '2026-03-01', to: '2026-03-01' },
    { from: '2026-03-08', to: '2026-03-28' },
    { from: '2026-03-07', to: '2026-03-07' },
    { from: '2026-03-29', to: '2026-04-04' },
    { from: '2026-02-10', to: '2026-02-31' },
    { from: '2026-02-30', to: '2026-03-02' },
    { from: '2026-00-00', to: '2026-03-32' },
    { from: '0000-01-01', to: '9999-12-31' },
  ]
  // Both ends of the earth, half an hour off, and three zones that change their clocks at midnight in these weeks.
  const zones = 'Pacific/Kiritimati Pacific/Pago_Pago Asia/Kolkata America/Havana Asia/Beirut America/Santiago'
  for (const zone of zones.split(' ')) {
    process.env.TZ = zone
    for (const { from, to } of ranges)
      assert.equal(
        rows(onLocalDays('at', { from, to })),
        rows(`date(at, 'localtime') BETWEEN '${from}' AND '${to}'`),
        `${from} to ${to} in ${zone}`,
      )
  }
})
