import { type RefObject, useRef } from 'react'
import { placeOf, useKeystrokes, writesCharacter } from '../../kit/index.ts'
import type { Coded } from '../../kit/productSearch.ts'
import { scannedBehind } from '../../kit/scans.ts'

const typesItself = 'input:not([type="checkbox"]), select, textarea'

/**
 * A scanner types wherever the focus happens to be. On a button its digits would be lost, and its Enter would press that
 * button once more; in a customer's name they would stay, and the product be given away. So what is typed outside a
 * field goes to the search field, and any other text gives the code up and is again what it was. `sell` gets the code, and
 * where its Enter came.
 */
export function useScannerKeys(
  searchField: RefObject<HTMLInputElement | null>,
  products: readonly Coded[],
  sell: (code: string, place: Element) => void,
): void {
  const latest = useRef(sell)
  latest.current = sell
  useKeystrokes((written, event) => {
    const field = searchField.current
    if (!event || !(event.target instanceof Element)) return false
    const { key, timeStamp, target } = event
    if (key === 'Enter') {
      const scan = scannedBehind(products, written, placeOf(target), timeStamp)
      if (!scan) return false
      event.preventDefault()
      event.stopPropagation()
      // The first digit may have chosen from a list, which sends the others to the search field.
      const first = written[scan.start]
      if (first?.field !== field) first?.undo()
      // Not this drawing's: taking the choice back has changed the cart.
      latest.current(scan.code, target)
      return true
    }
    if (writesCharacter(event) && key !== ' ' && field && !field.closest('[inert]') && !target.closest(typesItself)) {
      field.focus()
      field.select()
    }
    return false
  })
}
