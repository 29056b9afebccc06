import assert from 'node:assert/strict'
import { DatabaseSync } from 'node:sqlite'
import { test } from 'node:test'
import { onLocalDays } from '../../src/db/localDay.ts'
import { value } from '../../src/db/sql.ts'

test('the quick way to the rows of some local days finds the same as the slow one, on both ends of the earth', () => {
  const db = new DatabaseSync(':memory:')
  db.exec(`CREATE TABLE hours AS WITH RECURSIVE n(i) AS (SELECT 0 UNION ALL SELECT i + 1 FROM n WHERE i < 1500)
    SELECT datetime('2026-02-01', i || ' hours') AS at FROM n`)
  const count = (condition: string) => value(db, `SELECT COUNT(*) FROM hours WHERE ${condition}`)
  const ranges = [
    { from: '2026-03-01', to: '2026-03-01' },
    { from: '2026-02-10', to: '2026-03-20' },
    { from: '2026-02-10', to: '2026-02-31' },
    { from: '0000-01-01', to: '9999-12-31' },
  ]
  for (const zone of ['Pacific/Kiritimati', 'Pacific/Pago_Pago']) {
    process.env.TZ = zone
    for (const { from, to } of ranges)
      assert.equal(
        count(onLocalDays('at', { from, to })),
        count(`date(at, 'localtime') BETWEEN '${from}' AND '${to}'`),
        `${from} to ${to} in ${zone}`,
      )
  }
})
