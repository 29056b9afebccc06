/*
 * Lists the products with search, filters and pages, and opens the drawer or dialog for adding,
 * editing or pricing one. `useProductList` holds the filters and the paging and is called by the
 * parent, which passes its result back in as `list`. Inside the tab, `task` says which dialog is
 * open and for which product. Changes to a single product go through `run` to the API and then
 * through `reloadProduct`, which brings fresh props to both the table and an open dialog.
 */
import { useMemo, useState } from 'react'
import { dotted } from '../../../shared/format/joined.ts'
import { formatQuantity } from '../../../shared/format/numbers.ts'
import {
  askConfirm,
  Badge,
  Button,
  type Column,
  DataTable,
  EmptyState,
  Menu,
  PaginationBar,
  Panel,
  Select,
  TableToolbar,
  TwoLines,
  toast,
  useAction,
  useApi,
  useFields,
  usePaged,
  useSession,
} from '../../kit/index.ts'
import type { Supplier } from '../purchases/usePurchaseChoices.ts'
import { AddProductDrawer } from './AddProductDrawer.tsx'
import { EditProductDialog } from './EditProductDialog.tsx'
import { ProductPriceDialog } from './ProductPriceDialog.tsx'
import { matchingProducts, type Product, type ProductFilters } from './products.ts'
import type { Inventory } from './useInventory.ts'

/**
 * One shared object rather than a literal at each use: its arrays stay the same between renders,
 * so the memos below don't start anew while the inventory is still undefined.
 */
const nothing: Inventory = { products: [], categories: [] }

/** What the list shows and where it stands: held by the page, so that a look at another tab doesn't lose the place. */
export function useProductList({ products, categories } = nothing) {
  const { values, field } = useFields<ProductFilters>({ search: '', category: '', status: 'active' })
  // One that was renamed or deleted meanwhile would empty the list under "All categories".
  const category = categories.some(({ name }) => name === values.category) ? values.category : ''
  // `matching` depends on the identity of this object, so it is made anew only when a value
  // changes. It carries the checked category, not the one that was picked.
  const filters = useMemo(() => ({ ...values, category }), [values, category])
  const matching = useMemo(() => matchingProducts(products, filters), [products, filters])
  // A page has 25 rows. `filters` is spread rather than the raw values, so the tab reads the same
  // category that the rows were filtered by.
  return { ...filters, field, ...usePaged(matching, 25, filters) }
}

interface Props {
  readonly inventory: Inventory | undefined
  readonly suppliers: readonly Supplier[]
  /**
   * Made by the parent with the hook above, since state held in this component would go when its
   * tab is left.
   */
  readonly list: ReturnType<typeof useProductList>
  readonly reload: () => Promise<void>
  readonly reloadProduct: (id: number) => Promise<void>
}

/**
 * Adding carries no product, so `product` can be read only once `open` is known to be 'edit' or
 * 'price'.
 */
type Task = { readonly open: 'add' } | { readonly open: 'edit' | 'price'; readonly product: Product }

export function ProductsTab({ inventory, suppliers, list, reload, reloadProduct }: Props) {
  const { search, category, field, visible, bar } = list
  const api = useApi()
  const { t, l, money, user, settings } = useSession()
  const { products, categories } = inventory ?? nothing
  const [task, setTask] = useState<Task>()
  const [run, busy] = useAction()
  const close = () => setTask(undefined)
  // Decides what is shown: the cost column, the price as a button and the column of actions appear
  // for the owner alone.
  const isOwner = user.role === 'owner'
  const { showSkuField, showBarcodeField } = settings

  const setActive = ({ id, isActive, stockQuantity, unit }: Product) =>
    run(async () => {
      // The number becomes its opposite as a boolean: 1 is sent as false and archives, 0 is sent
      // as true and brings the product back.
      await api.products.setActive({ productId: id, isActive: !isActive })
      // These goods no longer count in the value of the stock.
      const left = stockQuantity > 0 && `${t('currentStock')}: ${formatQuantity(stockQuantity)} ${unit}`
      // `isActive` is still the state before the call, so a truthy value means that the product
      // has just been archived. With 12 pcs left, the message names them; with no stock, `left` is
      // false.
      toast.success(isActive ? dotted(t('productArchived'), left) : t('productReactivated'))
      await reloadProduct(id)
    })
  const remove = async ({ id, name }: Product) => {
    const agreed = await askConfirm({
      title: name,
      message: t('deleteUnusedProductConfirm'),
      confirmLabel: t('deleteIfUnused'),
      danger: true,
    })
    // The question is asked outside `run`, so the action begins only after a yes. After a no,
    // nothing is sent.
    if (!agreed) return
    await run(async () => {
      // Whether the product is unused isn't checked on this side. If the call fails, neither the
      // success message nor the refresh follows.
      await api.products.deleteUnused({ productId: id })
      toast.success(t('productDeleted'))
      await reloadProduct(id)
    })
  }

  /** Opens at once, for hands that type on, and then shows the product as it is by now: the list may be hours old. */
  const edit = (open: 'edit' | 'price', product: Product) => () => {
    // The refresh isn't awaited: the dialog opens with the clicked product, and `current` hands it
    // the fresh one as soon as `products` has changed.
    setTask({ open, product })
    reloadProduct(product.id)
  }
  // Looks the product up by id on each render. If it has gone from the list meanwhile, the clicked
  // one still serves, so an open dialog doesn't lose its product.
  const current = (product: Product) => products.find(({ id }) => id === product.id) ?? product

  const columns: Column<Product>[] = [
    {
      title: t('productName'),
      cell: ({ name, category, isActive }) => (
        <span className={isActive ? undefined : 'set-aside'}>
          <TwoLines
            title={name}
            detail={isActive ? (category ?? t('uncategorized')) : dotted(t('archived'), category)}
          />
        </span>
      ),
    },
    {
      title: t('itemType'),
      // A shop without raw materials has nothing to tell apart here.
      hidden: !products.some(({ itemType }) => itemType === 'stock'),
      cell: ({ itemType }) => <Badge>{t(itemType === 'stock' ? 'ingredient' : 'retailItem')}</Badge>,
    },
    {
      title: [showSkuField && t('sku'), showBarcodeField && t('barcode')].filter(Boolean).join(' / '),
      hidden: !showSkuField && !showBarcodeField,
      cell: ({ sku, barcode }) => {
        // A code whose field is switched off in the settings becomes false and is filtered out
        // together with missing ones. With both fields on, a cell can show two codes, the SKU
        // first.
        const codes = [showSkuField && sku, showBarcodeField && barcode].filter(Boolean)
        return codes.length > 0
          ? codes.map((code) => (
              <small key={String(code)} className="product-code">
                {code}
              </small>
            ))
          : '—'
      },
    },
    {
      title: t('currentStock'),
      number: true,
      cell: ({ stockQuantity, unit }) => `${formatQuantity(stockQuantity)} ${unit}`,
    },
    { title: t('costPrice'), number: true, hidden: !isOwner, cell: ({ costPrice }) => money(costPrice) },
    {
      title: t('sellingPrice'),
      number: true,
      cell: (product) => {
        // Ingredients aren't sold, so they show a dash instead of a price.
        if (product.itemType === 'stock') return '—'
        const price = money(product.sellingPrice)
        // Others than the owner get plain text, and so does an archived product. The menu in the
        // last column sets the same condition for its price entry.
        if (!isOwner || !product.isActive) return price
        const words = `${t('updatePrice')}: ${price}`
        return (
          <Button
            look="text"
            className="price"
            aria-label={words}
            title={t('updatePrice')}
            onClick={edit('price', product)}
          >
            {price}
          </Button>
        )
      },
    },
    {
      title: t('supplier'),
      hidden: !products.some(({ preferredSupplier }) => preferredSupplier),
      cell: ({ preferredSupplier }) => (preferredSupplier ? <small>{preferredSupplier}</small> : '—'),
    },
    {
      actions: true,
      hidden: !isOwner,
      // Both entries that change the product at once are disabled while an action runs, so a
      // second click can't start another one. Editing stays possible, as it only opens a dialog.
      cell: (product) => (
        <>
          <Button look="text" onClick={edit('edit', product)}>
            {t('edit')}
          </Button>
          <Menu label={l('More', 'Ibindi')}>
            {product.itemType === 'retail' && product.isActive === 1 && (
              <Button look="text" onClick={edit('price', product)}>
                {t('updatePrice')}
              </Button>
            )}
            <Button look="text" disabled={busy} onClick={() => setActive(product)}>
              {t(product.isActive ? 'archive' : 'reactivate')}
            </Button>
            <Button look="text danger" disabled={busy} onClick={() => remove(product)}>
              {t('deleteIfUnused')}
            </Button>
          </Menu>
        </>
      ),
    },
  ]

  // The category select sets `value` after the spread, so the checked category wins over the raw
  // one. The table gets undefined as its rows until the inventory is there, which differs from an
  // empty list. When no rows match, the text depends on whether there are products at all: a
  // filter that finds nothing gets a search hint, an empty shop the button to add one. As `task`
  // holds one thing at a time, two dialogs can't be open together.
  return (
    <div className="product-list">
      <Panel fill>
        <TableToolbar placeholder={t('searchProducts')} search={search} onSearch={field('search').onChange}>
          <Select
            aria-label={t('category')}
            options={[['', t('allCategories')], ...categories.map(({ name }) => [name, name] as const)]}
            {...field('category')}
            value={category}
          />
          <Select
            aria-label={t('status')}
            options={[
              ['active', t('active')],
              ['inactive', t('archived')],
              ['all', t('all')],
            ]}
            {...field('status')}
          />
          <Button look="primary" icon="add" className="end" onClick={() => setTask({ open: 'add' })}>
            {t('addProduct')}
          </Button>
        </TableToolbar>
        <DataTable
          label={t('products')}
          columns={columns}
          rows={inventory && visible}
          rowKey={({ id }) => id}
          empty={
            products.length > 0 ? (
              <EmptyState icon="search" title={t('noMatchingRows')} />
            ) : (
              <EmptyState
                title={t('noProductsYet')}
                action={<Button onClick={() => setTask({ open: 'add' })}>{t('addProduct')}</Button>}
              />
            )
          }
        />
        {visible.length > 0 && <PaginationBar {...bar} />}
      </Panel>
      {task?.open === 'add' && (
        <AddProductDrawer
          products={products}
          categories={categories}
          suppliers={suppliers}
          onClose={close}
          onAdded={reloadProduct}
          reload={reload}
        />
      )}
      {task?.open === 'edit' && (
        <EditProductDialog
          product={current(task.product)}
          products={products}
          categories={categories}
          suppliers={suppliers}
          onClose={close}
          reload={reloadProduct}
        />
      )}
      {task?.open === 'price' && (
        <ProductPriceDialog product={current(task.product)} onClose={close} reload={reloadProduct} />
      )}
    </div>
  )
}
