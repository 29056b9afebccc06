/*
 * Takes in a new product and, if wanted, opens the category registry on top of the form. What is
 * typed stays text in one object of fields, and the hints, steps and required marks are worked out
 * from it anew on each render. Saving sends that object with the category and the supplier put
 * right, then closes the drawer and hands the new id to the caller. Changes in the registry come
 * back through the caller's reload as new categories, while the half-filled form stays as it is.
 */
import { useMemo, useState } from 'react'
import { joined } from '../../../shared/format/joined.ts'
import { isCountUnit } from '../../kit/format/units.ts'
import {
  Button,
  Drawer,
  goOnByEnter,
  NumberField,
  ScanField,
  SelectField,
  toast,
  useAction,
  useApi,
  useFields,
  useSession,
} from '../../kit/index.ts'
import type { Supplier } from '../purchases/usePurchaseChoices.ts'
import { useTaxPolicy } from '../tax/useTaxPolicy.ts'
import { BarcodeField } from './BarcodeField.tsx'
import { CategoryRegistryDialog } from './CategoryRegistryDialog.tsx'
import {
  type Category,
  categoryOptions,
  itemTypeOptions,
  namesInUse,
  type Product,
  supplierOptions,
  unitDoubt,
  unitOptions,
} from './products.ts'

interface Props {
  readonly products: readonly Product[]
  readonly categories: readonly Category[]
  readonly suppliers: readonly Supplier[]
  /**
   * Called after a successful save too, so the caller can't take it for a sign that nothing was
   * added.
   */
  readonly onClose: () => void
  /**
   * Gets the id of the new product once the drawer has been told to close.
   */
  readonly onAdded: (id: number) => Promise<void>
  /**
   * Goes to the category registry, which awaits it after each change. It has to renew the
   * categories given above, or a new one can't be chosen here.
   */
  readonly reload: () => Promise<void>
}

/**
 * The drawer compares its values with this very object to tell whether anything was typed. Made
 * anew on each render, it would let an untouched form count as filled. Figures are text, as a
 * field may be empty or half typed. The opening stock of "0" leaves the cost optional: only a
 * figure above 0, such as "3", makes it required.
 */
const emptyProductForm = {
  name: '',
  itemType: 'retail' as Product['itemType'],
  category: '',
  taxGroupId: '',
  sku: '',
  barcode: '',
  unit: 'pcs',
  preferredSupplierId: '',
  costPrice: '',
  sellingPrice: '',
  openingStock: '0',
  lowStockThreshold: '5',
}

export function AddProductDrawer({ products, categories, suppliers, onClose, onAdded, reload }: Props) {
  const api = useApi()
  const { t, l, money, settings } = useSession()
  const [run, busy] = useAction()
  // The category and the selling price show something else than what is stored in the values.
  // There, the value prop has to stand behind the spread of field(…), since the later prop wins.
  const { values, field } = useFields(emptyProductForm)
  const [managing, setManaging] = useState(false)
  const tax = useTaxPolicy()
  // Empty until the policy is there, and also for a person who may not assign product taxes. The
  // tax field is then left out, and its value stays the empty text it began with.
  const taxGroups = tax.may?.productAssign ? tax.choices('product') : []
  // Made from the current categories on each render, so a change in the registry shows at once.
  // The line below checks the chosen name against it: if "Drinks" was chosen and then renamed, the
  // choice falls back to none.
  const offered = categoryOptions(categories, t)
  // It may have been renamed or deleted in the registry meanwhile.
  const category = offered.some(([name]) => name === values.category) ? values.category : ''
  // The lookup is rebuilt only when the product list changes, not at each letter of the name. A
  // name that is known brings up a hint and doesn't stop the saving.
  const isKnown = useMemo(() => namesInUse(products), [products])
  // An ingredient isn't sold by itself, so its price field is locked and shows 0. A price typed
  // earlier stays in the values behind it, and comes back when the type is changed again.
  const isStock = values.itemType === 'stock'
  const isCounted = isCountUnit(values.unit)
  // Used for the opening stock and for the low-stock threshold, so that both follow the chosen
  // unit: pieces go up by 1, while a measured unit can take 0.25.
  const step = isCounted ? 1 : 0.001
  // Only for the doubt about unit and cost that is shown at the opening stock. While no price is
  // typed, Number('') makes it 0.
  const unit = { displayUnit: values.unit, sellingPrice: Number(values.sellingPrice) }

  // Each step waits for the one before. When the product is refused, the error leaves the function
  // at the first step: no success is announced, and the drawer stays open with all that was typed.
  const add = () =>
    run(async () => {
      // The order inside matters: category and supplier stand behind the spread and replace the
      // raw texts. The category is the checked one, not the one in the values. A supplier of "12"
      // is sent as 12, and an empty choice becomes 0 and so null.
      const { id } = await api.products.create({
        ...values,
        category,
        preferredSupplierId: Number(values.preferredSupplierId) || null,
      })
      toast.success(t('productAdded'))
      // Closes before the caller is awaited, so the drawer doesn't stay up while the lists load.
      onClose()
      await onAdded(id)
    })
  // The registry stands beside the drawer and not inside it. It has a form of its own, and React
  // passes a submit event on to the parents, so from within, adding a category could set off the
  // saving of the product.
  return (
    <>
      <Drawer
        title={t('addProduct')}
        description={t('inventoryItemHelp')}
        onClose={onClose}
        onSubmit={add}
        busy={busy}
        waits={values !== emptyProductForm}
      >
        {/* Behind the last field, Tab comes to "Save". */}
        <div className="below-fields last">
          <Button look="text" onClick={() => setManaging(true)}>
            {t('manageBusinessCategories')}
          </Button>
        </div>
        <div className="fields">
          <ScanField
            label={t('productName')}
            wide
            required
            maxLength={120}
            data-focus
            help={
              isKnown(values.name) &&
              l(
                'This product is in the list already. Enter new goods under “Receive stock”.',
                'Iki gicuruzwa gisanzwe ku rutonde. Ibyo wongeye kurangura byandike muri “Akira stock”.',
              )
            }
            {...field('name')}
          />
          <SelectField
            label={t('itemType')}
            options={itemTypeOptions(t)}
            help={
              isStock
                ? settings.businessType === 'retail' &&
                  l(
                    'For recipes, the owner chooses “Mixed retail + food service” in the settings.',
                    'Kuri recipe, nyir’ubucuruzi ahitamo “Ubucuruzi buvanze + serivisi y’ibiribwa” mu Igenamiterere.',
                  )
                : settings.businessType === 'cafe' && t('cafeSellsMenu')
            }
            {...field('itemType')}
          />
          <SelectField label={t('category')} options={offered} {...field('category')} value={category} />
          {taxGroups.length > 0 && (
            <SelectField
              label={l('Product tax treatment', 'Umusoro ku gicuruzwa')}
              wide
              options={[['', l('Inherit category tax policy', 'Kuragwa umusoro w’icyiciro')], ...taxGroups]}
              {...field('taxGroupId')}
            />
          )}
          {settings.showSkuField && (
            <ScanField
              label={t('sku')}
              maxLength={80}
              help={t(settings.autoGenerateSku ? 'autoSkuBlankHelp' : 'optional')}
              placeholder={settings.autoGenerateSku ? t('autoSkuPlaceholder') : undefined}
              {...field('sku')}
            />
          )}
          {settings.showBarcodeField && <BarcodeField products={products} help={t('optional')} {...field('barcode')} />}
          <SelectField
            label={t('unit')}
            options={unitOptions()}
            help={
              isCounted &&
              (isStock
                ? settings.businessType !== 'retail' &&
                  l(
                    'Recipes take whole ones only. For a part of one, such as a tot, choose litre, ml, kg or g.',
                    'Recipe zifata ibyuzuye gusa. Ku gice cyacyo, nka tot, hitamo litre, ml, kg cyangwa g.',
                  )
                : values.unit !== 'pcs' &&
                  l(
                    `Sold whole only. If you sell less too, choose the smaller unit, and add the ${values.unit} later under “Edit”.`,
                    `Igurishwa yuzuye gusa. Niba ugurisha n’ibiri munsi yayo, hitamo igipimo gito, ${values.unit} uzayongere nyuma muri “Hindura”.`,
                  ))
            }
            {...field('unit')}
          />
          <SelectField
            label={t('preferredSupplier')}
            options={supplierOptions(suppliers, t)}
            {...field('preferredSupplierId')}
          />
          <NumberField
            label={t('costPrice')}
            min={0}
            step={1}
            // Sold without a cost, the goods on the shelf would count as profit in full.
            required={Number(values.openingStock) > 0}
            {...field('costPrice')}
            onKeyDown={goOnByEnter}
          />
          <NumberField
            label={t('sellingPrice')}
            min={0}
            step={1}
            required={!isStock}
            disabled={isStock}
            {...field('sellingPrice')}
            value={isStock ? '0' : values.sellingPrice}
            onKeyDown={goOnByEnter}
          />
          <NumberField
            label={t('openingStock')}
            min={0}
            step={step}
            help={
              Number(values.openingStock) > 0 &&
              joined(
                ' ',
                l(
                  'Enter what you are buying now under “Receive stock”, not here.',
                  'Ibyo uranguye ubu byandike muri “Akira stock”, si hano.',
                ),
                // Not above, at the cost: this field would move away while its figure is typed.
                unitDoubt({ l, money }, values, unit, values.costPrice),
              )
            }
            {...field('openingStock')}
          />
          <NumberField label={t('lowStockThreshold')} required min={0} step={step} {...field('lowStockThreshold')} />
        </div>
      </Drawer>
      {managing && (
        <CategoryRegistryDialog categories={categories} onClose={() => setManaging(false)} onChanged={reload} />
      )}
    </>
  )
}
