/*
 * Shows the recipe of one menu item and lets its ingredients be added, replaced or removed before
 * saving. The stored lines and the unsaved edits are kept apart, and the table shows the two
 * merged. Saving reads the recipe again, lays the same edits over that fresh copy and sends the
 * full list. The fields for a new ingredient also live in the editor, not in the form that draws
 * them, so the editor can hold back saving while something is chosen but not yet added.
 */
import { type FormEvent, useState } from 'react'
import { flushSync } from 'react-dom'
import { formatQuantity } from '../../../shared/format/numbers.ts'
import type { Answer } from '../../bridge.ts'
import {
  Badge,
  Button,
  DataTable,
  EmptyState,
  NumberField,
  Panel,
  ProductField,
  SelectField,
  toast,
  useAction,
  useApi,
  useFields,
  useLoad,
  useSession,
  useUnsaved,
} from '../../kit/index.ts'
import { isAbovePrice, type Product } from '../inventory/products.ts'
import { compatibleUnits } from './menuChoices.ts'
import type { MenuItem } from './menuItems.ts'

type RecipeLine = Pick<
  Answer<'menu', 'getRecipe'>['components'][number],
  'ingredientProductId' | 'ingredientName' | 'quantity' | 'unit' | 'stockUnit' | 'isActive'
>

/** What was changed and not yet saved, by ingredient: its new line, or none where it was removed. */
type Changes = ReadonlyMap<number, RecipeLine | undefined>
/**
 * Shared starting value. It stays empty because each edit builds a new map instead of changing the
 * old one.
 */
const unchanged: Changes = new Map()

/**
 * Leaves out each stored line that has an entry in the changes, then appends the entries that
 * still have a line. With stored ingredients 1, 2, 3 and changes for 2 (a new line) and 3 (none),
 * the result is 1, then the new 2. A replaced ingredient therefore moves to the end, and never
 * stands twice.
 */
function withChanges(recipe: readonly RecipeLine[], changes: Changes): RecipeLine[] {
  const kept = recipe.filter(({ ingredientProductId }) => !changes.has(ingredientProductId))
  return [...kept, ...[...changes.values()].filter((line) => line !== undefined)]
}

/** Perhaps meant in kilograms or litres, as the stock is kept: 0.04 g of flour for a loaf. */
const isTiny = ({ quantity, unit, stockUnit }: RecipeLine) =>
  quantity <= 1 && unit !== stockUnit && (unit === 'g' || unit === 'ml')

interface Props {
  readonly item: MenuItem
  /** What can be an ingredient. */
  readonly products: readonly Product[]
  readonly onSaved: () => Promise<void>
}

/** What one serving takes. Saving replaces the whole recipe, so nothing can be changed before it has been read. */
export function RecipeEditor({ item, products, onSaved }: Props) {
  const api = useApi()
  const { t, l } = useSession()
  const [run, busy] = useAction()
  // Used for the first load and again by save, so both work on the same shape of lines.
  const read = async (): Promise<readonly RecipeLine[]> => (await api.menu.getRecipe(item.id)).components
  const { data: stored, show } = useLoad(read, [api, item.id], { retries: true })
  const [changes, setChanges] = useState(unchanged)
  // Undefined until the first read has arrived, which keeps the add fields and the save button
  // off.
  const lines = stored && withChanges(stored, changes)
  const next = useFields(nothingChosen)
  // Only a chosen product counts. A quantity typed without one neither blocks saving nor marks the
  // page as unsaved.
  const hasChosen = next.values.product !== undefined
  useUnsaved(changes.size > 0 || hasChosen)
  /** The last change stands last. */
  const change = (id: number, line?: RecipeLine) =>
    setChanges((old) => new Map([...[...old].filter(([other]) => other !== id), [id, line]]))
  // The edits are dropped only after the back end has taken the recipe, so a failed read or write
  // leaves them in place. An edit made while the save runs survives too: its line is no longer the
  // one that was sent, so its entry stays in the map.
  const save = () =>
    run(async () => {
      // What another window has added since stays in it.
      const components = withChanges(await read(), changes)
      await api.menu.setRecipe({ menuItemId: item.id, components })
      show(components)
      // What was sent is done with: another window may take it back.
      setChanges((now) => new Map([...now].filter(([id, line]) => !changes.has(id) || line !== changes.get(id))))
      toast.success(t('recipeSaved'))
      await onSaved()
    })
  // The save button is also off when the table is empty, so removing the last ingredient can't be
  // saved as an empty recipe. The hint about cost shows only without pending edits, because the
  // item's cost price comes from outside and doesn't follow them.
  return (
    <Panel flush title={t('recipe')} description={t('recipeHelp')}>
      <AddIngredient
        products={products}
        disabled={!lines}
        next={next}
        onAdd={(line) => change(line.ingredientProductId, line)}
      />
      <DataTable
        label={t('recipe')}
        rows={lines}
        rowKey={(line) => line.ingredientProductId}
        columns={[
          {
            title: t('ingredient'),
            cell: (line) => (
              <>
                <span className="strong">{line.ingredientName}</span>{' '}
                {!line.isActive && <Badge tone="warn">{t('archived')}</Badge>}
              </>
            ),
          },
          {
            title: t('recipeQuantity'),
            number: true,
            // 0.04 g of a stock kept in kg gets the badge "g, not kg"; 500 g of it does not, as
            // only quantities up to 1 are questioned.
            cell: (line) => (
              <>
                {formatQuantity(line.quantity)} {line.unit}
                {isTiny(line) && (
                  <div>
                    <Badge tone="warn">
                      {l(`${line.unit}, not ${line.stockUnit}`, `${line.unit}, si ${line.stockUnit}`)}
                    </Badge>
                  </div>
                )}
              </>
            ),
          },
          { title: t('stockUnit'), cell: (line) => line.stockUnit },
          {
            actions: true,
            // Without a line, change records the ingredient as removed. It leaves the table at
            // once but the stored recipe only on saving.
            cell: (line) => (
              <Button look="text danger" onClick={() => change(line.ingredientProductId)}>
                {t('remove')}
              </Button>
            ),
          },
        ]}
        empty={<EmptyState icon="inventory" title={t('recipeEmpty')} />}
      />
      <footer className="panel-foot">
        <p role="status" className="grow muted small">
          {hasChosen
            ? t('addChosenFirst')
            : changes.size === 0 &&
              isAbovePrice(item.costPrice, item.sellingPrice) &&
              l(
                'It costs more than it sells for. Is the cost of an ingredient for another unit, such as a sack?',
                'Igiciro cyo kugitegura kirenze icyo kugurisha. Ese igiciro cyo kurangura cy’ikikigize ni icy’ikindi gipimo?',
              )}
        </p>
        {changes.size > 0 && <Badge tone="warn">{t('notSavedYet')}</Badge>}
        <Button
          look={changes.size > 0 ? 'primary' : 'plain'}
          waitsWhenNew
          disabled={!lines?.length || hasChosen || changes.size === 0}
          busy={busy}
          onClick={save}
        >
          {t('saveRecipe')}
        </Button>
      </footer>
    </Panel>
  )
}

/**
 * The quantity is kept as typed text, so that the field can be empty.
 */
const nothingChosen = { product: undefined as Product | undefined, quantity: '', unit: '' }

interface AddIngredientProps {
  readonly products: readonly Product[]
  readonly disabled: boolean
  /** Its fields. What is chosen there isn't yet in the recipe. */
  readonly next: ReturnType<typeof useFields<typeof nothingChosen>>
  readonly onAdd: (line: RecipeLine) => void
}

function AddIngredient({ products, disabled, next, onAdd }: AddIngredientProps) {
  const { t } = useSession()
  const { values, field, set } = next
  const { product, unit } = values
  // Empty text gives 0 and text that is no number gives NaN. Neither is greater than 0, so the add
  // button stays off for both.
  const quantity = Number(values.quantity)
  const add = (event: FormEvent<HTMLFormElement>) => {
    event.preventDefault()
    if (!product) return
    // The product's own unit becomes the stock unit of the line, while the quantity is in the unit
    // chosen in the form.
    const { id, name, unit: stockUnit, isActive } = product
    const form = event.currentTarget
    // React must have drawn the new line and the emptied fields before the focus and the scrolling
    // below; otherwise they would work on the old layout.
    flushSync(() => {
      onAdd({ ingredientProductId: id, ingredientName: name, quantity, unit, stockUnit, isActive })
      set(nothingChosen)
    })
    // Back to the first field for the next ingredient. Scrolling is left to the step after it.
    form.querySelector('input')?.focus({ preventScroll: true })
    // The new line stands last, above “Save recipe”: in a low window both lie below the fold.
    form.parentElement?.lastElementChild?.scrollIntoView({ block: 'nearest' })
  }
  // Choosing a product also sets the first compatible unit, so a stock in kg starts with g and
  // offers kg as well. Clearing the product clears the unit.
  return (
    <form className="add-ingredient" onSubmit={add}>
      <ProductField
        label={t('ingredient')}
        placeholder={t('selectIngredient')}
        disabled={disabled}
        products={products}
        words={(one) => `${one.name} · ${formatQuantity(one.stockQuantity)} ${one.unit}`}
        value={String(product?.id ?? '')}
        onChange={(_, chosen) => set({ product: chosen, unit: compatibleUnits(chosen?.unit ?? '')[0] ?? '' })}
      />
      <NumberField label={t('quantity')} min={0.001} step={0.001} disabled={disabled} {...field('quantity')} />
      <SelectField
        label={t('unit')}
        disabled={!product}
        options={product ? compatibleUnits(product.unit).map((one) => [one, one]) : [['', '—']]}
        {...field('unit')}
      />
      <Button type="submit" icon="add" disabled={!product || !(quantity > 0)}>
        {t('add')}
      </Button>
    </form>
  )
}
