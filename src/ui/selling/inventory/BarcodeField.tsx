import { useMemo } from 'react'
import { bareCode } from '../../../shared/productCode.ts'
import { ScanField, useText } from '../../kit/index.ts'
import type { Product } from './products.ts'

interface Props {
  readonly products: readonly Product[]
  /** The one that is edited. */
  readonly own?: number
  readonly help?: string
  readonly value: string
  readonly onChange: (barcode: string) => void
}

/** Says which product has the code already. Left out, the same goods would have two stocks. */
export function BarcodeField({ products, own, help, ...field }: Props) {
  const { t, l } = useText()
  const code = bareCode(field.value)
  const bearer = useMemo(
    () => code && products.find(({ id, barcode }) => id !== own && barcode && bareCode(barcode) === code),
    [products, own, code],
  )
  const isTaken =
    bearer &&
    (bearer.isActive
      ? l(
          `${bearer.name} has this code. Enter more of it under “Receive stock”.`,
          `Iyi code ni iya ${bearer.name}. Ibyo wongeye kurangura byandike muri “Akira stock”.`,
        )
      : l(
          `${bearer.name} has this code, and is archived. The Owner can reactivate it, or clear its code under “Edit”.`,
          `Iyi code ni iya ${bearer.name}, cyabitswe hanze y’ibikoreshwa. Nyir’ubucuruzi ashobora kugisubizaho, cyangwa gusiba code yacyo muri “Hindura”.`,
        ))
  // The code of a new packaging takes the old one's place: behind it, the goods would never be found.
  return <ScanField label={t('barcode')} maxLength={80} help={isTaken || help} data-replaced {...field} />
}
