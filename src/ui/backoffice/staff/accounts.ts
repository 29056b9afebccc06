import { type UserRole, userRoles } from '../../../shared/roles.ts'
import type { Answer } from '../../bridge.ts'
import type { Translate } from '../../text/index.ts'

export type Account = Answer<'users', 'list'>[number]

export interface AccountFilters {
  readonly search: string
  readonly role: UserRole | ''
  readonly status: 'active' | 'disabled' | ''
}

export function matchingAccounts(accounts: readonly Account[], { search, role, status }: AccountFilters): Account[] {
  const wanted = search.toLowerCase()
  return accounts.filter(
    (account) =>
      `${account.fullName} ${account.username}`.toLowerCase().includes(wanted) &&
      (!role || account.role === role) &&
      (!status || (status === 'active') === (account.isActive === 1)),
  )
}

export function roleOptions(t: Translate, roles: readonly UserRole[] = userRoles) {
  return roles.map((role) => [role, t(role)] as const)
}
