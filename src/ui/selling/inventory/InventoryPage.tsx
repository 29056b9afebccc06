import './inventory.css'
import { useState } from 'react'
import { isFractionalCountQuantity } from '../../kit/format/units.ts'
import { Notice, Page, Tabs, useFields, useSession } from '../../kit/index.ts'
import { CategoriesTab } from './CategoriesTab.tsx'
import { ProductsTab } from './ProductsTab.tsx'
import type { ProductFilters } from './products.ts'
import { useInventory } from './useInventory.ts'

/** Where the owner and the inventory manager keep the goods. What a tab must not forget is held here. */
export function InventoryPage() {
  const { t, user } = useSession()
  const { inventory, reload, reloadProduct } = useInventory()
  const [tab, setTab] = useState<'products' | 'categories'>('products')
  const filters = useFields<ProductFilters>({ search: '', category: '', status: 'active' })
  const broken = (inventory?.products ?? []).filter(
    ({ isActive, stockQuantity, unit }) => isActive && isFractionalCountQuantity(stockQuantity, unit),
  )
  return (
    <Page eyebrow={user.fullName} title={t('inventory')}>
      {broken.length > 0 && (
        <Notice message={`${t('invalidLegacyQuantity')} (${broken.map(({ name }) => name).join(', ')})`} />
      )}
      <Tabs
        label={t('inventory')}
        options={[
          ['products', t('products')],
          ['categories', t('categories')],
        ]}
        value={tab}
        onChange={setTab}
      >
        {tab === 'products' && (
          <ProductsTab inventory={inventory} filters={filters} reload={reload} reloadProduct={reloadProduct} />
        )}
        {tab === 'categories' && <CategoriesTab categories={inventory?.categories} reload={reload} />}
      </Tabs>
    </Page>
  )
}
