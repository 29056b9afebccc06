import { failedBackups } from '../db/indexes.ts'
import { all, type Db, value } from '../db/sql.ts'
import { jsonRecord } from '../gateway/input.ts'
import { auditActionLabels } from '../shared/auditActions.ts'
import type { Page, PageQuery } from '../shared/paging.ts'
import { fitFor, roughPattern } from '../shared/textSearch.ts'

interface AuditEntry {
  readonly id: number
  /** Old entries may hold codes that are written no more. */
  readonly action: string
  readonly entityType: string
  readonly entityId: string | null
  readonly details: Readonly<Record<string, unknown>> | null
  readonly createdAt: string
  readonly userName: string
}

/** Without a network a scheduled backup fails every few minutes, and would bury what people did. */
const routineFailure = `(${failedBackups} AND details IS NOT NULL
  AND (details LIKE '%"reason"%automatic%' OR details LIKE '%"reason"%retry%'))`

const userName = "COALESCE((SELECT full_name FROM users WHERE id = a.user_id), 'System')"
const people = "(SELECT full_name AS name FROM users UNION ALL SELECT 'System')"
/** Each on a line of its own: the words that are sought must stand in one of them. */
const details = `REPLACE(a.details, ',"', CHAR(10))`
/** Few entries have accents, and then more bytes than letters. Of the others, those without the text need no closer look. */
const mayBeFound = '(a.details LIKE ?4 OR OCTET_LENGTH(a.details) > LENGTH(a.details))'
/** An action without a label is titled by its code, with blanks. "_" stands for any letter, so it finds those too. */
const found = `(a.action IN (SELECT value FROM json_each(?2)) OR REPLACE(a.action, '_', ' ') LIKE ?1
  OR a.entity_type LIKE ?1 OR ${userName} IN (SELECT name FROM ${people} WHERE holds_typed(?3, name))
  OR (${mayBeFound} AND holds_typed(?3, ${details})))`

const shown = (search: string) => `audit_logs a WHERE NOT ${routineFailure}${search && ` AND ${found}`}`
const searched = (search: string) =>
  search ? [`%${search}%`, JSON.stringify(actionsTitled(search)), search, roughPattern(search)] : []

/** The actions whose title is found, in either language. */
function actionsTitled(search: string): string[] {
  const isFound = fitFor(search)
  return Object.entries(auditActionLabels)
    .filter(([, titles]) => titles.some(isFound))
    .map(([action]) => action)
}

/** The newest first. */
export function auditEntries(db: Db, { search, pageSize, offset }: Omit<PageQuery, 'page'>): AuditEntry[] {
  const rows = all<Omit<AuditEntry, 'details'> & { details: string | null }>(
    db,
    `SELECT a.id, a.action, a.entity_type AS entityType, a.entity_id AS entityId, a.details, a.created_at AS createdAt,
       ${userName} AS userName
     FROM ${shown(search)} ORDER BY a.id DESC LIMIT ? OFFSET ?`,
    ...searched(search),
    pageSize,
    offset,
  )
  return rows.map((row) => ({ ...row, details: jsonRecord(row.details ?? '') ?? null }))
}

export function auditPage(db: Db, query: PageQuery): Page<AuditEntry> {
  const { search, page, pageSize } = query
  // Without a search no entry has to be read to be counted.
  const count = search
    ? `SELECT COUNT(*) FROM ${shown(search)}`
    : `SELECT (SELECT COUNT(*) FROM audit_logs) - (SELECT COUNT(*) FROM audit_logs WHERE ${routineFailure})`
  const total = value<number>(db, count, ...searched(search)) ?? 0
  // A search that found nothing need not go through the whole log again.
  return { rows: query.offset < total ? auditEntries(db, query) : [], total, page, pageSize }
}
