/*
 * Holds what the staff page and its dialogs share: the account type, taken from the answer of the
 * list operation, the filtering, the till warning and the role options.
 */
import { type UserRole, userRoles } from '../../../shared/roles.ts'
import { searchIn } from '../../../shared/textSearch.ts'
import type { Answer } from '../../bridge.ts'
import type { Translate } from '../../text/index.ts'
import type { Bilingual } from '../../text/texts.ts'

export type Account = Answer<'users', 'list'>[number]

export interface AccountFilters {
  readonly search: string
  readonly role: UserRole | ''
  readonly status: 'active' | 'disabled' | ''
}

const search = searchIn<Account>(({ fullName, username }) => [fullName, username])

/**
 * An empty role or status lets all pass. With status 'disabled' an account whose isActive is 0
 * stays: both comparisons are false, hence equal. The text search runs last, on what is left.
 */
export function matchingAccounts(accounts: readonly Account[], filters: AccountFilters): Account[] {
  const { role, status } = filters
  const wanted = accounts.filter(
    (account) => (!role || account.role === role) && (!status || (status === 'active') === (account.isActive === 1)),
  )
  return search(wanted, filters.search).flat()
}

/** Whether one is open isn't known here: it may be on another computer. */
export const tillWarning: Bilingual = [
  'Nobody else can close this person’s till: if it is open, have it closed first.',
  'Nta wundi ushobora gufunga shift ye: niba ifunguye, banza usabe ko ayifunga.',
]

/**
 * Pairs of stored value and translated label, as the selects take them. Callers may pass fewer
 * roles.
 */
export function roleOptions(t: Translate, roles: readonly UserRole[] = userRoles) {
  return roles.map((role) => [role, t(role)] as const)
}
