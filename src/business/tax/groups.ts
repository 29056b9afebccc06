/*
 * Turns an untrusted tax group draft into stored rows and reads groups back with their newest
 * rules. A save trims the names, gives the components fresh ids, checks the combined rules, and
 * only then opens one transaction for the group row, a new revision row, the component rows and
 * the history entry. The group row carries current_revision, which guards a save against stale
 * edits and tells the listing which revision to join. Rules and components go in under a new
 * revision number and are not updated here, so earlier revisions stay readable.
 */
import { randomUUID } from 'node:crypto'
import { sqlTime, utcDateIso } from '../../db/clock.ts'
import { isDateText } from '../../db/localDay.ts'
import { all, type Db, insert, tx, update, value } from '../../db/sql.ts'
import { asNumber, asText } from '../../gateway/input.ts'
import type { Untrusted } from '../../gateway/operation.ts'
import {
  FULL_RATE_BPS,
  MOST_COMPONENTS,
  TAX_TREATMENTS_V24,
  type TaxCalculationBase,
  type TaxComponentRef,
  type TaxPriceMode,
  type TaxTreatment,
} from '../../shared/tax/policy.ts'
import { recordTaxChange } from './history.ts'
import { type TaxHome, taxHome } from './home.ts'

export interface TaxGroupDraft {
  /** A group to revise, or the id of a new one. */
  readonly id?: string
  /**
   * Must equal the stored current_revision when the id is already there; a new group ignores it.
   */
  readonly expectedRevision?: number
  readonly name: string
  readonly description?: string
  readonly treatment: TaxTreatment
  readonly priceMode: TaxPriceMode
  readonly effectiveFrom: string
  /**
   * Absent or null leaves the group without an end; an end on the same day as effectiveFrom is
   * accepted.
   */
  readonly effectiveTo?: string | null
  readonly isActive: boolean
  readonly components: readonly {
    readonly name: string
    readonly description?: string
    readonly rateBps: number
    /**
     * NET_PLUS_PRIOR taxes the net plus the tax of the components before it, so the order of the
     * list changes the amounts. Left out, it becomes NET.
     */
    readonly base?: TaxCalculationBase
  }[]
}

interface CheckedRules {
  readonly treatment: TaxTreatment
  readonly priceMode: TaxPriceMode
  readonly effectiveFrom: string
  readonly effectiveTo?: string | null
  /**
   * Names are left out because nameAndDescription has refused bad ones before these rules are
   * checked.
   */
  readonly components: readonly Omit<TaxComponentRef, 'name'>[]
}

/**
 * Throws at the first broken rule. On return the caller's constant is narrowed to CheckedRules,
 * which is what lets the inserts use its members as typed values.
 */
function validateTaxPolicyDraftV24(draft: Untrusted<CheckedRules>): asserts draft is CheckedRules {
  const { treatment, priceMode, effectiveFrom, effectiveTo, components } = draft
  if (!TAX_TREATMENTS_V24.some((known) => known === treatment)) throw new Error('Unsupported tax treatment')
  if (priceMode !== 'inclusive' && priceMode !== 'exclusive') throw new Error('Unsupported tax price mode')
  const openEnded = effectiveTo === undefined || effectiveTo === null
  // Days compare as text, which follows the calendar because isDay has passed both: from
  // 2024-03-01 to 2024-02-28 is refused.
  if (!isDay(effectiveFrom) || (!openEnded && (!isDay(effectiveTo) || effectiveTo < effectiveFrom)))
    throw new Error('Invalid tax effective dates')
  // A draft whose components were no list arrives here as undefined and is refused.
  if (!Array.isArray(components) || components.length > MOST_COMPONENTS) throw new Error('Invalid tax components')
  const standard = treatment === 'STANDARD_RATED'
  if (!standard && components.length > 0)
    throw new Error('Non-standard tax treatment cannot carry calculated components')
  if (standard && components.length === 0) throw new Error('Standard-rated group requires components')
  const seen = new Set<unknown>()
  for (const component of components) {
    // The empty object lets a null entry fail the identity check below instead of breaking the
    // destructuring.
    const { id, revision, rateBps, base }: Untrusted<TaxComponentRef> = component ?? {}
    if (typeof id !== 'string' || !id || id.length > 128 || !Number.isSafeInteger(revision) || Number(revision) < 1)
      throw new Error('Invalid tax component identity/revision')
    if (seen.has(id)) throw new Error('Duplicate tax component')
    seen.add(id)
    // Zero passes for a single component, and so does FULL_RATE_BPS itself; fractions, NaN and
    // numeric text do not.
    if (!Number.isInteger(rateBps) || Number(rateBps) < 0 || Number(rateBps) > FULL_RATE_BPS)
      throw new Error('Tax component rate outside supported range')
    if (base !== 'NET' && base !== 'NET_PLUS_PRIOR') throw new Error('Unsupported tax component base')
    // takeTaxOut in taxLine.ts finds the net in one division by the summed rates, which holds only
    // when each component taxes the plain net.
    if (base === 'NET_PLUS_PRIOR' && priceMode === 'inclusive')
      throw new Error('Inclusive compound tax requires an approved calculation model')
  }
  // Rates of 0 and 500 pass together, while 0 and 0 are refused: such a group has to say
  // ZERO_RATED instead. calculateTaxLineV24 refuses the same case.
  if (standard && components.every(({ rateBps }) => rateBps === 0))
    throw new Error('Explicit zero-rated treatment is required for zero-only groups')
}

/** The form alone is not enough: 29 February exists in some years only. */
function isDay(value: unknown): value is string {
  if (!isDateText(value)) return false
  const day = new Date(`${value}T00:00:00Z`)
  // A date parser may reject an impossible day or roll it into the next month. The NaN test
  // catches the first; comparing the day written back catches the second, as 2023-02-29 would
  // return as 2023-03-01.
  return !Number.isNaN(day.getTime()) && utcDateIso(day) === value
}

function nameAndDescription(input: Untrusted<{ name: string; description?: string }>, refusal: string) {
  const name = asText(input.name).trim()
  const description = asText(input.description).trim()
  // Lengths are measured after trimming, so a name of blanks counts as empty. The caller's refusal
  // tells whether the group or a component was at fault.
  if (!name || name.length > 120 || description.length > 1000) throw new Error(refusal)
  return { name, description }
}

/** Components are never shared or revised: each revision of a group brings its own. */
function newComponent(draft: Untrusted<TaxGroupDraft['components'][number]> | null) {
  // An id or revision sent with the draft is ignored. Rate and base are only converted here;
  // validateTaxPolicyDraftV24 decides whether they are allowed.
  return {
    id: randomUUID(),
    revision: 1,
    ...nameAndDescription(draft ?? {}, 'Invalid tax component name or description'),
    rateBps: asNumber(draft?.rateBps),
    base: asText(draft?.base ?? 'NET'),
  }
}

export function saveTaxGroupV24(
  db: Db,
  input: Untrusted<TaxGroupDraft>,
  userId: number,
): { id: string; revision: number } {
  const home = taxHome(db)
  // A blank or non-text id gets a new UUID. An id that is given but not found in this business and
  // branch creates a group under that very id.
  const id = (typeof input.id === 'string' && input.id.trim()) || randomUUID()
  const { name, description } = nameAndDescription(input, 'Invalid tax group name or description')
  const components = Array.isArray(input.components) ? input.components.map(newComponent) : undefined
  const rules: Untrusted<CheckedRules> = {
    treatment: input.treatment,
    priceMode: input.priceMode,
    effectiveFrom: input.effectiveFrom,
    effectiveTo: input.effectiveTo,
    components,
  }
  validateTaxPolicyDraftV24(rules)
  // Only a literal true activates the group; a missing flag, 1 or the text 'true' saves it as
  // inactive.
  const active = input.isActive === true

  // The revision is read in the same transaction as the writes that depend on it, and a failure in
  // any insert undoes the whole save.
  return tx(db, () => {
    const current = value<number>(
      db,
      'SELECT current_revision FROM v24_tax_groups WHERE id = ? AND business_id = ? AND branch_id = ?',
      id,
      home.businessId,
      home.branchId,
    )
    // Two people open revision 3 and the first one saves, making it 4. The second still sends 3
    // and is refused, so the newer rules are not overwritten unseen.
    if (current !== undefined && asNumber(input.expectedRevision) !== current)
      throw new Error('Tax group changed; reload before editing')
    // A new group counts from 0 and so gets 1, matching the literal in the insert below; a group
    // at 3 gets 4.
    const revision = (current ?? 0) + 1
    const time = sqlTime()
    if (current === undefined)
      insert(db, 'v24_tax_groups', {
        id,
        business_id: home.businessId,
        branch_id: home.branchId,
        name,
        is_active: active,
        current_revision: 1,
        created_by: userId,
        created_at: time,
        updated_at: time,
      })
    else
      update(db, 'v24_tax_groups', id, {
        name,
        is_active: active,
        current_revision: revision,
        updated_by: userId,
        updated_at: time,
      })
    // The group row is overwritten on each save, so a former name or active flag survives only in
    // the history details, while the rules stay here by revision.
    insert(db, 'v24_tax_group_revisions', {
      group_id: id,
      revision,
      treatment: rules.treatment,
      price_mode: rules.priceMode,
      description,
      effective_from: rules.effectiveFrom,
      effective_to: rules.effectiveTo,
      created_by: userId,
      created_at: time,
    })
    // Positions start at 1 and keep the order of the draft, on which NET_PLUS_PRIOR depends.
    for (const [index, component] of (components ?? []).entries())
      insertComponent(db, home, component, { groupId: id, groupRevision: revision, position: index + 1, userId, time })
    recordTaxChange(db, home, {
      actor: userId,
      action: current === undefined ? 'GROUP_CREATED' : 'GROUP_REVISED',
      type: 'group',
      id,
      from: current,
      to: revision,
      details: { name, treatment: rules.treatment, active },
    })
    return { id, revision }
  })
}

/**
 * Writes the component, its first revision and its place in the group revision. It opens no
 * transaction, relying on the one its caller holds.
 */
function insertComponent(
  db: Db,
  home: TaxHome,
  component: ReturnType<typeof newComponent>,
  member: { groupId: string; groupRevision: number; position: number; userId: number; time: string },
): void {
  insert(db, 'v24_tax_components', {
    id: component.id,
    business_id: home.businessId,
    branch_id: home.branchId,
    code: component.id,
    created_by: member.userId,
    created_at: member.time,
    updated_at: member.time,
  })
  insert(db, 'v24_tax_component_revisions', {
    component_id: component.id,
    revision: component.revision,
    name: component.name,
    description: component.description,
    rate_bps: component.rateBps,
    created_by: member.userId,
    created_at: member.time,
  })
  insert(db, 'v24_tax_group_revision_components', {
    group_id: member.groupId,
    group_revision: member.groupRevision,
    position: member.position,
    component_id: component.id,
    component_revision: component.revision,
    calculation_base: component.base,
  })
}

/**
 * Takes an exact revision, so an older one still yields the components it was saved with. Sorting
 * by position restores the order in which compound tax is worked out.
 */
export function revisionComponents(db: Db, id: string, revision: number): TaxComponentRef[] {
  return all<TaxComponentRef>(
    db,
    `SELECT m.component_id AS id, m.component_revision AS revision, c.name, c.rate_bps AS rateBps, m.calculation_base AS base
     FROM v24_tax_group_revision_components m
     JOIN v24_tax_component_revisions c ON c.component_id = m.component_id AND c.revision = m.component_revision
     WHERE m.group_id = ? AND m.group_revision = ? ORDER BY m.position`,
    id,
    revision,
  )
}

/** A group as its newest revision has it; flags are 0 or 1. */
export interface TaxGroupListing {
  readonly id: string
  readonly name: string
  readonly isActive: number
  /**
   * Saving a group does not touch this flag.
   */
  readonly isDefault: number
  /**
   * What an editor sends back as expectedRevision.
   */
  readonly revision: number
  readonly treatment: TaxTreatment
  readonly priceMode: TaxPriceMode
  readonly effectiveFrom: string
  readonly effectiveTo: string | null
  readonly description: string
  readonly components: readonly TaxComponentRef[]
}

export function listTaxGroupsV24(db: Db): TaxGroupListing[] {
  const home = taxHome(db)
  // Joining on current_revision gives one row per group. Inactive groups are listed too, after the
  // active ones.
  const groups = all<Omit<TaxGroupListing, 'components'>>(
    db,
    `SELECT g.id, g.name, g.is_active AS isActive, g.is_default AS isDefault, g.current_revision AS revision,
       r.treatment, r.price_mode AS priceMode, r.effective_from AS effectiveFrom, r.effective_to AS effectiveTo, r.description
     FROM v24_tax_groups g JOIN v24_tax_group_revisions r ON r.group_id = g.id AND r.revision = g.current_revision
     WHERE g.business_id = ? AND g.branch_id = ?
     ORDER BY g.is_active DESC, g.name COLLATE NOCASE`,
    home.businessId,
    home.branchId,
  )
  return groups.map((group) => ({ ...group, components: revisionComponents(db, group.id, group.revision) }))
}
