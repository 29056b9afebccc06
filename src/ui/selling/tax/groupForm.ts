/*
 * Translates between a stored tax group and the form that edits it. groupFormOf fills the form
 * from a group or with defaults, withTreatment gives the fields that change together, and
 * groupDraft checks the form and builds what is sent. Rates are text in percent in the form and
 * whole hundredths of a percent in the draft.
 */
import type { TaxGroupDraft, TaxGroupListing } from '../../../business/tax/groups.ts'
import { FULL_RATE_BPS, type TaxCalculationBase, type TaxTreatment } from '../../../shared/tax/policy.ts'
import { utcTodayIsoDate } from '../../kit/format/dates.ts'

export interface ComponentRow {
  readonly key: number
  readonly name: string
  /** In percent, as typed. */
  readonly rate: string
  readonly base: TaxCalculationBase
}

interface GroupForm {
  /** Empty for a new group. */
  readonly id: string
  readonly name: string
  readonly description: string
  readonly treatment: TaxTreatment
  /** None for a new group until it is chosen: it then follows the prices of now. */
  readonly inclusive: boolean | undefined
  readonly effectiveFrom: string
  readonly effectiveTo: string
  readonly isActive: boolean
  readonly components: readonly ComponentRow[]
}

/**
 * The blank rate is refused by readComponent, so somebody has to type one before the group can be
 * saved.
 */
const firstRow: ComponentRow = { key: 0, name: 'Tax', rate: '', base: 'NET' }

export function groupFormOf(group?: TaxGroupListing): GroupForm {
  // A stored 1650 becomes "16.5". The position in the list serves as the row's key.
  const rows = group?.components.map(({ name, rateBps, base }, key) => ({ key, name, rate: `${rateBps / 100}`, base }))
  return {
    id: group?.id ?? '',
    name: group?.name ?? '',
    description: group?.description ?? '',
    treatment: group?.treatment ?? 'STANDARD_RATED',
    inclusive: group && group.priceMode === 'inclusive',
    effectiveFrom: group?.effectiveFrom ?? utcTodayIsoDate(),
    effectiveTo: group?.effectiveTo ?? '',
    isActive: group?.isActive !== 0,
    components: rows ?? [firstRow],
  }
}

/** Only a standard-rated group has components. */
export function withTreatment(treatment: TaxTreatment): Pick<GroupForm, 'treatment' | 'components'> {
  // Going back to standard-rated starts from the blank row again; rates typed earlier are not
  // kept.
  return { treatment, components: treatment === 'STANDARD_RATED' ? [firstRow] : [] }
}

function readComponent({ name, rate, base }: ComponentRow) {
  // "0.07" gives 7.000000000000001, which the tolerance below accepts as 7. "18.255" gives about
  // 1825.5, half a step from a whole number, and is refused.
  const exact = Number(rate) * 100
  const rateBps = Math.round(exact)
  // Number turns blank text into 0, hence the separate check. Other text becomes NaN, which fails
  // the comparisons.
  const isRate = rate.trim() !== '' && rateBps >= 0 && rateBps <= FULL_RATE_BPS && Math.abs(exact - rateBps) <= 0.00001
  if (!name.trim() || !isRate)
    throw new Error('Enter a valid component name and tax percentage (maximum 2 decimal places)')
  return { name: name.trim(), rateBps, base }
}

/** The form as it is saved: the next revision of the group, or a new one. */
export function groupDraft(form: GroupForm, revised: TaxGroupListing | undefined): TaxGroupDraft {
  // The first invalid row throws, so no draft is built from part of the rows.
  const components = form.components.map(readComponent)
  if (form.treatment === 'STANDARD_RATED' && !components.some(({ rateBps }) => rateBps > 0))
    throw new Error('Standard-rated policies require at least one positive rate')
  return {
    ...(revised && { id: revised.id, expectedRevision: revised.revision }),
    name: form.name.trim(),
    description: form.description.trim(),
    treatment: form.treatment,
    priceMode: form.inclusive ? 'inclusive' : 'exclusive',
    effectiveFrom: form.effectiveFrom,
    effectiveTo: form.effectiveTo || null,
    isActive: form.isActive,
    components,
  }
}
