import {
  type ComponentProps,
  type KeyboardEvent,
  type MouseEvent,
  useEffectEvent,
  useId,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from 'react'
import { formatQuantity } from '../../../shared/format/numbers.ts'
import { goToFigure } from '../hands/nextField.ts'
import { useText } from '../hooks/text.tsx'
import { keepAtControl } from '../popover.ts'
import { type Findable, findByCode, findProducts } from '../productSearch.ts'
import { FieldFrame, type FrameProps, inputClass, split, useObjection } from './fields.tsx'

interface PickerProps<Product extends Findable>
  extends Omit<ComponentProps<'input'>, 'value' | 'onChange' | 'size' | 'ref'> {
  /** Keep the list the same between drawings (`useMemo`): it is made searchable once. */
  readonly products: readonly Product[]
  /** The chosen product's id as text, as a select holds it; empty for none. */
  readonly value: string
  readonly onChange: (value: string, product: Product | undefined, sought: string) => void
  /**
   * For a form that must not be sent without what was typed or scanned here: it keeps words that found no product, and
   * gives them back. A whole code becomes its product, also when that is listed only later.
   */
  readonly sought?: string
  /** A row's words, which the closed field shows too. The name, unless given. */
  readonly words?: (product: Product) => string
  /** The words for choosing none, which stand first in the list. An emptied field means none too. */
  readonly emptyChoice?: string
}

const MOST_ROWS = 40

/** Eight digits in a row are a barcode. */
const isFigure = (text: string) => /^[\d\s.,]+$/.test(text) && !/\d{8}/.test(text)

/** One product of any number, without a label above it, for a table cell: give it an `aria-label`. */
export function ProductPicker<Product extends Findable>({
  products,
  value,
  onChange,
  sought,
  words = ({ name }) => name,
  emptyChoice,
  placeholder,
  className,
  ...input
}: PickerProps<Product>) {
  const { t, l } = useText()
  const id = useId()
  const field = useObjection<HTMLInputElement>(useObjectionTo(sought), undefined)
  const list = useRef<HTMLDivElement>(null)
  const [open, setOpen] = useState(false)
  /** None until a key is pressed: till then the field shows the choice. */
  const [typed, setTyped] = useState<string>()
  const [active, setActive] = useState(0)
  /** A key has been pressed since the list opened: what it points at is meant, also when the field is left. */
  const [aimed, setAimed] = useState(false)
  const [picked, setPicked] = useState(false)
  /** The cursor rests behind a choice: a figure says how many, and other letters look for another product. */
  const rests = picked && !open

  const chosen = useMemo(() => (value ? products.find(({ id }) => id === Number(value)) : undefined), [products, value])
  /** Words that found nothing are looked for again: their product may have been added since. */
  const wanted = typed ?? (chosen ? '' : (sought ?? ''))
  const { first, total } = useMemo(
    () => findProducts(open ? products : [], wanted, MOST_ROWS),
    [open, products, wanted],
  )
  const searching = Boolean(wanted.trim())
  const offersNone = emptyChoice !== undefined && !searching
  // The present choice is on offer also when it lies far down the list.
  const kept = chosen && typed === undefined && !first.includes(chosen) ? [chosen] : []
  const rows: readonly (Product | undefined)[] = [...(offersNone ? [undefined] : []), ...kept, ...first]

  useLayoutEffect(() => {
    if (!open || !list.current) return
    list.current.showPopover()
    keepAtControl(list.current)
  }, [open])
  useLayoutEffect(() => {
    if (open) list.current?.children[active]?.scrollIntoView({ block: 'nearest' })
  }, [open, active])

  const show = () => {
    if (open) return
    const place = chosen ? products.slice(0, MOST_ROWS).indexOf(chosen) : 0
    setActive(Math.max(place, 0) + (chosen && emptyChoice !== undefined ? 1 : 0))
    setOpen(true)
    field.current?.select()
  }
  const close = () => {
    setOpen(false)
    setTyped(undefined)
    setAimed(false)
  }
  const choose = (product: Product | undefined) => {
    const id = product ? String(product.id) : ''
    const lost = product || sought === undefined ? '' : wanted.trim()
    close()
    if (id !== value || lost !== (sought ?? '')) onChange(id, product, lost)
  }
  /** By Enter or by mouse. */
  const pick = (product: Product | undefined) => {
    choose(product)
    setPicked(product !== undefined)
  }
  const goOn = () => rests && field.current !== null && goToFigure(field.current)
  const found = useMemo(() => (sought && !value ? findByCode(products, sought) : undefined), [products, sought, value])
  const take = useEffectEvent(choose)
  // A scan ends what was begun here before it.
  // biome-ignore lint/correctness/useExhaustiveDependencies: new words of the form end it, too
  useLayoutEffect(() => (found ? take(found) : close()), [found, sought])
  // The next scan replaces the words of the last choice.
  useLayoutEffect(() => {
    if (!open && document.activeElement === field.current) field.current?.select()
  }, [field, open])

  const press = (event: KeyboardEvent) => {
    const { key } = event
    if (key === 'Escape' ? !open : !['ArrowDown', 'ArrowUp', 'Enter'].includes(key)) return
    // Also the Enter behind a code that nothing matches: it must never submit the form.
    event.preventDefault()
    if (key === 'Escape') close()
    else if (!open) (key === 'Enter' && goOn()) || show()
    else if (key === 'Enter') active < rows.length && pick(rows[active])
    else {
      setActive(Math.max(0, Math.min(rows.length - 1, active + (key === 'ArrowDown' ? 1 : -1))))
      setAimed(true)
    }
  }
  // The browser would set the cursor into the old words, and the new ones would be typed between them.
  const keepSelection = (event: MouseEvent<HTMLInputElement>) => {
    if (event.button !== 0 || (open && event.detail === 1)) return
    event.preventDefault()
    event.currentTarget.focus({ preventScroll: true })
  }
  // Not for a look into another window: the old choice would come back under the words typed over it.
  const leave = () => {
    if (document.activeElement === field.current) return
    setPicked(false)
    if (aimed) choose(rows[active])
    else close()
  }

  const shown = chosen ? words(chosen) : (sought ?? '')
  return (
    <span className="picker">
      <input
        {...input}
        ref={field}
        type="text"
        role="combobox"
        autoComplete="off"
        spellCheck={false}
        aria-autocomplete="list"
        aria-expanded={open}
        data-rests={rests || undefined}
        aria-controls={open ? id : undefined}
        aria-activedescendant={open && rows.length > active && active >= 0 ? `${id}-${active}` : undefined}
        className={inputClass(className)}
        title={shown || undefined}
        placeholder={
          (open ? undefined : (placeholder ?? emptyChoice)) ?? l('Name, SKU or barcode', 'Izina, SKU cyangwa barcode')
        }
        value={typed ?? shown}
        onFocus={(event) => event.currentTarget.select()}
        onMouseDown={keepSelection}
        onChange={({ target }) => {
          setTyped(target.value)
          setActive(target.value.trim() || emptyChoice !== undefined ? 0 : -1)
          // The words of the choice are there again when a scan was taken out of the field.
          setAimed(target.value !== shown)
          setOpen(true)
        }}
        onClick={show}
        onKeyDown={press}
        onPaste={({ clipboardData }) => isFigure(clipboardData.getData('text')) && goOn()}
        onBlur={leave}
      />
      {open && (
        <div
          ref={list}
          id={id}
          role="listbox"
          tabIndex={-1}
          aria-label={t('products')}
          popover="manual"
          className="picker-list"
          // The focus stays in the field.
          onMouseDown={(event) => event.preventDefault()}
        >
          {rows.map((product, place) => (
            // biome-ignore lint/a11y/useKeyWithClickEvents: the field above hears the keys
            <div
              key={product?.id ?? 'none'}
              id={`${id}-${place}`}
              role="option"
              tabIndex={-1}
              aria-selected={product === chosen}
              className={place === active ? 'active' : undefined}
              onClick={() => pick(product)}
            >
              <span>{product ? words(product) : emptyChoice}</span>
              {product && <small>{product.sku}</small>}
            </div>
          ))}
          <p role="status">
            {total === 0 && t('noMatchingRows')}
            {total > first.length &&
              l(
                `${formatQuantity(total - first.length)} more. Type to narrow the list.`,
                `Hari n’ibindi ${formatQuantity(total - first.length)}. Andika ugabanye urutonde.`,
              )}
          </p>
        </div>
      )}
    </span>
  )
}

function useObjectionTo(sought: string | undefined): string {
  const { l } = useText()
  if (!sought) return ''
  return l('No product in use has this name or code.', 'Nta gicuruzwa gikoreshwa gifite iri zina cyangwa iyi code.')
}

/** The same under a label: `<ProductField label={t('productName')} products={products} {...field('productId')} />`. */
export function ProductField<Product extends Findable>(props: FrameProps & Omit<PickerProps<Product>, 'id'>) {
  const [frame, picker] = split(props)
  const error = useObjectionTo(props.sought)
  return (
    <FieldFrame {...frame} error={error || frame.error}>
      {(ids) => <ProductPicker {...picker} {...ids} />}
    </FieldFrame>
  )
}
