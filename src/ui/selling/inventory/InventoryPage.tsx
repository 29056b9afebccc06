import './inventory.css'
import { useMemo, useState } from 'react'
import { isFractionalCountQuantity } from '../../kit/format/units.ts'
import { Notice, Page, Tabs, useSession } from '../../kit/index.ts'
import { CategoriesTab } from './CategoriesTab.tsx'
import { ProductsTab, useProductList } from './ProductsTab.tsx'
import type { Product } from './products.ts'
import { useInventory } from './useInventory.ts'

/** Counted in whole pieces, but not a whole number of them: older versions let that happen. */
function isBroken({ isActive, stockQuantity, unit }: Product): boolean {
  return isActive === 1 && isFractionalCountQuantity(stockQuantity, unit)
}

/** Where the owner and the inventory manager keep the goods. What a tab must not forget is held here. */
export function InventoryPage() {
  const { t, user } = useSession()
  const { inventory, reload, reloadProduct } = useInventory()
  const [tab, setTab] = useState<'products' | 'categories'>('products')
  const list = useProductList(inventory?.products)
  const broken = useMemo(() => inventory?.products.filter(isBroken) ?? [], [inventory])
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
          <ProductsTab inventory={inventory} list={list} reload={reload} reloadProduct={reloadProduct} />
        )}
        {tab === 'categories' && <CategoriesTab categories={inventory?.categories} reload={reload} />}
      </Tabs>
    </Page>
  )
}
