import { addColumns } from '../../db/schema.ts'
import { changeOnlyRow, type Db, get } from '../../db/sql.ts'
import { contentHash, sha256 } from '../../gateway/fingerprint.ts'

const TABLE = 'business_configuration_local_v24'

export function migrateBusinessConfigurationV24(db: Db): void {
  db.exec(`
    CREATE TABLE IF NOT EXISTS ${TABLE} (
      id INTEGER PRIMARY KEY CHECK (id = 1),
      revision INTEGER NOT NULL DEFAULT 0,
      digest TEXT,
      body_json TEXT,
      applied_digest TEXT,
      applied_json TEXT,
      last_error TEXT,
      pending_json TEXT,
      staged_digest TEXT
    )`)
  addColumns(db, TABLE, ['review_json TEXT'])
  db.exec(`INSERT OR IGNORE INTO ${TABLE} (id) VALUES (1)`)
}

interface ConfigurationState {
  /** The cloud's revision that this desktop last applied, published or accepted, with its text and that text's digest. */
  readonly revision: number
  readonly digest: string | null
  readonly body_json: string | null
  /** The local settings as they stood then. What differs from them is an edit that no other desktop has. */
  readonly applied_digest: string | null
  readonly applied_json: string | null
  readonly last_error: string | null
  /** The publication that waits for its receipt. Meanwhile nothing is taken from the cloud. */
  readonly pending_json: string | null
  /** The snapshot whose currencies a join has set ahead of the rest. */
  readonly staged_digest: string | null
  readonly review_json: string | null
}

/** As `last_error`: the settings here differ from the revision that this desktop holds. */
export const EDITED_HERE = 'local_owner_configuration_conflict'

export const configurationState = (db: Db) =>
  get<ConfigurationState>(db, `SELECT * FROM ${TABLE} WHERE id = 1`) as ConfigurationState

export function setConfigurationState(db: Db, changes: Partial<ConfigurationState>): void {
  changeOnlyRow(db, TABLE, changes)
}

/** A text that the cloud holds becomes what local edits are measured by. */
export const baselineOf = (revision: number, body: string) => ({
  revision,
  digest: sha256(body),
  body_json: body,
  applied_digest: contentHash(JSON.parse(body)),
  applied_json: body,
})

interface BusinessConfigurationStatus
  extends Pick<ConfigurationState, 'revision' | 'digest' | 'last_error' | 'staged_digest'> {
  readonly publicationPending: 0 | 1
}

export const businessConfigurationStatusV24 = (db: Db) =>
  get<BusinessConfigurationStatus>(
    db,
    `SELECT revision, digest, last_error, staged_digest, pending_json IS NOT NULL AS publicationPending
     FROM ${TABLE} WHERE id = 1`,
  ) as BusinessConfigurationStatus

/** Whether this desktop has published a configuration, or has taken at least the currencies of one. */
export function isConfigured(db: Db): boolean {
  const { revision, staged_digest } = businessConfigurationStatusV24(db)
  return revision > 0 || staged_digest !== null
}
