import { type KeyboardEvent, useEffect, useRef } from 'react'
import { formatQuantity } from '../../../shared/format/numbers.ts'
import { countsWholePieces } from '../../../shared/units.ts'
import {
  Button,
  Field,
  IconButton,
  NumberField,
  showRefused,
  TwoLines,
  useAction,
  useApi,
  useFields,
  useLoad,
  useSession,
} from '../../kit/index.ts'
import type { Product } from './products.ts'

type Units = Product['unitOptions']
const emptyUnit = { displayUnit: '', factorToBase: '', sellingPrice: '' }

interface Props {
  readonly product: Product
  readonly reload: (id: number) => Promise<void>
  /** Hears whether a whole unit stands in the fields that is not yet saved. */
  readonly onUnsaved: (isUnsaved: boolean) => void
}

/** The other units in which a product is sold. They are saved at once, apart from the form around them. */
export function ProductUnits({ product, reload, onUnsaved }: Props) {
  const api = useApi()
  const { t, l, money } = useSession()
  const [run, busy] = useAction()
  const { values, field, set } = useFields(emptyUnit)
  const { data: stored, show } = useLoad<Units>(
    () => api.products.unitConversions({ productId: product.id }),
    [product.id],
    { silent: true },
  )
  const units = stored ?? product.unitOptions
  const fields = useRef<HTMLDivElement>(null)
  const complete = values.displayUnit.trim() !== '' && Number(values.factorToBase) !== 0
  useEffect(() => onUnsaved(complete), [onUnsaved, complete])
  // Prices are whole: a gram of sugar at 1,400 a kilogram would be sold for 1, and half a kilogram for 500.
  const derivedPrice = product.sellingPrice * Number(values.factorToBase)
  const needsPrice = complete && Math.abs(Math.round(derivedPrice) - derivedPrice) > derivedPrice * 0.02

  const save = () =>
    !showRefused(fields.current) &&
    run(async () => {
      show(await api.products.saveUnitConversion({ productId: product.id, ...values }))
      set(emptyUnit)
      await reload(product.id)
    })
  const archive = (unitId: number) =>
    run(async () => {
      show(await api.products.disableUnitConversion({ productId: product.id, unitId }))
      await reload(product.id)
    })
  const saveOnEnter = (event: KeyboardEvent) => {
    if (event.key !== 'Enter' || !(event.target instanceof HTMLInputElement)) return
    // The form around would take it for its own.
    event.preventDefault()
    if (complete) save()
  }
  return (
    <section className="product-units">
      <h3>{t('unit')}</h3>
      <ul>
        {units.map(({ unitId, displayUnit, baseUnit, factorToBase, sellingPrice }) => (
          <li key={unitId}>
            <TwoLines
              title={displayUnit}
              detail={
                unitId === null
                  ? l('Base stock unit', 'Igipimo fatizo cya stock')
                  : `1 ${displayUnit} = ${formatQuantity(factorToBase)} ${baseUnit} · ${money(sellingPrice)}`
              }
            />
            {unitId !== null && (
              <IconButton icon="close" small label={t('archive')} disabled={busy} onClick={() => archive(unitId)} />
            )}
          </li>
        ))}
      </ul>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the fields inside have the focus */}
      <div ref={fields} className="new-unit" onKeyDown={saveOnEnter}>
        <Field label={t('unit')} placeholder="carton" maxLength={30} {...field('displayUnit')} />
        <NumberField
          label={`1 = … ${product.unit}`}
          placeholder="24"
          // Part of a piece can't be sold.
          min={countsWholePieces(product.unit) ? 1 : 0.000001}
          {...field('factorToBase')}
        />
        <NumberField label={t('sellingPrice')} step={1} required={needsPrice} {...field('sellingPrice')} />
        <Button disabled={!complete} busy={busy} onClick={save}>
          {t('save')}
        </Button>
      </div>
    </section>
  )
}
