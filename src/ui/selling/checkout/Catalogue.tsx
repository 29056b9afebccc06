import {
  type KeyboardEvent,
  memo,
  type RefObject,
  useDeferredValue,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from 'react'
import { formatQuantity } from '../../../shared/format/numbers.ts'
import { unitLabel } from '../../kit/format/units.ts'
import {
  Badge,
  Chips,
  EmptyState,
  type Option,
  SearchField,
  Segmented,
  type Session,
  useSession,
} from '../../kit/index.ts'
import type { SellableProduct } from './cart.ts'
import { categoriesOf, type ItemFilter, MOST_CARDS, matching } from './catalogue.ts'

interface CatalogueProps {
  /** None while the first answer is awaited. */
  readonly products: readonly SellableProduct[] | undefined
  /** The beginning of a long catalogue, while the whole is awaited. */
  readonly first: readonly SellableProduct[] | undefined
  readonly search: string
  readonly onSearch: (text: string) => void
  readonly onEnter: () => void
  readonly searchField: RefObject<HTMLInputElement | null>
  readonly onAdd: (product: SellableProduct) => void
}

/** Where the cashier finds what to sell: by name, by scanner, or by category. */
export function Catalogue({ products, first, search, onSearch, onEnter, searchField, onAdd }: CatalogueProps) {
  const { t, settings } = useSession()
  const { businessType } = settings
  const [chosen, setFilter] = useState<ItemFilter>()
  // What the last visit had, until this one's answer is there.
  const [lastSeen] = useState(products)
  // The menu comes first, where there is one.
  const filter = chosen ?? (products ?? first)?.[0]?.itemType ?? 'menu'
  // Later news must not exchange the cards under the cashier's hand.
  if (!chosen && products !== lastSeen && products?.length) setFilter(filter)
  const [category, setCategory] = useState('')
  const filters: Option<ItemFilter>[] = []
  if (businessType !== 'retail') filters.push(['menu', t('menu')])
  if (businessType !== 'cafe') filters.push(['retail', t('retailItems')])
  if (businessType === 'hybrid') filters.push(['all', t('all')])
  const categories = useMemo(() => categoriesOf(products ?? first ?? [], filter), [products, first, filter])
  // A scanner types faster than sixty cards are drawn: the field keeps up, the cards follow.
  const settled = useDeferredValue(search)
  const known = products ?? (category || settled ? undefined : first)
  const found = useMemo(() => known && matching(known, filter, category, settled), [known, filter, category, settled])
  const choose = (category: string) => {
    setCategory(category)
    // An unknown code stays until the next one comes, and would leave every category empty. A name is looked for there.
    if (found?.length === 0 && /\d/.test(search)) onSearch('')
  }
  return (
    <section className="catalogue" aria-label={t('products')}>
      <div className="find">
        <SearchField
          ref={searchField}
          large
          autoFocus
          value={search}
          onChange={onSearch}
          onEnter={onEnter}
          placeholder={t('search')}
        />
        {filters.length > 1 && (
          <Segmented
            label={t('type')}
            size="large"
            value={filter}
            options={filters}
            onChange={(next) => {
              setFilter(next)
              choose('')
            }}
          />
        )}
      </div>
      {categories.length > 0 && (
        <Chips
          label={t('category')}
          value={category}
          onChange={choose}
          options={[['', t('allCategories')], ...categories.map((name) => [name, name] as const)]}
        />
      )}
      <Cards
        found={found}
        more={products && found ? found.length - MOST_CARDS : 0}
        isEmpty={products?.length === 0}
        onAdd={onAdd}
      />
    </section>
  )
}

interface CardsProps {
  readonly found: readonly SellableProduct[] | undefined
  /** How many of them get no card. Unknown while the whole catalogue is awaited. */
  readonly more: number
  readonly isEmpty: boolean
  readonly onAdd: (product: SellableProduct) => void
}

const Cards = memo(function Cards({ found: all, more, isEmpty, onAdd }: CardsProps) {
  const session = useSession()
  const { t, l, money, settings } = session
  const list = useRef<HTMLDivElement>(null)
  const found = all?.slice(0, MOST_CARDS)
  const shown = found?.map(({ id }) => id).join()
  // Other cards are read from the first one on. The same ones with another stock stay where they are.
  useLayoutEffect(() => {
    if (shown) list.current?.scrollTo(0, 0)
  }, [shown])
  if (!found)
    return (
      <div className="cards" aria-busy="true">
        {bones}
      </div>
    )
  if (found.length === 0) {
    const isCafe = settings.businessType === 'cafe'
    if (isEmpty)
      return <EmptyState title={t('noProductsYet')} description={t(isCafe ? 'cafeSellsMenu' : 'noProductsYetHelp')} />
    return <EmptyState title={t('noData')} icon="search" {...(isCafe && { description: t('cafeSellsMenu') })} />
  }
  const first = Math.max(
    0,
    found.findIndex((product) => product.available),
  )
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the arrow keys only move between the buttons inside
    <div ref={list} className="cards" onKeyDown={moveBetweenCards}>
      {found.map((product, index) => (
        <button
          key={product.id}
          type="button"
          // Not `disabled`: more may have come since, and the press finds out.
          aria-disabled={!product.available}
          tabIndex={index === first ? 0 : -1}
          data-press="often"
          onClick={() => onAdd(product)}
        >
          <b>{product.name}</b>
          <small>
            {product.category || t('general')} · {availabilityText(product, session)}
          </small>
          <span>
            {money(product.sellingPrice)}
            {product.itemType === 'menu' && <Badge>{t('menu')}</Badge>}
          </span>
        </button>
      ))}
      {more > 0 && (
        <p>
          {l(
            `${formatQuantity(more)} more. Search, or choose a category.`,
            `Hari n’ibindi ${formatQuantity(more)}. Shaka cyangwa uhitemo icyiciro.`,
          )}
        </p>
      )}
    </div>
  )
})

const bones = [...'abcdefghijkl'].map((key) => <span key={key} className="bone" />)

/** What the cashier may know of how much there is. */
function availabilityText(product: SellableProduct, { t, lang, user, settings }: Session): string {
  if (user.role === 'salesperson' && !settings.salespersonShowStock)
    return t(product.available ? 'available' : 'outOfStock')
  if (product.itemType !== 'menu') return `${formatQuantity(product.stockQuantity ?? 0)} ${product.unit}`
  if (!product.available) return t('unavailable')
  const servings = product.maxSellQuantity ?? 0
  return `${servings} ${unitLabel(product.unit, servings, lang)} ${t('available').toLowerCase()}`
}

/** The cards are one stop of the Tab key; inside, the arrow keys move. */
function moveBetweenCards(event: KeyboardEvent<HTMLElement>): void {
  const cards: HTMLButtonElement[] = [...event.currentTarget.querySelectorAll('button')]
  const top = cards[0]?.offsetTop
  const columns = cards.filter((card) => card.offsetTop === top).length
  const steps: Readonly<Record<string, number>> = {
    ArrowRight: 1,
    ArrowLeft: -1,
    ArrowDown: columns,
    ArrowUp: -columns,
  }
  const step = steps[event.key]
  if (!step) return
  event.preventDefault()
  cards[cards.indexOf(document.activeElement as HTMLButtonElement) + step]?.focus()
}
