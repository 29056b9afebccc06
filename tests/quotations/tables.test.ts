/*
 * Checks the rebuild that lets the customer of a quotation be empty in databases whose table still
 * demands one. A current journal is first turned back into the older shape. Then either reopening
 * it or calling the rebuild directly does the work, once with sound data and once with a broken
 * reference.
 */
import assert from 'node:assert/strict'
import { existsSync } from 'node:fs'
import { test } from 'node:test'
import { all, type Db, value } from '../../src/db/sql.ts'
import { makeQuotationCustomerOptional } from '../../src/quotations/tables.ts'
import { journalDatabase } from '../support/journal.ts'

/**
 * The column name is quoted because NOTNULL is also an operator in SQLite.
 */
const customerIsRequired = (db: Db) =>
  value(db, `SELECT "notnull" FROM pragma_table_info('quotations_v24') WHERE name = 'customer_id'`) === 1

/** As older versions made it, with one quotation. */
function olderTable(db: Db, customerId: number): void {
  const table = value<string>(db, "SELECT sql FROM sqlite_master WHERE name = 'quotations_v24'") ?? ''
  // Foreign keys are off so that the table can be dropped and a customer who does not exist can be
  // written. The index, the trigger on customers and the revision are what a rebuild could lose or
  // stumble over.
  db.exec(`
    PRAGMA foreign_keys = OFF;
    DROP TABLE quotations_v24;
    ${table.replace('customer_id INTEGER', 'customer_id INTEGER NOT NULL')};
    CREATE INDEX own_index ON quotations_v24 (revision);
    CREATE TRIGGER reads_it AFTER DELETE ON customers BEGIN SELECT 1 FROM quotations_v24; END;
    INSERT INTO customers (id, name) VALUES (1, 'Acme');
    INSERT INTO quotations_v24 (id, entity_id, quote_number, customer_id, authority_device_id, payload_json, created_by, updated_by)
      VALUES (7, 'e', 'Q-7', ${customerId}, 'd', '{}', 1, 1);
    INSERT INTO quotation_revisions_v24 (quotation_id, revision, payload_json, created_by) VALUES (7, 1, '{}', 1);
    PRAGMA foreign_keys = ON`)
}

test('an older table that demands a customer is made anew with all that hangs on it', () => {
  const { db: older, reopen } = journalDatabase()
  olderTable(older, 1)
  // The root page is left out, since a rebuilt index may lie elsewhere in the file while being the
  // same index.
  const contents = (db: Db) =>
    ['quotations_v24', 'quotation_revisions_v24', "sqlite_master WHERE name = 'own_index'"].map((rows) =>
      all(db, `SELECT * FROM ${rows}`).map(({ rootpage: _place, ...row }) => row),
    )
  const before = contents(older)
  const db = reopen()
  assert.deepEqual([customerIsRequired(db), value(db, 'PRAGMA foreign_keys'), contents(db)], [false, 1, before])
  // A copy of the database from before the rebuild lies beside it.
  assert.ok(existsSync(`${db.location()}.before-devis-optional-customer-v24.db`))
})

test('a rebuild that meets a broken reference leaves the table as it was', () => {
  const { db } = journalDatabase()
  // Customer 99 was never inserted, so the check of references after the rebuild must fail.
  olderTable(db, 99)
  assert.throws(() => makeQuotationCustomerOptional(db), {
    message: 'Quotation migration failed foreign-key verification',
  })
  // Foreign keys are on again after the failure too. Left off, later writes on this connection
  // would go unchecked.
  assert.deepEqual([customerIsRequired(db), value(db, 'PRAGMA foreign_keys')], [true, 1])
})
