/*
 * Assigns one tax group to the whole business, a category, a subcategory or a product. The chosen
 * scope decides which target field shows and which groups policy.choices offers, and saving goes
 * through policy.assign. For a product, the tax now in effect is shown under the form. BulkPanel
 * shares the props and placeOptions.
 */
import type { Subcategory } from '../../../catalog/subcategories.ts'
import type { TaxAssignmentScope } from '../../../shared/tax/policy.ts'
import {
  Button,
  Notice,
  type Option,
  Panel,
  ProductField,
  SelectField,
  toast,
  useAction,
  useFields,
  useSession,
} from '../../kit/index.ts'
import type { Inventory } from '../inventory/useInventory.ts'
import { EffectiveTax } from './EffectiveTax.tsx'
import { taxPolicyTexts as texts } from './policyTexts.ts'
import { type TaxPolicy, useEffectiveTax } from './useTaxPolicy.ts'

export interface AssigningProps {
  readonly policy: TaxPolicy
  /** All that a group can be assigned to. */
  readonly lists: Inventory & { readonly subcategories: readonly Subcategory[] }
}

/** A subcategory's name may stand in several categories. */
export function placeOptions(places: readonly { id: number; name: string; category?: string }[]): Option[] {
  // Option values are strings, so ids are converted here and turned back with Number when they are
  // used. For example, id 7 named Juice in category Drinks becomes "7" with "Drinks · Juice";
  // without a category the label is just "Juice".
  return places.map(({ id, name, category }) => [String(id), category ? `${category} · ${name}` : name])
}

export function AssignmentPanel({ policy, lists }: AssigningProps) {
  const { l, user } = useSession()
  const [run, busy] = useAction()
  // Changing the scope empties target and groupId: an id from one list would mean something else
  // in another, and the groups on offer depend on the scope.
  const { values, field, set } = useFields({ scope: 'product' as TaxAssignmentScope, target: '', groupId: '' })
  const { scope, target, groupId } = values
  // Hooks can't be called conditionally, so 0 stands for no product, both for other scopes and for
  // an empty target, as Number('') is 0.
  const tax = useEffectiveTax(policy, scope === 'product' ? Number(target) : 0)
  // The keys are the scopes themselves, and their order is the order in the scope field. Anyone
  // but the owner is offered only product.
  const names = {
    business: l(...texts.business),
    category: l(...texts.category),
    subcategory: l('Subcategory', 'Icyiciro gito'),
    product: l(...texts.product),
  }
  // Object.entries types its keys as plain strings, hence the cast.
  const scopes = Object.entries(names) as [TaxAssignmentScope, string][]

  const apply = () =>
    run(async () => {
      // The business scope has no target field, so its target stays empty and is sent as 0. The
      // button demands a target for the other scopes.
      await policy.assign(scope, Number(target), groupId)
      toast.success(`${l(...texts.save)} ✓`)
    })
  return (
    <Panel title={l('Assign a tax group', 'Gena itsinda ry’umusoro')}>
      <div className="stack">
        <div className="fields">
          <SelectField
            label={l(...texts.scope)}
            options={scopes.filter(([key]) => user.role === 'owner' || key === 'product')}
            value={scope}
            onChange={(next) => set({ scope: next, target: '', groupId: '' })}
          />
          {scope === 'product' && <ProductField label={names.product} products={lists.products} {...field('target')} />}
          {(scope === 'category' || scope === 'subcategory') && (
            <SelectField
              label={names[scope]}
              options={[['', '—'], ...placeOptions(scope === 'category' ? lists.categories : lists.subcategories)]}
              {...field('target')}
            />
          )}
        </div>
        <div className="tax-choice">
          <SelectField
            label={l(...texts.choose)}
            options={[['', '—'], ...policy.choices(scope)]}
            {...field('groupId')}
          />
          <Button disabled={!groupId || (scope !== 'business' && !target)} busy={busy} onClick={apply}>
            {l(...texts.save)}
          </Button>
        </div>
        {policy.isFirst && user.role === 'owner' && (
          <Notice
            type="warning"
            message={l(
              'Once a tax group is applied, this business can have no second till and no other branch. If all goods have the same VAT, set it in Settings → Taxes & VAT instead.',
              'Iyo itsinda ry’umusoro rimaze gukoreshwa, ubu bucuruzi ntibushobora kugira indi mudasobwa igurishirizwaho cyangwa irindi shami. Niba ibicuruzwa byose bifite TVA imwe, yishyire muri Igenamiterere → Imisoro na TVA.',
            )}
          />
        )}
        {policy.lacksDefault && <p className="muted small">{l(...texts.defaultFirst)}</p>}
        {tax && <EffectiveTax label={`${l(...texts.status)}:`} tax={tax} none={l(...texts.unconfigured)} />}
      </div>
    </Panel>
  )
}
