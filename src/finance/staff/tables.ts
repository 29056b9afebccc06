/*
 * Sets up the tables behind expenses that staff enter: one row of policy, and a list of requests
 * that each keep the mode and policy revision they were made under. The tables come first, because
 * the policy row is inserted into one of them at the end.
 */
import { sqlTime } from '../../db/clock.ts'
import { type Db, run } from '../../db/sql.ts'

/**
 * Can run again on a database that already has the tables, but IF NOT EXISTS then leaves them as
 * they are, so a column edited here reaches new databases only. A repeated request_key is refused.
 * Many requests may have no expense_id, yet one expense belongs to at most one request.
 */
export function migrateStaffOperatingExpensesV24(db: Db): void {
  db.exec(`
    CREATE TABLE IF NOT EXISTS staff_operating_policy_v24 (
      id INTEGER PRIMARY KEY CHECK (id = 1),
      enabled INTEGER NOT NULL DEFAULT 0,
      salesperson_enabled INTEGER NOT NULL DEFAULT 0,
      housekeeper_enabled INTEGER NOT NULL DEFAULT 0,
      mode TEXT NOT NULL DEFAULT 'limit' CHECK (mode IN ('approval', 'limit', 'unrestricted')),
      max_per_expense INTEGER NOT NULL DEFAULT 0,
      max_per_day INTEGER NOT NULL DEFAULT 0,
      staff_can_create_category INTEGER NOT NULL DEFAULT 0,
      require_reference INTEGER NOT NULL DEFAULT 0,
      methods_json TEXT NOT NULL DEFAULT '["cash"]',
      revision INTEGER NOT NULL DEFAULT 1,
      updated_by INTEGER REFERENCES users(id),
      updated_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP
    );
    CREATE TABLE IF NOT EXISTS staff_operating_requests_v24 (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      request_key TEXT NOT NULL UNIQUE,
      user_id INTEGER NOT NULL REFERENCES users(id),
      category_id INTEGER NOT NULL REFERENCES expense_categories(id),
      amount INTEGER NOT NULL CHECK (amount > 0),
      expense_date TEXT NOT NULL,
      payment_method TEXT NOT NULL,
      description TEXT,
      reference TEXT,
      mode TEXT NOT NULL,
      policy_revision INTEGER NOT NULL,
      status TEXT NOT NULL CHECK (status IN ('pending', 'approved', 'rejected', 'posted')),
      decided_by INTEGER REFERENCES users(id),
      decided_at TEXT,
      decision_note TEXT,
      expense_id INTEGER UNIQUE REFERENCES expenses(id),
      created_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP,
      posted_at TEXT
    );
    CREATE INDEX IF NOT EXISTS idx_staff_op_req_actor_v24
      ON staff_operating_requests_v24 (user_id, expense_date, status);`)
  // On a later run id 1 already exists, so the insert is ignored and saved settings and revision
  // survive.
  run(db, 'INSERT OR IGNORE INTO staff_operating_policy_v24 (id, updated_at) VALUES (1, ?)', sqlTime())
}
