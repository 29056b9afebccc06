import type { ComponentProps, MouseEvent } from 'react'
import { flushSync } from 'react-dom'
import { Button } from './Button.tsx'

type Props = Omit<ComponentProps<typeof Button>, 'onClick'> & { readonly onAdd: () => void }

/**
 * Adds a line to a form. It stands right below the lines: Tab comes there behind the last field, Enter opens a line with
 * the cursor in it, and the button stays in sight for the next one.
 */
export function AddLine({ onAdd, ...button }: Props) {
  const add = ({ currentTarget }: MouseEvent) => {
    flushSync(onAdd)
    const field = firstFieldAbove(currentTarget)
    field?.focus({ preventScroll: true })
    currentTarget.scrollIntoView({ block: 'nearest' })
    // In a low window the rest of the line fills the place.
    field?.scrollIntoView({ block: 'nearest' })
  }
  return <Button {...button} onClick={add} />
}

/** Of the last line. It is a table's row or an element of its own. */
function firstFieldAbove(button: Element): HTMLElement | null | undefined {
  let place: Element | null = button
  while (place && !place.previousElementSibling?.querySelector('input')) place = place.parentElement
  const lines = place?.previousElementSibling
  const line = lines?.querySelector('tbody > tr:last-child') ?? lines
  return line?.querySelector('input, textarea')
}

/**
 * For the button that takes a line out of a form: `{...removal(() => …, line.name, line.price)}`, with all that the line
 * holds. Behind the last field, Tab goes past it: whoever types without a look presses Enter there, and lost the line. One
 * that is still empty came by an Enter too many, and must go by the keys, too.
 */
export const removal = (remove: () => void, ...held: readonly unknown[]) => ({
  tabIndex: held.some(Boolean) ? -1 : 0,
  onClick({ currentTarget }: MouseEvent<HTMLElement>): void {
    // The next line may get this button, and the next Enter would take that one out.
    currentTarget.blur()
    remove()
  },
})
