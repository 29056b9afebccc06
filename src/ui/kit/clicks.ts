/** How long a control that has come under the resting mouse waits: time enough to see what lies there now. */
const WAIT = 1500
/** The switch of a worn mouse springs back, and closes once more, so soon after its release. No finger is as quick. */
const REBOUND = 40
/** A hand on a mouse is never quite still. */
const TREMBLING = 4
/** And no finger finds its spot again to the point. */
const FINGERTIP = 15

function controlUnder({ target }: Event): Element {
  const element = target as Element
  const control = element.closest('button, a, input, select, textarea, summary, label') ?? element
  return control instanceof HTMLLabelElement ? (control.control ?? control) : control
}

/** It books or decides something: a double click on it is one press. */
function isCommand(control: Element): boolean {
  const press = control.getAttribute('data-press')
  return press === 'once' || press === 'next'
}

/** It goes on and off, or takes the focus along: a double click on it is one press, too. */
const isToggle = (control: Element) =>
  control.matches('summary, [type="checkbox"], [role="tab"], button:is([aria-expanded], [aria-pressed])')

/** Hears it before the page does. */
function hear<Type extends keyof WindowEventMap>(type: Type, listener: (event: WindowEventMap[Type]) => void): void {
  window.addEventListener(type, listener, true)
}

function drop(event: Event): void {
  event.preventDefault()
  event.stopImmediatePropagation()
}

const isOutdated = ({ target }: Event) => (target as Element).closest('[data-outdated]') !== null

/**
 * A list that doesn't answer yet what was typed or chosen last takes no press, by mouse or by key. Whoever knows that the
 * first row will be the right one would open the old one: payments went to other customers that way.
 */
function guardOutdated(): void {
  let isEarly = false
  // Of a finger the engine tells the rest only when it is lifted.
  hear('pointerdown', (event) => {
    isEarly = isOutdated(event)
  })
  hear('mousedown', (event) => {
    // The focus stays where it is, too.
    if (isEarly) drop(event)
  })
  hear('click', (event) => {
    // The answer may have come while it was held.
    if ((isEarly && event.detail > 0) || isOutdated(event)) drop(event)
  })
}

/** Tells whether a press comes from the spring of a worn switch. */
function watchSwitch(): () => boolean {
  let releasedAt = 0
  let isRebound = false
  hear('mouseup', ({ timeStamp }) => {
    releasedAt = timeStamp
  })
  hear('mousedown', ({ detail, timeStamp }) => {
    // By the events' own times: a slow computer may hear of two honest presses at once.
    isRebound = detail > 1 && timeStamp - releasedAt < REBOUND
  })
  return () => isRebound
}

/** Tells whether a press is but the second half of a double click, which counts only on cards, steppers and their like. */
function watchDoubleClicks(): (control: Element, detail: number) => boolean {
  /** What a series of quick presses is for, and the engine's count at the press that began it. */
  let first: Element | undefined
  let firstCount = 1
  /** When it was pressed last. */
  let pressedAt = 0
  hear('mousedown', (event) => {
    const { detail } = event
    const control = controlUnder(event)
    const now = performance.now()
    // Who presses on and on means what lies there by now: the engine counts all of it as one double click.
    if (detail === 1 || first === undefined || (detail > 2 && control !== first && now - pressedAt >= WAIT)) {
      first = control
      firstCount = detail
    }
    if (control === first) pressedAt = now
    // What comes too early does nothing, so whoever presses again begins.
    if (isOutdated(event)) first = undefined
  })
  return (control, detail) =>
    detail > 1 && detail !== firstCount && (control !== first || isCommand(control) || isToggle(control))
}

/** The last press, for as long as the mouse rests there, nobody scrolls and no key is pressed. */
interface Rest {
  readonly pressed: Element
  readonly x: number
  readonly y: number
  under: Element
  since: number
}

/** Tells whether a press has brought the control under the resting mouse, so lately that nobody can have read it. */
function watchRest() {
  let rest: Rest | undefined
  let isFinger = false
  hear('pointerdown', ({ pointerType }) => {
    isFinger = pointerType === 'touch'
  })
  /** Of a finger the engine tells only with its next tap what lies there: that counts as there since the last press. */
  const notice = (under: Element) => {
    if (rest && rest.under !== under) Object.assign(rest, { under, since: isFinger ? rest.since : performance.now() })
  }
  hear('mousemove', ({ screenX, screenY }) => {
    if (rest && Math.hypot(screenX - rest.x, screenY - rest.y) > (isFinger ? FINGERTIP : TREMBLING)) rest = undefined
  })
  // Whoever types or scrolls looks for what comes: the first card that a search finds lies where the last one was pressed.
  const forget = () => {
    rest = undefined
  }
  hear('keydown', forget)
  hear('wheel', forget)
  // The engine also tells when something else comes to lie under a mouse that rests.
  hear('mouseover', (event) => notice(controlUnder(event)))
  return {
    isUnread(control: Element): boolean {
      notice(control)
      const press = control.getAttribute('data-press')
      const waits = press === 'often' || press === 'once'
      return waits && rest !== undefined && control !== rest.pressed && performance.now() - rest.since < WAIT
    },
    begin(pressed: Element, { screenX: x, screenY: y }: MouseEvent): void {
      rest = { pressed, x, y, under: pressed, since: performance.now() }
    },
  }
}

/**
 * A held Enter is one press, but for new lines of the text in which it went down. The first has led on to another field or
 * button, which would get the next one: the old figure behind a newly chosen product was booked.
 */
function guardHeldEnter(): void {
  let pressed: EventTarget | null = null
  hear('keydown', (event) => {
    if (event.key !== 'Enter') return
    if (!event.repeat) pressed = event.target
    else if (event.target !== pressed || !(pressed instanceof HTMLTextAreaElement)) drop(event)
  })
}

let leavesRefusal = false

/**
 * For a field that refuses, when it is left, what was typed there. The command whose press has left it would go on with
 * the old figure before anybody has read why, so it doesn't get this press. Every other control does, such as a card.
 * The same holds for a refusal that comes late: who waits for a grey command presses on and on, and must pause to read.
 */
export function dropPress(): void {
  leavesRefusal = true
}

/**
 * Lets a click count only where it was meant. What a press has brought under the mouse gets neither the second half of a
 * double click nor, where its `data-press` says so, a second press that comes before anybody can have read it: the next
 * employee's expense was approved that way, and the next product sold. A key counts each time it goes down. The values
 * of `data-press`:
 * - "often", for cards and steppers: waits as long as it is new under the mouse, and every quick press counts.
 * - "once", for commands: waits too, and a double click is one press.
 * - "next", for the command that ends a form or a step: a double click is one press, but whoever knows the way goes on.
 */
export function guardClicks(): void {
  // Each hears of a press before it is asked, and before it is dropped.
  const isRebound = watchSwitch()
  const isSecondHalf = watchDoubleClicks()
  const rest = watchRest()
  guardOutdated()
  guardHeldEnter()
  const isMeant = (control: Element, detail: number) =>
    !isRebound() && !isSecondHalf(control, detail) && !rest.isUnread(control)

  let pressed: Element | undefined
  let left: Element | null = null
  hear('mousedown', (event) => {
    pressed = controlUnder(event)
    left = document.activeElement
    if (event.detail === 1) leavesRefusal = false
    // It would still take the focus along, and the next Enter press what lies there. The dark around a dialog closes it as
    // soon as it hears of a press.
    if (!isMeant(pressed, event.detail)) drop(event)
  })
  hear('click', (event) => {
    if (event.detail === 0) return
    const control = controlUnder(event)
    // The refusal may have moved the command away from under the mouse. The next Enter must not press it either.
    const isDropped = leavesRefusal && pressed !== undefined && isCommand(pressed)
    if (isDropped && left instanceof HTMLElement) left.focus({ preventScroll: true })
    if (isDropped || !isMeant(control, event.detail)) drop(event)
    else rest.begin(control, event)
  })
}
