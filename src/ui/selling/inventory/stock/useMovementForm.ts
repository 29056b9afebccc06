import { useMemo } from 'react'
import { useFields } from '../../../kit/index.ts'
import type { adjustmentTypes } from '../../../text/codeKeys.ts'
import { useDeliveryForm } from '../../purchases/useDeliveryForm.ts'
import type { Product } from '../products.ts'

/** `unitId` is empty for the product's own unit. */
const emptyMovement = {
  productId: '',
  unitId: '',
  quantity: '',
  countedStock: '',
  purchaseUnitCost: '',
  tenderRequirementId: '',
  reason: '',
  reference: '',
  note: '',
}

export type MovementForm = ReturnType<typeof useMovementForm>

/** What the tabs that receive and adjust stock have in hand. It stays through a failure and a look at another tab. */
export function useMovementForm(all: readonly Product[] | undefined, reloadProduct: (id: number) => Promise<void>) {
  const fields = useFields({ ...emptyMovement, type: 'DAMAGE' as (typeof adjustmentTypes)[number][0] })
  const delivery = useDeliveryForm()
  const { productId } = fields.values
  const products = useMemo(() => all?.filter(({ isActive }) => isActive) ?? [], [all])
  const product = useMemo(() => products.find(({ id }) => id === Number(productId)), [products, productId])
  /** The kind of adjustment stays: damaged goods seldom come alone. */
  const startAnew = () => {
    fields.set(emptyMovement)
    return Promise.all([delivery.startAnew(), reloadProduct(Number(productId))])
  }
  return { ...fields, delivery, products, product, startAnew }
}
