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
  /** As it stands in the form around, maybe not yet saved. */
  readonly sellingPrice: number
  readonly reload: (id: number) => Promise<void>
  /** Hears whether a whole unit stands in the fields that is not yet saved. */
  readonly onUnsaved: (isUnsaved: boolean) => void
}

/** The other units in which a product is sold. They are saved at once, apart from the form around them. */
export function ProductUnits({ product, sellingPrice, reload, onUnsaved }: Props) {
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
  const factor = Number(values.factorToBase)
  const complete = values.displayUnit.trim() !== '' && factor !== 0
  useEffect(() => onUnsaved(complete), [onUnsaved, complete])
  const derivedPrice = sellingPrice * factor
  const wholePrice = Math.round(derivedPrice)
  // Prices are whole: a gram of sugar at 1,400 a kilogram would be sold for 1, and half a kilogram for 500.
  const needsPrice = complete && Math.abs(wholePrice - derivedPrice) > derivedPrice * 0.02

  /**
   * Who keeps biscuits by the carton and wants to sell pieces thinks of the 24 in a carton. Each piece would then take 24
   * cartons from the stock. The prices tell it: what holds more costs more, but for offers and fine packing.
   */
  const refuseWrongWayRound = () => {
    const { unit } = product
    const price = Number(values.sellingPrice)
    const isWhole = countsWholePieces(unit)
    const isPriced = values.sellingPrice !== '' && sellingPrice > 0
    const isFarOff = price < derivedPrice / 2 || price > derivedPrice * 2
    const contradicts = isPriced && isFarOff && factor !== 1 && (factor - 1) * (price - sellingPrice) <= 0
    if (!contradicts && !(isWhole && factor < 1)) return
    const [amount, cost, own] = [formatQuantity(factor), money(price), money(sellingPrice)]
    const prices = l(
      `${amount} ${unit} can’t cost ${cost}, as 1 ${unit} costs ${own}.`,
      `Ntibishoboka ko ${unit} ${amount} zigura ${cost}: ${unit} 1 igura ${own}.`,
    )
    const wayOut = l(
      `1 ${unit} is sold whole. To sell less, empty the barcode and the SKU, save, and archive the item. Then add it anew with its stock in the smallest unit that you sell.`,
      `Hagurishwa ${unit} yuzuye gusa. Niba ugurisha n’ibiri munsi yayo, siba barcode na SKU, ubike. Hanyuma ubike igicuruzwa hanze y’ibikoreshwa, ucyongere bundi bushya hamwe na stock yacyo mu gipimo gito ugurishamo.`,
    )
    throw new Error([contradicts && prices, isWhole && wayOut].filter(Boolean).join(' '))
  }

  const save = () =>
    run(async () => {
      refuseWrongWayRound()
      if (showRefused(fields.current)) return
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
          label={`${`1 ${values.displayUnit}`.trim()} = … ${product.unit}`}
          placeholder="24"
          min={0.000001}
          {...field('factorToBase')}
        />
        <NumberField
          label={t('sellingPrice')}
          placeholder={wholePrice > 0 && !needsPrice ? String(wholePrice) : undefined}
          step={1}
          required={needsPrice}
          {...field('sellingPrice')}
        />
        <Button disabled={!complete} busy={busy} onClick={save}>
          {t('save')}
        </Button>
      </div>
    </section>
  )
}
