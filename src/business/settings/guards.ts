/*
 * Refuses operations whose feature the business has not enabled. Each settings guard reads the
 * settings anew, throws when the feature is off or the business is not yet set up, and otherwise
 * returns the settings so that its caller need not read them again. The constants at the end wrap
 * these guards as operation checks, where only the throw matters and the result is dropped.
 */
import { type Db, get } from '../../db/sql.ts'
import type { Check } from '../../gateway/operation.ts'
import { type BusinessSettings, getSettings } from './record.ts'

/**
 * These names are also the prefixes of the settings: 'tenders' leads to tendersEnabled and
 * tendersCreateEnabled.
 */
type Workflow = 'quotations' | 'tenders'
const titles = { quotations: 'Quotations', tenders: 'Tenders' }

export function requireBusinessWorkflow(db: Db, kind: Workflow): BusinessSettings {
  const settings = getSettings(db)
  if (!settings?.[`${kind}Enabled`]) throw new Error(`${titles[kind]} are not enabled for this business profile`)
  return settings
}

/**
 * Stricter than requireBusinessWorkflow: a business with old quotations whose profile no longer
 * covers them may still open them, but is refused here.
 */
function requireBusinessWorkflowCreation(db: Db, kind: Workflow): BusinessSettings {
  const settings = getSettings(db)
  if (!settings?.[`${kind}CreateEnabled`]) throw new Error(`New ${kind} are not enabled for this business profile`)
  return settings
}

function requireDebtsEnabled(db: Db): BusinessSettings {
  const settings = getSettings(db)
  if (!settings?.debtsEnabled) throw new Error('Debts / Amadeni are disabled by the Owner in Settings')
  return settings
}

export function requireMenuMode(db: Db): BusinessSettings {
  const settings = getSettings(db)
  // Every business type other than 'retail' has a menu.
  if (!settings || settings.businessType === 'retail')
    throw new Error('Menu is not enabled for the current business mode')
  return settings
}

/**
 * Until all has arrived, a computer that has joined a business would charge old prices and no tax, and publish the
 * settings of an empty shop.
 */
export function requireArrivedBusiness(db: Db): void {
  // A computer with no row here passes, as does one whose stage is 'ready'.
  if (get(db, "SELECT 1 FROM staff_join_progress_v24 WHERE stage <> 'ready'"))
    throw new Error('The first download of this business is not finished')
}

/** The same guards as checks of an operation. */
export const quotationsOn: Check = ({ db }) => void requireBusinessWorkflow(db, 'quotations')
export const tendersOn: Check = ({ db }) => void requireBusinessWorkflow(db, 'tenders')
export const newQuotations: Check = ({ db }) => void requireBusinessWorkflowCreation(db, 'quotations')
export const newTenders: Check = ({ db }) => void requireBusinessWorkflowCreation(db, 'tenders')
export const debtsOn: Check = ({ db }) => void requireDebtsEnabled(db)
export const menuMode: Check = ({ db }) => void requireMenuMode(db)
