import { type RefObject, useRef } from 'react'
import { isFigureField, useKeystrokes, writesCharacter } from '../../kit/index.ts'
import type { Keystroke, Scan } from '../../kit/scans.ts'

const typesItself = 'input:not([type="checkbox"]), select, textarea'

interface Scans {
  /** What these keys end with, if a scanner sent it. */
  readonly find: (keys: readonly Keystroke[], enteredAt: number, intoText: boolean) => Scan | undefined
  /** Gets the code, and where its Enter came. */
  readonly sell: (code: string, place: EventTarget | null) => void
}

/**
 * A scanner types wherever the focus happens to be. On a button its digits would be lost, and its Enter would press that
 * button once more; in a customer's name they would stay, and the product be given away. So what is typed outside a
 * field goes to the search field, and any other text gives the code up and is again what it was.
 */
export function useScannerKeys(searchField: RefObject<HTMLInputElement | null>, scans: Scans): void {
  const latest = useRef(scans)
  latest.current = scans
  useKeystrokes((event, written) => {
    const { key, timeStamp, target } = event
    const field = searchField.current
    if (key === 'Enter') {
      const intoText = target instanceof Element && target.matches('input, textarea') && !isFigureField(target)
      const scan = scans.find(written, timeStamp, intoText)
      if (!scan) return
      event.preventDefault()
      event.stopPropagation()
      // The first digit may have chosen from a list, which sends the others to the search field.
      const first = written[scan.start]
      if (first?.place !== field) first?.undo()
      // Not this drawing's: taking the choice back has changed the cart.
      latest.current.sell(scan.code, target)
    } else if (writesCharacter(event) && key !== ' ' && field && !field.closest('[inert]')) {
      if (target instanceof Element && target.closest(typesItself)) return
      field.focus()
      field.select()
    }
  })
}
