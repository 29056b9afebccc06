import { hasTable } from './schema.ts'
import { all, type Db, get, run, tx, value } from './sql.ts'

/*
 * No row may refer to one that doesn't exist. SQLite upholds that only on connections that ask for it, as ours does;
 * any other program can leave rows that point nowhere, and then no figure is sure. So a start refuses such a database.
 * To look through a long history takes seconds, though. That is spared while nothing can have broken a reference since
 * the last look: triggers note every change that was made without the rule, by whomever, and SQLite's schema_version
 * tells whether the triggers stood all the time. They cost a checkout nothing that can be measured.
 */

function areKnownSound(db: Db): boolean {
  if (!hasTable(db, 'reference_check')) return false
  const schema = value<number>(db, 'PRAGMA schema_version')
  return get(db, 'SELECT 1 FROM reference_check WHERE schema_version = ? AND broken_rule = 0', schema) !== undefined
}

/** Refuses a database in which a row refers to one that doesn't exist. */
export function checkReferences(db: Db): void {
  if (areKnownSound(db)) return
  if (get(db, 'SELECT 1 FROM pragma_foreign_key_check LIMIT 1'))
    throw new Error('V2 migration rejected inconsistent linked records')
}

/**
 * Lets later starts rely on today's check: what has been written since kept the rule. Runs last, when every table stands.
 */
export function rememberReferences(db: Db): void {
  if (areKnownSound(db)) return
  tx(db, () => {
    db.exec(`
      CREATE TABLE IF NOT EXISTS reference_check (
        id INTEGER PRIMARY KEY CHECK (id = 1),
        schema_version INTEGER NOT NULL,
        broken_rule INTEGER NOT NULL
      )`)
    const linked = all<{ name: string }>(
      db,
      `WITH links AS (
         SELECT m.name AS child, f."table" AS parent
         FROM sqlite_master m, pragma_foreign_key_list(m.name) f WHERE m.type = 'table')
       SELECT name FROM sqlite_master WHERE type = 'table'
         AND (name IN (SELECT child FROM links) OR name COLLATE NOCASE IN (SELECT parent FROM links))`,
    )
    for (const { name } of linked)
      for (const change of ['INSERT', 'UPDATE', 'DELETE'])
        db.exec(`
          CREATE TRIGGER IF NOT EXISTS references_${name}_${change.toLowerCase()} AFTER ${change} ON ${name}
            WHEN (SELECT foreign_keys FROM pragma_foreign_keys) = 0
            BEGIN UPDATE reference_check SET broken_rule = 1 WHERE broken_rule = 0; END`)
    run(
      db,
      'INSERT OR REPLACE INTO reference_check (id, schema_version, broken_rule) VALUES (1, ?, 0)',
      value(db, 'PRAGMA schema_version'),
    )
  })
}
