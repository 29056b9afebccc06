import type { KeyboardEvent } from 'react'
import { flushSync } from 'react-dom'

/**
 * Lets a choice be made without a look, as in other programs: the arrow opens the list at the next choice, and Tab or a
 * press elsewhere takes what the list points at. Until then nothing changes, for a choice may fill or empty other fields.
 * Browsers that don't draw the list by our styles need none of this.
 */
export function chooseByKey(event: KeyboardEvent<HTMLSelectElement>): void {
  const { currentTarget: select, target, key, altKey, ctrlKey } = event
  if (altKey || ctrlKey) return
  // While the list is open, the focus is on one of its choices.
  if (target instanceof HTMLOptionElement) {
    if (key === 'Tab' && closeWith(target)) event.preventDefault()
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

/** A press elsewhere takes the choice, too. The answer says whether there was one. */
export function chooseByPress(pressed: Element): boolean {
  const choice = document.activeElement
  const select = choice?.closest('select')
  if (!(choice instanceof HTMLOptionElement) || choice.selected || !select || select.contains(pressed)) return false
  select.focus()
  take(select, choice)
  return true
}

/** Closes the list with this choice. Answers whether that moved the cursor, as it does to a foreign currency's rate. */
export function closeWith(choice: HTMLOptionElement): boolean {
  const select = choice.closest('select')
  if (!select) return false
  // This closes the list, as a select of two lines has none.
  select.size = 2
  select.size = 0
  // With our styles the select would keep the Tab. Taken away under an open list, they would not come back.
  select.style.appearance = 'none'
  requestAnimationFrame(() => {
    select.style.appearance = ''
  })
  select.focus()
  if (choice.selected) return false
  take(select, choice)
  return select.isConnected && document.activeElement !== select
}

function take(select: HTMLSelectElement, choice: HTMLOptionElement): void {
  choice.selected = true
  flushSync(() => select.dispatchEvent(new Event('change', { bubbles: true })))
}
