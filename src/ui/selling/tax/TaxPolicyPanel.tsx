/*
 * Lays out the management of tax groups: the editor of groups, their assignment, delegation and
 * bulk assignment. One policy object is loaded here and handed to the panels that need it, so a
 * reload started by one of them reaches the others too. What is shown depends on the user's role
 * and on the loaded permissions.
 */
import './tax.css'
import { Notice, PageErrorProvider, useApi, useLoad, usePageError, useSession } from '../../kit/index.ts'
import type { Inventory } from '../inventory/useInventory.ts'
import { AssignmentPanel } from './AssignmentPanel.tsx'
import { BulkPanel } from './BulkPanel.tsx'
import { DelegationPanel } from './DelegationPanel.tsx'
import { GroupEditor } from './GroupEditor.tsx'
import { taxPolicyTexts } from './policyTexts.ts'
import { useTaxPolicy } from './useTaxPolicy.ts'

interface Props {
  readonly inventory: Inventory | undefined
}

/**
 * Stands in while the caller has no inventory yet, so that the panels get empty lists instead of
 * undefined.
 */
const nothing: Inventory = { products: [], categories: [] }

/** Tax groups and what they are assigned to. Its failures stay on its own error line. */
export function TaxPolicyPanel(props: Props) {
  return (
    <PageErrorProvider>
      <TaxSections {...props} />
    </PageErrorProvider>
  )
}

function TaxSections({ inventory = nothing }: Props) {
  const api = useApi()
  const { l, user } = useSession()
  const { error } = usePageError()
  const policy = useTaxPolicy()
  const { data: subcategories = [] } = useLoad(() => api.subcategories.list({}), [api])
  // Products and categories come from the caller; only the subcategories are loaded here.
  const lists = { ...inventory, subcategories }
  // The role opens the group editor and delegation. Bulk assignment goes by policy.may instead, so
  // it can also appear for somebody who is not the owner.
  const isOwner = user.role === 'owner'
  const title = l(...taxPolicyTexts.title)
  return (
    <section className="tax-policy" aria-label={title}>
      <header>
        <h2>{title}</h2>
        <p>{l(...taxPolicyTexts.subtitle)}</p>
        <p className="muted small">
          {l(
            'Structured product taxes are local-only until Corvanet policy synchronization is approved and verified. Existing legacy tax profiles remain available.',
            'Iyi misoro y’ibicuruzwa ikora kuri mudasobwa imwe gusa kugeza uburyo bwo guhuza imisoro ku bikoresho byinshi bwemejwe.',
          )}
        </p>
      </header>
      <Notice message={error} />
      <div className="tax-sections">
        {isOwner && <GroupEditor policy={policy} />}
        <div className="tax-column">
          <AssignmentPanel policy={policy} lists={lists} />
          {isOwner && <DelegationPanel />}
        </div>
      </div>
      {policy.may?.bulkAssign && <BulkPanel policy={policy} lists={lists} />}
    </section>
  )
}
