import {
  type BusinessConfigurationManifest,
  cacheBusinessConfigurationAuthorityV24,
  verifyBusinessConfigurationSignatureV24,
} from '../../auth/managed/configuration.ts'
import type { ManagedStaffContext } from '../../auth/managed/state.ts'
import { isFirstDesktop } from '../../business/desktopAuthority.ts'
import { settledName } from '../../business/settings/sharedName.ts'
import { localId, mapId } from '../../db/globalIds.ts'
import { type Db, tx, value } from '../../db/sql.ts'
import { contentHash } from '../../gateway/fingerprint.ts'
import { hasOutboxEvent } from '../../journal/outbox.ts'
import { canonicalJson } from '../../shared/canonicalJson.ts'
import { pendingStaffBusinessJoinV24 } from '../staff/joinProgress.ts'
import { readDocument } from './check.ts'
import { type BusinessConfigurationSnapshot, refuse, type SharedExpenseCategory } from './document.ts'
import { exportBusinessConfigurationV24 } from './export.ts'
import { baselineOf, configurationState, EDITED_HERE, setConfigurationState } from './state.ts'
import { writeConfiguration, writeCurrencies } from './write.ts'

/** A configuration whose signature has been verified for this business and branch. */
export interface SignedSnapshot extends BusinessConfigurationManifest {
  readonly context: ManagedStaffContext
  readonly signed: unknown
}

export const verified = (context: ManagedStaffContext, signed: unknown): SignedSnapshot => ({
  ...verifyBusinessConfigurationSignatureV24(context, signed),
  context,
  signed,
})

/** Older than what this desktop holds, or something else under the same number. */
export function isRollback(db: Db, { revision, digest }: SignedSnapshot): boolean {
  const held = configurationState(db)
  return revision < held.revision || (revision === held.revision && digest !== held.digest)
}

const named = (document: BusinessConfigurationSnapshot, shop_name: unknown) =>
  ({ ...document, profile: { ...document.profile, shop_name } }) as BusinessConfigurationSnapshot

/**
 * No owner here made a default category that came back at a start, nor an employee's, nor one that another desktop's
 * expense brought.
 */
function cameByItself(db: Db, categoryId: string): boolean {
  const id = localId(db, 'expense_category', categoryId)
  const isOwners = "created_by IN (SELECT id FROM users WHERE role = 'owner')"
  if (!value(db, `SELECT 1 FROM expense_categories WHERE id = ? AND ${isOwners}`, id)) return true
  const first = value<number | null>(db, 'SELECT MIN(id) FROM expenses WHERE category_id = ?', id)
  return !!first && !hasOutboxEvent(db, mapId(db, 'expense', first) ?? '', 'expense.posted')
}

/** Whether the settings were edited here since the baseline. What came by a way of its own is no such edit. */
function hasDrifted(db: Db): boolean {
  const { applied_digest, applied_json } = configurationState(db)
  if (!applied_digest) return false
  let local = exportBusinessConfigurationV24(db)
  if (applied_json) {
    const baseline: BusinessConfigurationSnapshot = JSON.parse(applied_json)
    if (!baseline.taxDelegations) local = { ...local, taxDelegations: undefined }
    if (settledName(db) === local.profile.shop_name) local = named(local, baseline.profile.shop_name)
    const known = new Set(baseline.expenseCategories.map(({ id }) => id))
    // Each comes in use: where one is not, the owner has disabled it. Only the first desktop can share that by itself.
    const isFirst = isFirstDesktop(db)
    const isEdit = ({ id, is_active }: SharedExpenseCategory) =>
      known.has(id) || (isFirst && !is_active) || !cameByItself(db, id)
    const expenseCategories = local.expenseCategories.filter(isEdit)
    local = { ...local, expenseCategories }
  }
  return contentHash(local) !== applied_digest
}

/** Writes all of the snapshot or nothing, whatever was edited here. */
export function adoptSnapshot({ context, signed, revision, body }: SignedSnapshot): void {
  const { db } = context
  const document = readDocument(body)
  tx(db, () => {
    writeConfiguration(db, named(document, settledName(db) ?? document.profile.shop_name), revision)
    cacheBusinessConfigurationAuthorityV24(context, signed)
    // What stands here now is more than the document: disabled categories and earlier tax groups stay.
    const { applied_json, applied_digest } = baselineOf(revision, canonicalJson(exportBusinessConfigurationV24(db)))
    setConfigurationState(db, { ...baselineOf(revision, body), applied_json, applied_digest, last_error: null })
  })
}

/** Takes a newer revision, unless that would write over an edit which the owner has not published. */
export function applyBusinessConfigurationV24(snapshot: SignedSnapshot): void {
  const { context, signed, revision } = snapshot
  const { db } = context
  if (isRollback(db, snapshot)) refuse('revision rollback or conflict')
  const isEdited = hasDrifted(db)
  if (revision === configurationState(db).revision) {
    setConfigurationState(db, { last_error: isEdited ? EDITED_HERE : null })
    cacheBusinessConfigurationAuthorityV24(context, signed)
  } else if (isEdited) refuse('conflict with local Owner draft')
  else adoptSnapshot(snapshot)
}

/** A joining desktop needs the base currency before the first sale arrives, and the products before all the rest. */
export function stageInitialJoinCurrencyV24({ context: { db }, body, digest }: SignedSnapshot): void {
  const { currencies } = readDocument(body)
  if (configurationState(db).revision > 0) return
  if (!pendingStaffBusinessJoinV24(db)) refuse('initial currency staging requires unfinished Join')
  tx(db, () => {
    writeCurrencies(db, currencies)
    setConfigurationState(db, { staged_digest: digest })
  })
}
