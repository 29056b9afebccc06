/** How long a control that has come under the resting mouse waits: time enough to see what lies there now. */
const WAIT = 1500
/** A hand on a mouse is never quite still. */
const TREMBLING = 4

/** The last press, for as long as the mouse rests there, nobody scrolls and no key is pressed. */
interface Rest {
  readonly pressed: Element
  readonly x: number
  readonly y: number
  under: Element
  since: number
}

function controlUnder({ target }: Event): Element {
  const element = target as Element
  const control = element.closest('button, a, input, select, textarea, summary, label') ?? element
  return control instanceof HTMLLabelElement ? (control.control ?? control) : control
}

/**
 * Lets a click count only where it was meant. What a press has brought under the mouse gets neither the second half of a
 * double click nor, where it bears `data-press`, a second press that comes before anybody can have read it: the next
 * employee's expense was approved that way, and the next product sold. Keys always count.
 */
export function guardClicks(): void {
  let first: Element | undefined
  let begun = 0
  let rest: Rest | undefined

  window.addEventListener(
    'mousemove',
    ({ screenX, screenY }) => {
      if (rest && Math.hypot(screenX - rest.x, screenY - rest.y) > TREMBLING) rest = undefined
    },
    true,
  )
  // Whoever types or scrolls looks for what comes: the first card that a search finds lies where the last one was pressed.
  const forget = () => {
    rest = undefined
  }
  window.addEventListener('keydown', forget, true)
  window.addEventListener('wheel', forget, true)
  // The engine also tells when something else comes to lie under a mouse that rests.
  window.addEventListener(
    'mouseover',
    (event) => {
      const under = controlUnder(event)
      if (rest && rest.under !== under) Object.assign(rest, { under, since: performance.now() })
    },
    true,
  )
  const isNew = (control: Element): boolean => {
    const now = performance.now()
    if (rest && rest.under !== control) Object.assign(rest, { under: control, since: now })
    return (
      control.hasAttribute('data-press') && rest !== undefined && control !== rest.pressed && now - rest.since < WAIT
    )
  }
  // A press that won't count would still take the focus along, and the next Enter press what lies there.
  window.addEventListener(
    'mousedown',
    (event) => {
      const control = controlUnder(event)
      if ((event.detail === 2 && control !== first) || isNew(control)) event.preventDefault()
    },
    true,
  )
  window.addEventListener(
    'click',
    (event) => {
      const { detail, screenX: x, screenY: y } = event
      if (detail === 0) return
      const now = performance.now()
      const control = controlUnder(event)
      // Who presses on and on means what lies there by now: the engine counts all of it as one double click.
      if (detail === 1 || (detail > 2 && now - begun >= WAIT)) {
        first = control
        begun = now
      }
      const isElsewhere = detail > 1 && (control !== first || control.getAttribute('data-press') === 'once')
      if (isElsewhere || isNew(control)) {
        event.preventDefault()
        event.stopImmediatePropagation()
      } else {
        rest = { pressed: control, x, y, under: control, since: now }
      }
    },
    true,
  )
}
