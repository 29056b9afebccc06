/*
 * Assigns a tax group to many products, or clears their own assignments, in two steps. The filter
 * is sent for a preview, whose answer shows the counts and the first changes; confirming sends the
 * same selection again with the preview's digest. The id of the run that comes back is kept, so
 * that the owner can reverse that batch. Both applying and reversing drop the preview and reload
 * the policy.
 */
import { useState } from 'react'
import type { BulkTaxPreview, BulkTaxSelection } from '../../../business/tax/bulkChanges.ts'
import {
  Button,
  Checkbox,
  Field,
  Panel,
  SelectField,
  TwoLines,
  toast,
  useAction,
  useApi,
  useFields,
  useSession,
} from '../../kit/index.ts'
import { type AssigningProps, placeOptions } from './AssignmentPanel.tsx'
import { taxPolicyTexts as texts } from './policyTexts.ts'

/**
 * Limits the listed changes, not the applied ones. With 30 products affected, at most 12 are
 * listed and a note follows; with exactly 12 there is no note. The note's text spells out the
 * number too, so the two must change together.
 */
const SHOWN_CHANGES = 12

const emptyFilter = {
  operation: 'assign' as 'assign' | 'clear',
  groupId: '',
  categoryId: '',
  subcategoryId: '',
  search: '',
  preserveExceptions: true,
}

/**
 * Turns the form's strings into a request. Empty filters are left out rather than sent as empty,
 * because spreading false or '' adds no property. Category "5" with no subcategory and no search
 * gives categoryId 5 and neither of the other two. A group goes along only when assigning.
 */
function selectionOf(filter: typeof emptyFilter): BulkTaxSelection {
  const { operation, groupId, categoryId, subcategoryId, search, preserveExceptions } = filter
  return {
    operation,
    preserveExceptions,
    ...(operation === 'assign' && { groupId }),
    ...(categoryId && { categoryId: Number(categoryId) }),
    ...(subcategoryId && { subcategoryId: Number(subcategoryId) }),
    ...(search && { search }),
  }
}

/** Many products at once: preview, confirm, and for the owner a way back. */
export function BulkPanel({ policy, lists }: AssigningProps) {
  const api = useApi()
  const { l, user } = useSession()
  const [run, busy] = useAction()
  const { values: filter, field, set } = useFields(emptyFilter)
  // Keeps the filter object itself beside the answer, because the check below compares by
  // identity. Going back to earlier values by hand therefore still calls for a new preview.
  const [previewed, setPreviewed] = useState<{ readonly filter: object; readonly answer: BulkTaxPreview }>()
  // Only the latest run can be reversed from here, and only while the panel stays mounted, since
  // its id is held nowhere else in this component.
  const [lastRun, setLastRun] = useState<string>()
  // A preview counts only for the very selection that it was made for, also when it answers after a change.
  const preview = previewed?.filter === filter ? previewed.answer : undefined
  // The preview button's condition depends on this: assigning needs a group, while clearing needs
  // preserveExceptions to be off. Switching the operation sets that tick to fit, on for assign and
  // off for clear.
  const assigns = filter.operation === 'assign'
  // What is added later goes by its place, to which only the owner can assign a group. A filtered name has none.
  const subcategory = lists.subcategories.find(({ id }) => id === Number(filter.subcategoryId))
  // A chosen subcategory settles the category even if none was picked. With neither chosen this is
  // 0, which below means all categories.
  const categoryId = subcategory?.categoryId ?? Number(filter.categoryId)
  // Looks from the narrowest place to the widest, and the first assignment found wins. If the
  // subcategory has none but its category has one, the business's group isn't considered.
  const laterRule = (category: number) =>
    policy.assigned('subcategory', Number(filter.subcategoryId)) ??
    policy.assigned('category', category) ??
    policy.assigned('business', 0)
  // One category whose rule leads to another group is enough for lacksLater. With nothing chosen,
  // each category is checked.
  const places = lists.categories.filter(({ id }) => !categoryId || id === categoryId)
  const lacksLater = places.some(({ id }) => laterRule(id)?.groupId !== filter.groupId)
  // A category's group also goes to its menu items, which a bulk change leaves alone.
  const concernsMenu = !subcategory && places.some(({ inventoryCount, menuCount }) => inventoryCount && menuCount)
  // Narrowed to the picked category. Picking another category also clears the subcategory, or a
  // hidden choice from the old category would stay in the filter.
  const subcategories = lists.subcategories.filter(
    ({ categoryId }) => !filter.categoryId || categoryId === Number(filter.categoryId),
  )

  // Request and stored filter come from the same render, so fields changed while the answer is on
  // its way can't attach it to the wrong selection.
  const ask = () =>
    run(async () => setPreviewed({ filter, answer: await api.taxPolicy.previewBulk(selectionOf(filter)) }))
  // Reachable only while the preview matches the filter, so the selection sent is the one that the
  // digest was given for.
  const apply = ({ digest }: BulkTaxPreview) =>
    run(async () => {
      const { runId, affected } = await api.taxPolicy.applyBulk({ ...selectionOf(filter), digest, confirmed: true })
      // Set before the reload, so the way back is kept even if reloading fails.
      setLastRun(runId)
      await done(`Updated ${affected} products`)
    })
  const reverse = (runId: string) =>
    run(async () => {
      await api.taxPolicy.reverseBulk({ runId })
      // The batch is undone, so its button has to go.
      setLastRun(undefined)
      await done('Bulk assignment reversed')
    })
  // Shared ending of apply and reverse. The old preview goes first, as its counts no longer hold
  // after the change. The reload's promise is returned so that the action lasts until the policy
  // is fresh.
  const done = (message: string) => {
    setPreviewed(undefined)
    toast.success(message)
    return policy.reload()
  }
  return (
    <Panel title={l('Bulk tax assignment', 'Imisoro y’ibicuruzwa byinshi')}>
      <div className="stack">
        <div className="fields three">
          <SelectField
            label={l(...texts.category)}
            options={[['', 'All active products'], ...placeOptions(lists.categories)]}
            value={filter.categoryId}
            onChange={(categoryId) => set({ categoryId, subcategoryId: '' })}
          />
          <SelectField
            label={l('Subcategory', 'Icyiciro gito')}
            options={[['', 'All subcategories'], ...placeOptions(subcategories)]}
            {...field('subcategoryId')}
          />
          <Field
            label="Filter product names"
            placeholder="Optional product filter"
            maxLength={60}
            {...field('search')}
          />
          <SelectField
            label={l('Operation', 'Igikorwa')}
            options={[
              ['assign', 'Assign approved tax group'],
              ['clear', 'Remove explicit assignment (inherit)'],
            ]}
            value={filter.operation}
            onChange={(operation) => set({ operation, preserveExceptions: operation === 'assign' })}
          />
          {assigns && (
            <SelectField
              label={l(...texts.choose)}
              options={[['', '—'], ...policy.choices('product')]}
              {...field('groupId')}
            />
          )}
          <div className="level">
            <Checkbox label="Preserve product exceptions" {...field('preserveExceptions')} />
          </div>
        </div>
        {preview && <Changes preview={preview} policy={policy} lists={lists} />}
        {preview && assigns && !filter.search && lacksLater && !concernsMenu && user.role === 'owner' && (
          <p className="small">
            {l(
              `This doesn’t concern products that are added later. For those too, assign the group to their ${subcategory ? 'subcategory' : 'category'} above.`,
              `Ibi ntibireba ibicuruzwa bizongerwamo nyuma. Kugira ngo na byo bihabwe iri tsinda, rihe icyiciro ${subcategory ? 'gito ' : ''}cyabyo hejuru.`,
            )}
          </p>
        )}
        <div className="tax-foot">
          {lastRun && user.role === 'owner' && (
            <Button icon="restore" disabled={busy} onClick={() => reverse(lastRun)}>
              Reverse this batch
            </Button>
          )}
          <Button disabled={busy || (assigns ? !filter.groupId : filter.preserveExceptions)} onClick={ask}>
            Preview bulk change
          </Button>
          {preview && (
            <Button look="primary" disabled={preview.affected === 0} busy={busy} onClick={() => apply(preview)}>
              Confirm and apply ({preview.affected})
            </Button>
          )}
        </div>
      </div>
    </Panel>
  )
}

/**
 * Lists the first changes by name and gives the counts for the whole selection. Names are looked
 * up in the loaded groups and products, with a general text where an id isn't found there.
 */
function Changes({ preview, policy, lists }: AssigningProps & { readonly preview: BulkTaxPreview }) {
  const { l } = useSession()
  const groupName = (wanted: string) => policy.groups.find(({ id }) => id === wanted)?.name
  const changes = preview.firstChanges.slice(0, SHOWN_CHANGES).map(({ productId, before, after }) => {
    // An empty before means that the product had no group of its own. An id that isn't among the
    // loaded groups still shows that there was one.
    const from = before ? (groupName(before) ?? 'Previously assigned') : 'Inherited policy'
    // The marker isn't a group id, so it has to be caught before the lookup, or clearing would
    // read as "Assigned group".
    const to = after === '__INHERIT__' ? 'Inherit category' : (groupName(after) ?? 'Assigned group')
    const name = lists.products.find(({ id }) => id === productId)?.name ?? `Product #${productId}`
    return <TwoLines key={productId} title={name} detail={`${from} → ${to}`} />
  })
  return (
    <div className="bulk-preview" role="status">
      <TwoLines
        title={`${preview.affected} of ${preview.totalExamined} products affected`}
        detail={`${preview.exceptionsProtected} exceptions preserved · ${preview.unchanged} unchanged`}
      />
      {changes.length > 0 && (
        <>
          <p className="muted small">{l('Preview of affected products', 'Ibyahinduka (icyitegererezo)')}</p>
          <div className="fields three">{changes}</div>
        </>
      )}
      {preview.affected > SHOWN_CHANGES && (
        <p className="muted small">
          Showing the first 12 changes. All affected products use the same preview hash before confirmation.
        </p>
      )}
    </div>
  )
}
