/*
 * Edits a product beside its packaging units, its tax and its purchase history. The main fields
 * are saved together by the dialog, while tax and units save themselves and only report whether
 * something is still open, which holds up the dialog's own saving. On saving, the product is read
 * once more, and the edits are applied to that record instead of the one the dialog was opened
 * with. Then the update is sent, the notice given, the dialog closed and the caller's lists
 * loaded.
 */
import { useState } from 'react'
import { toNumber } from '../../../shared/format/numbers.ts'
import { isCountUnit } from '../../kit/format/units.ts'
import {
  Dialog,
  goOnByEnter,
  NumberField,
  ScanField,
  SelectField,
  useAction,
  useApi,
  useEdits,
  useSession,
} from '../../kit/index.ts'
import type { Supplier } from '../purchases/usePurchaseChoices.ts'
import { ProductTaxPanel } from '../tax/ProductTaxPanel.tsx'
import { BarcodeField } from './BarcodeField.tsx'
import { ProductUnits } from './ProductUnits.tsx'
import { PurchaseHistory } from './PurchaseHistory.tsx'
import {
  type Category,
  categoryOptions,
  itemTypeOptions,
  type Product,
  supplierOptions,
  unitDoubt,
  unitOptions,
} from './products.ts'
import { useSavedNotice } from './savedNotice.ts'

/**
 * Used twice, for the fields at the start and for the record that is read again on saving. Both
 * must have the same shape and the same texts, or an untouched field would look changed. Missing
 * texts and a missing supplier become '', a missing cost "0".
 */
const productForm = (product: Product) => ({
  name: product.name,
  sku: product.sku ?? '',
  barcode: product.barcode ?? '',
  category: product.category ?? '',
  itemType: product.itemType,
  unit: product.unit,
  preferredSupplierId: String(product.preferredSupplierId ?? ''),
  costPrice: String(product.costPrice ?? 0),
  sellingPrice: String(product.sellingPrice),
  lowStockThreshold: String(product.lowStockThreshold),
})

interface Props {
  readonly product: Product
  readonly products: readonly Product[]
  readonly categories: readonly Category[]
  readonly suppliers: readonly Supplier[]
  readonly onClose: () => void
  /**
   * Called after the dialog's own saving, and handed to the units panel, which stores its changes
   * separately.
   */
  readonly reload: (id: number) => Promise<void>
}

export function EditProductDialog({ product, products, categories, suppliers, onClose, reload }: Props) {
  const api = useApi()
  const { t, l, money, settings } = useSession()
  const [run, busy] = useAction()
  const noticeSaved = useSavedNotice()
  const { values, field, typedOver } = useEdits(productForm(product))
  // Follows the type chosen in the form, not the stored one: on a change to ingredient, the price
  // is locked at once and the units panel gets 0.
  const isStock = values.itemType === 'stock'
  /** The selling price as it was last left: on the way to 600 it is 6, below any cost. */
  const [leftPrice, setLeftPrice] = useState<string>()
  // What the doubt about the cost is measured by. While 800 is being replaced by 600, the price
  // here stays 800 until the field is left, so no warning flickers at 6 or 60. With another unit
  // chosen, the old cost becomes 0 and isn't compared.
  const unit = {
    displayUnit: values.unit,
    sellingPrice: Number(leftPrice ?? product.sellingPrice),
    // What a kilogram has cost says nothing of a sack.
    purchaseCost: values.unit === product.unit ? (product.costPrice ?? 0) : 0,
  }
  // Compares figures, not texts: with 500 stored, "500.0" is no new cost, but 520 is. Advice is
  // given only for a new one.
  const hasNewCost = Number(values.costPrice) !== product.costPrice

  // These save by their own buttons. Closing would drop them without a word.
  const [hasUnsavedTax, setUnsavedTax] = useState(false)
  // Kept apart from the tax, so that settling one doesn't release the saving while the other is
  // open.
  const [hasUnsavedUnit, setUnsavedUnit] = useState(false)
  // One reason at a time. With both open, the tax is named first and the unit once the tax is
  // settled. Undefined means there is nothing to wait for.
  const waitsFor = hasUnsavedTax
    ? l(
        'First assign the chosen product tax, or choose the old one again.',
        'Banza wemeze umusoro wahisemo, cyangwa wongere uhitemo uwari usanzwe.',
      )
    : hasUnsavedUnit
      ? l('First save the new unit, or empty its fields.', 'Banza ubike igipimo gishya, cyangwa usibe aho cyanditse.')
      : undefined

  const save = () =>
    run(async () => {
      // The two reads don't depend on each other and run side by side. If the list comes back
      // empty, the product from the props takes the place of the stored one.
      const [[stored = product], subcategories] = await Promise.all([
        api.products.list({ productIds: [product.id] }),
        api.subcategories.list({}),
      ])
      // Built on the record of now, which may have changed since the dialog was opened.
      const edited = typedOver(productForm(stored))
      // False as well when the product has no subcategory, as no id matches. The subcategory is
      // kept only if it isn't archived and the category is still the stored one. Moved from one
      // category to another, the product loses it, since null is sent.
      const archived = subcategories.some(({ id, isActive }) => id === stored.subcategoryId && !isActive)
      // As the spread comes first, the supplier below replaces its text: "7" is sent as 7, and an
      // empty choice as null.
      await api.products.update({
        productId: product.id,
        ...edited,
        preferredSupplierId: Number(edited.preferredSupplierId) || null,
        // Saving clears what is left out, and this has no field here. An archived subcategory would be refused.
        subcategoryId: edited.category === (stored.category ?? '') && !archived ? stored.subcategoryId : null,
      })
      // Gets the record as it was read before the update, not the new one. A refused update never
      // comes this far, and the dialog then stays open with its edits.
      await noticeSaved(t('productUpdated'), stored)
      onClose()
      await reload(product.id)
    })
  // The units panel works with the price in the field, even before it is saved. Where that comes
  // to 0, it gets the stored price instead.
  return (
    <Dialog
      title={`${t('editProduct')} · ${product.name}`}
      size="wide"
      onClose={onClose}
      onSubmit={save}
      submitLabel={t('saveChanges')}
      submitWaitsFor={waitsFor}
      advice={hasNewCost ? unitDoubt({ l, money }, values, unit, values.costPrice) : undefined}
      busy={busy}
    >
      <div className="product-editor">
        <div className="fields">
          <ScanField label={t('productName')} wide maxLength={120} data-focus {...field('name')} />
          {settings.showSkuField && <ScanField label={t('sku')} maxLength={80} {...field('sku')} />}
          {settings.showBarcodeField && <BarcodeField products={products} own={product.id} {...field('barcode')} />}
          <SelectField
            label={t('category')}
            options={categoryOptions(categories, t, product.category ?? '')}
            {...field('category')}
          />
          <SelectField label={t('itemType')} options={itemTypeOptions(t)} {...field('itemType')} />
          <NumberField
            label={t('costPrice')}
            required
            step={1}
            {...field('costPrice')}
            // An ingredient has no price to go on to.
            onKeyDown={isStock ? undefined : goOnByEnter}
          />
          <NumberField
            label={t('sellingPrice')}
            required
            step={1}
            disabled={isStock}
            onBlur={() => setLeftPrice(values.sellingPrice)}
            {...field('sellingPrice')}
            value={isStock ? '0' : values.sellingPrice}
          />
          <SelectField label={t('unit')} options={unitOptions(product.unit)} {...field('unit')} />
          <NumberField
            label={t('lowStockThreshold')}
            required
            step={isCountUnit(values.unit) ? 1 : 0.001}
            {...field('lowStockThreshold')}
          />
          <SelectField
            label={t('preferredSupplier')}
            wide
            options={supplierOptions(suppliers, t, product)}
            {...field('preferredSupplierId')}
          />
          <div className="wide">
            <ProductTaxPanel productId={product.id} onUnsaved={setUnsavedTax} />
          </div>
        </div>
        <div className="product-records">
          <ProductUnits
            product={product}
            sellingPrice={isStock ? 0 : toNumber(values.sellingPrice) || product.sellingPrice}
            reload={reload}
            onUnsaved={setUnsavedUnit}
          />
          <PurchaseHistory productId={product.id} />
        </div>
      </div>
    </Dialog>
  )
}
