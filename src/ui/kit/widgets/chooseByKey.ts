import type { KeyboardEvent } from 'react'
import { flushSync } from 'react-dom'

/**
 * Lets a choice be made without a look, as in other programs: the arrow opens the list at the next choice, and Tab takes
 * what the list points at and goes on. Until then nothing changes, for a choice may fill or empty other fields.
 * Browsers that don't draw the list by our styles need none of this.
 */
export function chooseByKey(event: KeyboardEvent<HTMLSelectElement>): void {
  const { currentTarget: select, target, key, altKey, ctrlKey } = event
  if (altKey || ctrlKey) return
  // While the list is open, the focus is on one of its choices.
  if (target instanceof HTMLOptionElement) {
    if (key === 'Tab' && movesCursor(select, target)) event.preventDefault()
  } else if ((key === 'ArrowDown' || key === 'ArrowUp') && CSS.supports('appearance', 'base-select')) {
    event.preventDefault()
    select.showPicker()
    const choices = [...select.options].filter(({ disabled }) => !disabled)
    const next =
      key === 'ArrowDown'
        ? choices.find(({ index }) => index > select.selectedIndex)
        : choices.findLast(({ index }) => index < select.selectedIndex)
    next?.focus()
  }
}

/** Takes the choice. The answer says whether that has moved the cursor, as it does to the rate of a foreign currency. */
function movesCursor(select: HTMLSelectElement, choice: HTMLOptionElement): boolean {
  // This closes the list, as a select of two lines has none.
  select.size = 2
  select.size = 0
  // With our styles Tab would stay here. Taken away under an open list, they would not come back.
  select.style.appearance = 'none'
  requestAnimationFrame(() => {
    select.style.appearance = ''
  })
  select.focus()
  if (choice.selected) return false
  choice.selected = true
  flushSync(() => select.dispatchEvent(new Event('change', { bubbles: true })))
  return select.isConnected && document.activeElement !== select
}
