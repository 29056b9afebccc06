/**
 * Lets a click count only where it was meant. A double click is one press, and what that has brought under the mouse
 * doesn't get the second half. Two kinds of buttons are marked by `data-press`:
 * - "often": product cards, steppers and pagers. Every quick press counts.
 * - "waits": what would do harm unread. A second press on "Approve" approved the next employee's expense.
 * Both take no press for a moment when they are new under the resting mouse. A key counts each time it goes down.
 */
import { presentText } from '../hooks/text.tsx'
import { toast } from '../toast.ts'
import { chooseByPress } from './chooseByKey.ts'

/** How long a button that has come under the resting mouse takes no press: time enough to see what lies there now. */
const WAIT = 1500
/** The switch of a worn mouse springs back, and closes once more, so soon after its release. No finger is as quick. */
const REBOUND = 40
/** So many pixels a mouse moves in a hand that means to hold it still. */
const TREMBLING = 4
/** So many pixels from its last spot a finger may land that means the same one. */
const FINGERTIP = 15
/** A press that comes sooner behind another one is the second half of a double click. */
const DOUBLE_CLICK = 500

/** What a press is for: of an icon its button, and of a label its field. */
function controlUnder({ target }: Event): Element {
  const element = target as Element
  const control = element.closest('button, a, input, select, textarea, summary, label') ?? element
  return control instanceof HTMLLabelElement ? (control.control ?? control) : control
}

/** A double click on one of these is one press. In a text it selects a word. */
const pressedOnce = 'button:not([data-press="often"]), summary, [type="checkbox"], [type="file"]'

/** Listens before the page does, and may keep the event from it by `drop`. */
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
  // A finger's `mousedown` comes only when it is lifted, and the new rows may be there by then.
  hear('pointerdown', (event) => {
    isEarly = isOutdated(event)
  })
  hear('mousedown', (event) => {
    // Else the old row would get the focus, and the next Enter open it.
    if (isEarly) drop(event)
  })
  hear('click', (event) => {
    // The new rows may have come while the button of the mouse was down.
    if ((isEarly && event.detail > 0) || isOutdated(event)) drop(event)
  })
}

/**
 * Follows quick presses in a row. The browser's own count begins anew where a trembling hand has moved the mouse by three
 * pixels, and the second half of a double click on "Review & complete sale" recorded the sale.
 */
function watchSeries() {
  let last: MouseEvent | undefined
  let releasedAt = 0
  let isRebound = false
  let isQuick = false
  /** What the series began on, and since when somebody can see what that has brought. */
  let first: Element | undefined
  let seenSince = 0
  let begins = true
  hear('mouseup', ({ timeStamp }) => {
    releasedAt = timeStamp
  })
  // By the events' own times: a slow computer may hear of two honest presses at once.
  hear('mousedown', (event) => {
    const { detail, screenX, screenY, timeStamp } = event
    const way = last ? Math.hypot(screenX - last.screenX, screenY - last.screenY) : 0
    const trembles = last && way > 2 && way <= TREMBLING && timeStamp - last.timeStamp < DOUBLE_CLICK
    last = event
    isRebound = detail > 1 && timeStamp - releasedAt < REBOUND
    isQuick = trembles || detail > 1
    const control = controlUnder(event)
    // Whoever presses on and on has seen by now which button lies there, and means that one.
    begins = !isQuick || !first || (control !== first && timeStamp - seenSince >= WAIT)
    if (begins) first = control
    // What was pressed while a slow computer stood still is heard late, and nobody could see anything meanwhile.
    const now = performance.now()
    if (control === first || now - timeStamp > DOUBLE_CLICK) seenSince = now
    // `guardOutdated` drops this press, so the next one begins the series.
    if (isOutdated(event)) first = undefined
  })
  return {
    /** Whether the last press came soon behind another one. */
    isQuick: () => isQuick,
    /**
     * Not the spring of a worn switch, nor the second half of a double click: that is dropped on most buttons, and on all
     * that the first half has brought under the mouse.
     */
    isMeant: (control: Element) => !isRebound && (begins || (control === first && !control.matches(pressedOnce))),
  }
}

/** The last press. It is forgotten once the mouse moves away, somebody scrolls, or a key is pressed. */
interface Rest {
  readonly pressed: Element
  readonly x: number
  readonly y: number
  /** What lies under the mouse now, and since when. */
  under: Element
  since: number
}

/** Tells whether the last press has brought a button under the resting mouse that must be read before it is pressed. */
function watchRest() {
  let rest: Rest | undefined
  let isFinger = false
  hear('pointerdown', ({ pointerType }) => {
    isFinger = pointerType === 'touch'
  })
  /** Only its next tap tells what lies under a finger. It counts as there since the last tap, or each would wait. */
  const notice = (under: Element) => {
    if (rest && rest.under !== under) Object.assign(rest, { under, since: isFinger ? rest.since : performance.now() })
  }
  hear('mousemove', ({ screenX, screenY }) => {
    if (rest && Math.hypot(screenX - rest.x, screenY - rest.y) > (isFinger ? FINGERTIP : TREMBLING)) rest = undefined
  })
  // Whoever types or scrolls sees what comes: a search's first card must sell, also where the last one was pressed.
  const forget = () => {
    rest = undefined
  }
  hear('keydown', forget)
  hear('wheel', forget)
  // The browser sends it also when the page changes below a mouse that rests.
  hear('mouseover', (event) => notice(controlUnder(event)))
  return {
    isUnread(control: Element): boolean {
      notice(control)
      const waits = control.hasAttribute('data-press')
      return waits && rest !== undefined && control !== rest.pressed && performance.now() - rest.since < WAIT
    },
    begin(pressed: Element, { screenX: x, screenY: y }: MouseEvent): void {
      rest = { pressed, x, y, under: pressed, since: performance.now() }
    },
  }
}

/**
 * Of a held Enter only the first press counts. The next ones would go wherever that has led: whoever chose another
 * product also booked the old figure. In a text of several lines they go on adding some.
 */
function guardHeldEnter(): void {
  let pressed: EventTarget | null = null
  hear('keydown', (event) => {
    if (event.key !== 'Enter') return
    if (!event.repeat) pressed = event.target
    else if (event.target !== pressed || !(pressed instanceof HTMLTextAreaElement)) drop(event)
  })
}

/** Something must be read before a button goes on: a refusal, or what a choice has changed in other fields. */
let isHeldUp = false

/**
 * For a field that refuses only when it is left. The press that has left it then reaches cards, fields and tabs, but no
 * button that would go on with the old figure. Nor do the quick presses that follow: the refusal may come late, between
 * them.
 */
export function dropPress(): void {
  isHeldUp = true
}

function sayPressAgain(): void {
  const { l } = presentText()
  toast.hint(
    l(
      'Your choice was taken. Nothing else was done yet: press the button again.',
      'Ibyo wahisemo byafashwe. Nta kindi cyakozwe: ongera ukande buto.',
    ),
  )
}

/** The buttons that go on with a figure. Those of a choice don't, nor do those of the sidebar. */
const heldUp = 'button:not([data-press="often"], [aria-pressed], [role="tab"], aside *)'

export function guardClicks(): void {
  // This listens first: a press that is dropped below must still count in its series.
  const series = watchSeries()
  const rest = watchRest()
  guardOutdated()
  guardHeldEnter()
  const isMeant = (control: Element) => series.isMeant(control) && !rest.isUnread(control)

  let pressed: Element | undefined
  let left: Element | null = null
  let hasChosen = false
  hear('pointerdown', (event) => {
    pressed = undefined
    // Not at `mousedown`: a grey button gets none, but may wait for this choice. A finger may be about to scroll.
    hasChosen = event.pointerType === 'mouse' && chooseByPress(controlUnder(event))
  })
  hear('mousedown', (event) => {
    pressed = controlUnder(event)
    left = document.activeElement
    if (!series.isQuick()) {
      hasChosen ||= chooseByPress(pressed)
      isHeldUp = hasChosen
    }
    // At the click it would be too late: the button would have the focus, and a press beside a dialog have closed it.
    if (!isMeant(pressed)) drop(event)
  })
  hear('click', (event) => {
    if (event.detail === 0) return
    // The button was still grey when the mouse went down: the second half of a double click recorded a sale.
    if (!pressed) return drop(event)
    const control = controlUnder(event)
    // By `pressed`, not `control`: the refusal that is shown may have moved the button away from under the mouse.
    const isDropped = isHeldUp && pressed.matches(heldUp)
    // Else the next Enter would press the button.
    if (isDropped && left instanceof HTMLElement) left.focus({ preventScroll: true })
    if (isDropped && hasChosen) sayPressAgain()
    if (isDropped || !isMeant(control)) drop(event)
    else rest.begin(control, event)
  })
}
