import type { TaxGroupListing } from '../../../business/tax/groups.ts'
import { spaced } from '../../../shared/format/spaced.ts'
import type { TaxAssignmentScope } from '../../../shared/tax/policy.ts'
import { todayIsoDate } from '../../kit/format/dates.ts'
import { type Option, useApi, useLoad } from '../../kit/index.ts'

export type TaxPolicy = ReturnType<typeof useTaxPolicy>

function groupOptions(groups: readonly TaxGroupListing[]): Option[] {
  return groups
    .filter(({ isActive }) => isActive)
    .map(({ id, name, treatment }) => [id, `${name} · ${spaced(treatment)}`])
}

/** The tax groups, where they are assigned, and what the signed-in user may do with them. */
export function useTaxPolicy() {
  const api = useApi()
  const { data, reload } = useLoad(
    () => Promise.all([api.taxPolicy.groups(), api.taxPolicy.assignments(), api.taxPolicy.myPermissions()]),
    [api],
  )
  const [groups = [], assignments = [], may] = data ?? []
  const assigned = (scope: TaxAssignmentScope, scopeId: number) =>
    assignments.find((assignment) => assignment.scope === scope && assignment.scopeId === scopeId)
  /** Also a refusal reloads: where somebody else was first, the next try starts from their change. */
  const assign = (scope: TaxAssignmentScope, scopeId: number, groupId: string) =>
    api.taxPolicy
      .assign({ scope, scopeId, groupId, expectedRevision: assigned(scope, scopeId)?.revision ?? 0 })
      .finally(reload)
  // As soon as any group is given, a product without one can't be sold. So the first is given to all goods.
  const isFirst = data?.[1].length === 0
  const all = groupOptions(groups)
  return {
    loaded: data,
    groups,
    may,
    isFirst,
    /** The groups that can be given to it. */
    choices: (scope: TaxAssignmentScope) => (isFirst && scope !== 'business' ? [] : all),
    lacksDefault: isFirst && all.length > 0,
    assigned,
    assign,
    reload,
  }
}

/** The policy under which a product is sold today, asked again whenever groups or assignments were. */
export function useEffectiveTax(policy: TaxPolicy, productId: number) {
  const api = useApi()
  const { data } = useLoad(
    async () =>
      productId > 0 &&
      policy.loaded && { productId, tax: await api.taxPolicy.effective({ productId, atDate: todayIsoDate() }) },
    [productId, policy.loaded],
  )
  return data && data.productId === productId ? data.tax : undefined
}
