/*
 * Shows the menu as a searchable list beside the item chosen from it, with that item's recipe,
 * price and archiving. The page loads the items once and hands its reload to the panels, which
 * call it after a save; the chosen item is looked up by id in the latest list, so one reload
 * renews both sides. Search and status narrow the loaded items here, and the result is then split
 * into pages. The dialog for adding and editing gets a wider reload, because it can change the
 * categories too.
 */
import './restaurant.css'
import { useMemo, useState } from 'react'
import {
  Badge,
  Button,
  EmptyState,
  Facts,
  Kept,
  Page,
  PaginationBar,
  Panel,
  Register,
  RegisterRows,
  Select,
  type Session,
  TableToolbar,
  toast,
  useAction,
  useApi,
  useFields,
  useLoad,
  usePaged,
  useSession,
} from '../../kit/index.ts'
import { MenuItemDialog } from './MenuItemDialog.tsx'
import { MenuPricePanel } from './MenuPricePanel.tsx'
import { type MenuFilters, type MenuItem, matchingItems, preparationText, servingsText } from './menuItems.ts'
import { RecipeEditor } from './RecipeEditor.tsx'

/** Where the owner keeps what the kitchen and the bar sell: items, recipes and prices. */
export function MenuPage() {
  const api = useApi()
  const session = useSession()
  const { t, l } = session
  const { data: items, reload } = useLoad(() => api.menu.list(), [api])
  // Once a visit: nothing here changes the stock, and a large shop's list takes a moment.
  const { data: products } = useLoad(() => api.products.list({}), [api])
  // Archived products aren't offered to the recipe editor. The fallback stands inside the memo, so
  // the editor gets one and the same empty array until the products arrive, not a fresh one at
  // each render.
  const ingredients = useMemo(() => products?.filter(({ isActive }) => isActive) ?? [], [products])
  const categories = useLoad(() => api.categories.list(), [api])
  // Loads both lists side by side and drops their results, as the dialog expects a promise of
  // nothing.
  const reloadAll = async () => void (await Promise.all([reload(), categories.reload()]))

  const { values: filters, field } = useFields<MenuFilters>({ search: '', status: 'active' })
  // Before the first answer the filter works on an empty list, so the code below can read
  // matching.length without a check.
  const matching = useMemo(() => matchingItems(items ?? [], filters), [items, filters])
  const { visible, bar } = usePaged(matching, 25, filters)
  // An id and not the item itself, since a reload brings new objects. After a creation it is set
  // before the list holds the item, and the empty panel shows until the reload is through.
  const [chosenId, setChosenId] = useState<number>()
  // Undefined means that no dialog is open. For 'edit' the dialog takes the chosen item, so that
  // task is set from the item's own head.
  const [task, setTask] = useState<'add' | 'edit'>()
  // Searched among the loaded items and not the matching ones: an item stays open on the right
  // when the filters hide it from the list, so one just archived can be reactivated there.
  const chosen = items?.find(({ id }) => id === chosenId)
  // The reload isn't awaited: the item shows at once as it was last loaded, and the fresh one
  // takes its place when it arrives.
  const choose = (id: number) => {
    setChosenId(id)
    // Prices are decided by what stands here, and the list may be hours old.
    reload()
  }
  // The rows stay undefined until the items are loaded, which keeps waiting apart from an empty
  // result. An archived item loses its recipe editor but keeps its price panel. The dialog waits
  // for the categories. Its newest item is the one with the highest id, found with toSorted, which
  // leaves the loaded list in its order.
  return (
    <Page
      eyebrow={t('ownerOnly')}
      title={t('menu')}
      subtitle={t('menuSubtitle')}
      actions={
        <Button look="primary" icon="add" onClick={() => setTask('add')}>
          {t('addMenuItem')}
        </Button>
      }
    >
      <Register
        list={
          <Panel fill title={t('menuItems')} actions={items && <Badge>{matching.length}</Badge>}>
            <TableToolbar search={filters.search} onSearch={field('search').onChange} placeholder={t('searchMenu')}>
              <Select
                aria-label={t('status')}
                {...field('status')}
                options={[
                  ['active', t('active')],
                  ['inactive', t('archived')],
                  ['all', t('all')],
                ]}
              />
            </TableToolbar>
            <RegisterRows
              label={t('menuItems')}
              rows={items && visible}
              chosen={chosenId}
              onChoose={choose}
              show={(item) => asRow(item, session)}
              empty={<EmptyState icon="menu" title={t('noMenuItems')} />}
            />
            {matching.length > 10 && <PaginationBar {...bar} />}
          </Panel>
        }
      >
        {chosen ? (
          // Anew for each item, so that one item's recipe or price is never saved onto another.
          <Kept shown={String(chosen.id)}>
            <div className="stack">
              <ItemHead item={chosen} onEdit={() => setTask('edit')} onChanged={reload} />
              {chosen.isActive === 1 && <RecipeEditor item={chosen} products={ingredients} onSaved={reload} />}
              <MenuPricePanel item={chosen} onSaved={reload} />
            </div>
          </Kept>
        ) : (
          <Panel fill>
            <EmptyState
              icon="kitchen"
              title={l('Select a menu item', 'Hitamo ikiri kuri menu')}
              description={t('menuItemHelp')}
            />
          </Panel>
        )}
      </Register>
      {task && categories.data && (
        <MenuItemDialog
          item={task === 'edit' ? chosen : undefined}
          newest={items?.toSorted((one, other) => other.id - one.id)[0]}
          categories={categories.data}
          reload={reloadAll}
          onClose={() => setTask(undefined)}
          onCreated={setChosenId}
        />
      )}
    </Page>
  )
}

/**
 * Turns an item into the texts of one row. isActive is a number, so it is compared with 1 for the
 * badge: the result is then false for an archived item, where a bare 0 would be printed by React.
 */
function asRow(item: MenuItem, session: Session) {
  const { t, money } = session
  return {
    title: item.name,
    figure: money(item.sellingPrice),
    detail: [
      item.category ?? t('uncategorized'),
      item.preparationStation,
      preparationText(item, session),
      `${item.recipeCount} ${t('ingredients')}`,
      t(item.isActive ? 'active' : 'archived'),
    ].join(' · '),
    state: item.isActive === 1 && <Badge tone={item.available ? 'good' : 'warn'}>{servingsText(item, session)}</Badge>,
    dimmed: !item.isActive,
  }
}

interface ItemHeadProps {
  readonly item: MenuItem
  readonly onEdit: () => void
  /**
   * Awaited inside the action, so that archiving counts as finished when the list has been loaded
   * anew.
   */
  readonly onChanged: () => Promise<void>
}

function ItemHead({ item, onEdit, onChanged }: ItemHeadProps) {
  const api = useApi()
  const session = useSession()
  const { t, l, money } = session
  const [run, busy] = useAction()
  // The item is the one from the render in which the button was pressed, so after the call it
  // still tells the old state: isActive 1 leads to the message that it was archived.
  const toggle = () =>
    run(async () => {
      // The negation also makes a boolean of the number: 1 is sent as false, 0 as true.
      await api.menu.setActive({ menuItemId: item.id, isActive: !item.isActive })
      toast.success(t(item.isActive ? 'menuItemArchived' : 'menuItemReactivated'))
      await onChanged()
    })
  // Cost and margin come with the item and are merely formatted here, so they change when the
  // page's list is reloaded.
  return (
    <section className="panel record-head" aria-label={item.name}>
      <header>
        <div>
          <h2>
            {item.name} {!item.isActive && <Badge>{t('archived')}</Badge>}
          </h2>
        </div>
        <div className="row">
          <Button onClick={onEdit}>{t('edit')}</Button>
          <Button waitsWhenNew busy={busy} onClick={toggle}>
            {t(item.isActive ? 'archive' : 'reactivate')}
          </Button>
        </div>
      </header>
      <Facts
        rows={[
          [t('estimatedCost'), money(item.costPrice)],
          [t('estimatedMargin'), money(item.margin)],
          [l('Preparation', 'Uko bitegurwa'), preparationText(item, session)],
        ]}
      />
    </section>
  )
}
