import { useMemo, useState } from 'react'
import { useEntries, useProductScans, useUnsaved } from '../../../kit/index.ts'
import { findByCode } from '../../../kit/productSearch.ts'
import type { adjustmentTypes } from '../../../text/codeKeys.ts'
import { emptyTerms } from '../../purchases/delivery.ts'
import type { Product } from '../products.ts'

/** A unit, a cost and a tender belong to the product that they were chosen for. `unitId` is empty for its own unit. */
const noProduct = {
  productId: '',
  sought: '',
  unitId: '',
  purchaseUnitCost: '',
  tenderRequirementId: '',
}

const emptyMovement = () => ({
  ...emptyTerms(),
  ...noProduct,
  quantity: '',
  /** The name of the unit for which the quantity was typed. */
  typedFor: '',
  countedStock: '',
  reason: '',
  reference: '',
  note: '',
  type: 'DAMAGE' as (typeof adjustmentTypes)[number][0],
})

export type MovementForm = ReturnType<typeof useMovementForm>

/**
 * What a tab that receives or adjusts stock has in hand. It stays through a look at another tab or page. Each has its own:
 * goods that were begun as a loss would else be received.
 */
export function useMovementForm(all: readonly Product[] | undefined, reloadProduct: (id: number) => Promise<void>) {
  // The kind of adjustment stays: damaged goods seldom come alone.
  const entries = useEntries(emptyMovement, ['type'])
  /** What was scanned while a figure stood here and wasn't sent. */
  const [missed, setMissed] = useState<readonly string[]>([])
  const { productId } = entries.values
  useUnsaved(productId !== '')
  const products = useMemo(() => all?.filter(({ isActive }) => isActive) ?? [], [all])
  const product = useMemo(() => products.find(({ id }) => id === Number(productId)), [products, productId])
  const choose = (productId: string, sought: string) => {
    const { quantity } = entries.values
    const { unitOptions = [] } = products.find(({ id }) => id === Number(productId)) ?? {}
    // What was typed before any product counts for the first one, and a refused entry's unit for none but its own.
    const typedFor = (!entries.hasComeBack && entries.values.typedFor) || (unitOptions[0]?.displayUnit ?? '')
    // Where the product is corrected, 50 crates stay 50 crates, if it comes in crates too.
    const unit = quantity ? unitOptions.find(({ displayUnit }) => displayUnit === typedFor) : undefined
    entries.set({ ...noProduct, productId, sought, typedFor, unitId: String(unit?.unitId ?? '') })
    // Two refused boxes must not stay there as two pieces.
    if (entries.hasComeBack && typedFor !== entries.values.typedFor) entries.set({ quantity: '' })
    // The list may be hours old: its stock and its usual cost are those of then.
    if (productId) reloadProduct(Number(productId))
  }
  const recorded = () => reloadProduct(Number(productId))
  return { ...entries, all, products, product, choose, recorded, missed, setMissed }
}

/**
 * Scanned goods come into the form one after the other. `hasFigure` says that a figure stands there. Until it is sent,
 * what is scanned is only named.
 */
export function useMovementScans(form: MovementForm, hasFigure: boolean) {
  const { all = [], values, hasComeBack, missed, setMissed } = form
  const waits = hasFigure && !hasComeBack
  return useProductScans(all, (code) => {
    const name = findByCode(all, code)?.name ?? code
    const others = missed.filter((other) => other !== name)
    setMissed(waits ? [...others, name] : others)
    if (waits) return undefined
    if (hasComeBack) form.set({ ...emptyMovement(), type: values.type })
    form.choose('', code)
    return 0
  })
}
