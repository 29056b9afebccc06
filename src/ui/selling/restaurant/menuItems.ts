/*
 * Filters the menu list by status and search text, and words an item's way of preparation and its
 * available servings for display.
 */
import { searchIn } from '../../../shared/textSearch.ts'
import type { Answer } from '../../bridge.ts'
import { unitLabel } from '../../kit/format/units.ts'
import type { Session } from '../../kit/index.ts'

export type MenuItem = Answer<'menu', 'list'>[number]

export interface MenuFilters {
  readonly search: string
  readonly status: 'active' | 'inactive' | 'all'
}

const search = searchIn<MenuItem>(({ name, category }) => [name, category])

export function matchingItems(items: readonly MenuItem[], { search: typed, status }: MenuFilters): MenuItem[] {
  // Drops an item only if the filter asks for the opposite state. "all" equals neither word, so it
  // keeps both.
  const wanted = items.filter(({ isActive }) => status !== (isActive ? 'inactive' : 'active'))
  // The search returns its matches in groups; flattening joins them in that order.
  return search(wanted, typed).flat()
}

export function preparationText({ productionMode }: MenuItem, { l }: Session): string {
  return productionMode === 'batch_prepared'
    ? l('Batch prepared', 'Bitegurwa mbere')
    : l('Made to order', 'Bitegurwa bitumijwe')
}

/** "Available · 15 cups" */
export function servingsText(item: MenuItem, { t, l, lang }: Session): string {
  // An item that isn't available returns early without a number, and one made in batches then asks
  // for a batch first.
  const inBatches = item.productionMode === 'batch_prepared'
  if (!item.available) return inBatches ? l('Prepare a batch first', 'Banza utegure batch') : t('unavailable')
  const word = inBatches ? l('Prepared available', 'Ibyateguwe bihari') : t('available')
  return `${word} · ${item.maxServings} ${unitLabel(item.unit, item.maxServings, lang)}`
}
