/*
 * Shows the inventory page as a row of tabs and mounts just the panel of the selected one. State
 * that must outlast a change of tab lives in hooks called here and goes down as props: the filters
 * and place of the product list, the two movement forms, the delivery, the movements view, the
 * transfers and the CSV preview. One loaded inventory feeds the panels that need products or
 * categories, and a panel that changes something calls `reload` or `reloadProduct` to refresh it.
 */
import './inventory.css'
import { useMemo, useState } from 'react'
import { isFractionalCountQuantity } from '../../kit/format/units.ts'
import {
  Notice,
  Page,
  type TabRequest,
  Tabs,
  useListView,
  useSession,
  useUnsaved,
  useWantedTab,
} from '../../kit/index.ts'
import { useDeliveryForm } from '../purchases/useDeliveryForm.ts'
import { TaxPolicyPanel } from '../tax/TaxPolicyPanel.tsx'
import { CategoriesTab } from './CategoriesTab.tsx'
import { type CsvPreview, ImportTab } from './ImportTab.tsx'
import { ProductsTab, useProductList } from './ProductsTab.tsx'
import type { Product } from './products.ts'
import { AdjustTab } from './stock/AdjustTab.tsx'
import { MovementsTab } from './stock/MovementsTab.tsx'
import { MissedScans } from './stock/movementFields.tsx'
import { ReceiveTab } from './stock/ReceiveTab.tsx'
import { useMovementForm } from './stock/useMovementForm.ts'
import { TransfersTab } from './transfers/TransfersTab.tsx'
import { useTransfers } from './transfers/useTransfers.ts'
import { useInventory } from './useInventory.ts'

/** Counted in whole pieces, but not a whole number of them: older versions let that happen. */
function isBroken({ isActive, stockQuantity, unit }: Product): boolean {
  // `isActive` is a number here, hence the comparison with 1. An archived product isn't reported,
  // whatever its quantity.
  return isActive === 1 && isFractionalCountQuantity(stockQuantity, unit)
}

/** Where the owner and the inventory manager keep the goods. What a tab must not forget is held here. */
export function InventoryPage({ request }: { readonly request: TabRequest | undefined }) {
  const { t, l, user } = useSession()
  const { inventory, reload, reloadProduct } = useInventory()
  const tabs = [
    ['products', t('products')],
    ['receive', t('receiveStock')],
    ['adjust', t('adjustStock')],
    ['movements', t('movements')],
    ['transfers', 'Transfers'],
    ['taxes', l('Product taxes', 'Imisoro')],
    ['categories', t('categories')],
    ['import', t('importCsv')],
  ] as const
  const [wanted, setTab] = useWantedTab(request)
  // A wanted key that is no tab falls back to the products, so a panel is shown in every case.
  const tab = tabs.find(([key]) => key === wanted)?.[0] ?? 'products'
  const list = useProductList(inventory)
  // Receiving and adjusting each get a movement form of their own, so figures typed for one don't
  // turn up in the other. The delivery is built on `receiving` and has to come after it.
  const receiving = useMovementForm(inventory?.products, reloadProduct)
  const delivery = useDeliveryForm(receiving)
  const adjusting = useMovementForm(inventory?.products, reloadProduct)
  const movements = useListView()
  // The hook has to run on every render, whichever tab is in front, so it is told by a flag
  // whether its own tab is.
  const transfers = useTransfers(tab === 'transfers')
  const [csv, setCsv] = useState<CsvPreview>()
  // A file that has been read but not imported counts as unsaved work until the preview is set
  // back to undefined.
  useUnsaved(csv !== undefined)
  const broken = useMemo(() => inventory?.products.filter(isBroken) ?? [], [inventory])
  // Dropping the preview also ends the unsaved state. The promise of `reload` is returned so that
  // the caller can wait for the fresh list.
  const showImported = () => {
    setCsv(undefined)
    setTab('products')
    return reload()
  }
  return (
    <Page eyebrow={user.fullName} title={t('inventory')}>
      {broken.length > 0 && (
        <Notice message={`${t('invalidLegacyQuantity')} (${broken.map(({ name }) => name).join(', ')})`} />
      )}
      {receiving.refusals}
      {adjusting.refusals}
      {tab === 'receive' && <MissedScans form={receiving} />}
      {tab === 'adjust' && <MissedScans form={adjusting} />}
      <Tabs label={t('inventory')} options={tabs} value={tab} onChange={setTab}>
        {tab === 'products' && (
          <ProductsTab
            inventory={inventory}
            suppliers={delivery.choices.suppliers}
            list={list}
            reload={reload}
            reloadProduct={reloadProduct}
          />
        )}
        {tab === 'receive' && <ReceiveTab form={receiving} delivery={delivery} />}
        {tab === 'adjust' && <AdjustTab form={adjusting} />}
        {tab === 'movements' && <MovementsTab view={movements} />}
        {tab === 'transfers' && (
          <TransfersTab transfers={transfers} products={inventory?.products} reloadStock={reload} />
        )}
        {tab === 'taxes' && <TaxPolicyPanel inventory={inventory} />}
        {tab === 'categories' && <CategoriesTab categories={inventory?.categories} reload={reload} />}
        {tab === 'import' && (
          <ImportTab products={inventory?.products} preview={csv} onPreview={setCsv} onImported={showImported} />
        )}
      </Tabs>
    </Page>
  )
}
