/*
 * Sets up the tables for tax components, tax groups, their revisions and the audit of policy
 * changes. A component or group has one row for its identity and current revision number, while
 * its terms, such as rate, treatment and dates, sit in revision rows. A group revision names each
 * component together with a component revision, so a later change of a rate doesn't reach into
 * older groups. The statements can run again on a database that already has these tables.
 */
import { addColumns, immutable } from '../../db/schema.ts'
import type { Db } from '../../db/sql.ts'

/**
 * Every change of a group writes a whole new revision and moves `current_revision` on to it, so a sale that froze
 * (group, revision) can be explained for ever.
 */
export function migrateTaxPolicyV24(db: Db): void {
  // New groups start inactive, new components active. An end date may equal the start, which
  // leaves a single day, and NULL leaves the end open. Within a group revision, positions start at
  // 1 and a component occurs once. The partial unique index allows one default group per business
  // and branch, but many that aren't the default. The scope guard compares with IS NOT because an
  // unknown component yields NULL: a plain <> would give NULL as well and let the row through.
  db.exec(`
    CREATE TABLE IF NOT EXISTS v24_tax_components (
      id TEXT PRIMARY KEY,
      business_id TEXT NOT NULL,
      branch_id TEXT NOT NULL,
      code TEXT NOT NULL,
      is_active INTEGER NOT NULL DEFAULT 1 CHECK (is_active IN (0, 1)),
      current_revision INTEGER NOT NULL DEFAULT 1 CHECK (current_revision >= 1),
      created_by INTEGER REFERENCES users(id),
      created_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP,
      updated_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP,
      UNIQUE (business_id, branch_id, code)
    );
    CREATE TABLE IF NOT EXISTS v24_tax_component_revisions (
      component_id TEXT NOT NULL REFERENCES v24_tax_components(id) ON DELETE RESTRICT,
      revision INTEGER NOT NULL CHECK (revision >= 1),
      name TEXT NOT NULL CHECK (LENGTH(TRIM(name)) > 0),
      description TEXT NOT NULL DEFAULT '',
      rate_bps INTEGER NOT NULL CHECK (rate_bps BETWEEN 0 AND 10000),
      created_by INTEGER REFERENCES users(id),
      created_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP,
      PRIMARY KEY (component_id, revision)
    );
    CREATE TABLE IF NOT EXISTS v24_tax_groups (
      id TEXT PRIMARY KEY,
      business_id TEXT NOT NULL,
      branch_id TEXT NOT NULL,
      name TEXT NOT NULL CHECK (LENGTH(TRIM(name)) > 0),
      is_active INTEGER NOT NULL DEFAULT 0 CHECK (is_active IN (0, 1)),
      is_default INTEGER NOT NULL DEFAULT 0 CHECK (is_default IN (0, 1)),
      current_revision INTEGER NOT NULL DEFAULT 1 CHECK (current_revision >= 1),
      created_by INTEGER REFERENCES users(id),
      created_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP,
      updated_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP,
      UNIQUE (business_id, branch_id, name)
    );
    CREATE TABLE IF NOT EXISTS v24_tax_group_revisions (
      group_id TEXT NOT NULL REFERENCES v24_tax_groups(id) ON DELETE RESTRICT,
      revision INTEGER NOT NULL CHECK (revision >= 1),
      treatment TEXT NOT NULL CHECK (treatment IN ('STANDARD_RATED', 'ZERO_RATED', 'EXEMPT', 'OUT_OF_SCOPE', 'NO_TAX')),
      price_mode TEXT NOT NULL CHECK (price_mode IN ('inclusive', 'exclusive')),
      description TEXT NOT NULL DEFAULT '',
      effective_from TEXT NOT NULL,
      effective_to TEXT,
      created_by INTEGER REFERENCES users(id),
      created_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP,
      PRIMARY KEY (group_id, revision),
      CHECK (effective_to IS NULL OR effective_to >= effective_from)
    );
    CREATE TABLE IF NOT EXISTS v24_tax_group_revision_components (
      group_id TEXT NOT NULL,
      group_revision INTEGER NOT NULL,
      position INTEGER NOT NULL CHECK (position >= 1),
      component_id TEXT NOT NULL,
      component_revision INTEGER NOT NULL CHECK (component_revision >= 1),
      calculation_base TEXT NOT NULL CHECK (calculation_base IN ('NET', 'NET_PLUS_PRIOR')),
      PRIMARY KEY (group_id, group_revision, position),
      UNIQUE (group_id, group_revision, component_id),
      FOREIGN KEY (group_id, group_revision) REFERENCES v24_tax_group_revisions(group_id, revision) ON DELETE RESTRICT,
      FOREIGN KEY (component_id, component_revision) REFERENCES v24_tax_component_revisions(component_id, revision) ON DELETE RESTRICT
    );
    CREATE TABLE IF NOT EXISTS v24_tax_policy_audit (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      business_id TEXT NOT NULL,
      branch_id TEXT NOT NULL,
      actor_user_id INTEGER REFERENCES users(id),
      action TEXT NOT NULL,
      entity_type TEXT NOT NULL,
      entity_id TEXT NOT NULL,
      old_revision INTEGER,
      new_revision INTEGER,
      details_json TEXT NOT NULL DEFAULT '{}',
      created_at TEXT NOT NULL DEFAULT CURRENT_TIMESTAMP
    );
    CREATE UNIQUE INDEX IF NOT EXISTS idx_v24_tax_default_scope ON v24_tax_groups (business_id, branch_id) WHERE is_default = 1;
    CREATE INDEX IF NOT EXISTS idx_v24_tax_group_scope ON v24_tax_groups (business_id, branch_id, is_active);
    CREATE INDEX IF NOT EXISTS idx_v24_tax_policy_audit_scope ON v24_tax_policy_audit (business_id, branch_id, created_at);
    CREATE TRIGGER IF NOT EXISTS v24_tax_member_scope_guard BEFORE INSERT ON v24_tax_group_revision_components
      WHEN (SELECT business_id || ':' || branch_id FROM v24_tax_groups WHERE id = NEW.group_id)
        IS NOT (SELECT business_id || ':' || branch_id FROM v24_tax_components WHERE id = NEW.component_id)
      BEGIN SELECT RAISE(ABORT, 'Tax group and component must belong to the same business and branch'); END;`)
  // Only the revisions, the membership and the audit are frozen. The tables of components and
  // groups must stay open to updates, since current_revision and is_active have to change there.
  immutable(db, 'v24_tax_component_revisions', 'Tax component revisions are immutable', 'v24_tax_component_revision_no')
  immutable(db, 'v24_tax_group_revisions', 'Tax group revisions are immutable', 'v24_tax_group_revision_no')
  // Freezing the group revisions wouldn't be enough: their list of components is kept in this
  // table, and an edit here would change the tax that an old revision stands for.
  immutable(
    db,
    'v24_tax_group_revision_components',
    'Tax group membership revisions are immutable',
    'v24_tax_group_member_no',
  )
  immutable(db, 'v24_tax_policy_audit', 'Tax policy audit history is immutable', 'v24_tax_policy_audit_no')
  // CREATE TABLE IF NOT EXISTS adds no column to a table that is already there, so this one comes
  // separately and reaches older databases too. It has to follow the statements above, which
  // create the table on a new database.
  addColumns(db, 'v24_tax_groups', ['updated_by INTEGER REFERENCES users(id)'])
}
