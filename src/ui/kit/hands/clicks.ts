/**
 * Lets a press count only where the hand could see what it pressed. What has come to lie in the place of the last press must
 * have been in sight when the next one was made, and for a moment longer where that is the second half of a double click. On
 * the same button as before, that half is no press of its own. Two kinds of buttons are marked by `data-press`:
 * - "often": product cards, steppers and pagers. Every quick press counts.
 * - "waits": what would do harm unread. A second press on "Approve" approved the next employee's expense.
 * Both take no press at all for that moment where they have come under a resting hand. A key counts each time it goes down.
 */
import { presentText } from '../hooks/text.tsx'
import { toast } from '../toast.ts'
import { chooseByPress } from './chooseByKey.ts'

/** Time enough to see what has come under the hand. */
const MOMENT = 1500
/** The switch of a worn mouse springs back, and closes once more, so soon after its release. No finger is as quick. */
const REBOUND = 40
/** So many pixels a mouse moves in a hand that means to hold it still. */
const TREMBLING = 4
/** So many pixels from its last spot a finger may land that means the same one. */
const FINGERTIP = 15
/** A press that comes sooner behind another one is the second half of a double click. */
const DOUBLE_CLICK = 500

/** What a press is for: of an icon its button, and of a label its field. */
function controlOf(element: Element): Element {
  const control = element.closest('button, a, input, select, textarea, summary, label') ?? element
  return control instanceof HTMLLabelElement ? (control.control ?? control) : control
}

const controlUnder = ({ target }: Event) => controlOf(target as Element)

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

const wayBetween = (one: MouseEvent, other: MouseEvent) =>
  Math.hypot(one.screenX - other.screenX, one.screenY - other.screenY)

/**
 * A list that doesn't answer yet what was typed or chosen last takes no press, by mouse or by key. Whoever knows that the
 * first row will be the right one would open the old one: payments went to other customers that way.
 */
const isOutdated = ({ target }: Event) => (target as Element).closest('[data-outdated]') !== null

/** The last press that counted. */
interface Press {
  readonly event: MouseEvent
  readonly control: Element
  /** Since its click, the hand has neither moved away, nor scrolled or typed: then it looks for what comes. */
  rests: boolean
  /** What the page's last picture shows in that place, and since when somebody can see it. */
  shown: Element
  since: number
}

const controlAt = ({ clientX, clientY }: MouseEvent) =>
  controlOf(document.elementFromPoint(clientX, clientY) ?? document.body)

/** Calls back while a changed page is being drawn. Answers whether the last picture shows all changes. */
function watchPictures(onPicture: () => void): () => boolean {
  let showsAll = true
  const draw = () => {
    showsAll = true
    onPicture()
  }
  const changes = new MutationObserver(() => {
    if (showsAll) requestAnimationFrame(draw)
    showsAll = false
  })
  changes.observe(document, { subtree: true, childList: true, attributes: true, characterData: true })
  return () => showsAll
}

/** Whether the present press came soon behind another one. */
let isQuick = false

function guardUnseen(): void {
  let last: Press | undefined
  const isDrawn = watchPictures(() => {
    if (!last) return
    const press = last
    const shown = controlAt(press.event)
    if (shown === press.shown) return
    press.shown = shown
    press.since = Number.POSITIVE_INFINITY
    const see = () => {
      press.since = performance.now()
    }
    // Right behind the picture, which takes a slow computer long.
    scheduler.postTask(see, { priority: 'user-blocking' })
  })
  /** Since when somebody can see the control. What hasn't come to lie in the place of the last press was there before. */
  const seenSince = (control: Element): number => {
    const before = Number.NEGATIVE_INFINITY
    if (!last || control === last.control) return before
    const present = controlAt(last.event)
    if (present === last.control || (present !== control && !isQuick)) return before
    return present === last.shown || isDrawn() ? last.since : Number.POSITIVE_INFINITY
  }

  let isFinger = false
  const leave = () => {
    if (last) last.rests = false
  }
  hear('mousemove', (event) => {
    if (last && wayBetween(event, last.event) > (isFinger ? FINGERTIP : TREMBLING)) leave()
  })
  hear('keydown', leave)
  hear('wheel', leave)
  // A finger that scrolls.
  hear('pointercancel', leave)

  let isEarly = false
  let pressed: Element | undefined
  hear('pointerdown', (event) => {
    isFinger = event.pointerType === 'touch'
    // A finger's `mousedown` comes only when it is lifted, and the new rows may be there by then.
    isEarly = isOutdated(event)
    pressed = undefined
  })
  /** Counted or not. */
  let previous: MouseEvent | undefined
  let releasedAt = 0
  hear('mouseup', ({ timeStamp }) => {
    releasedAt = timeStamp
  })
  // By the events' own times: a slow computer may hear of two honest presses at once.
  hear('mousedown', (event) => {
    const { detail, timeStamp } = event
    // The browser's own count begins anew where a trembling hand has moved the mouse by three pixels.
    const way = previous ? wayBetween(event, previous) : 0
    const trembles = previous && way > 2 && way <= TREMBLING && timeStamp - previous.timeStamp < DOUBLE_CLICK
    isQuick = previous !== undefined && (trembles || detail > 1)
    // Behind a press on an outdated list, the next one is no second half.
    previous = isEarly ? undefined : event

    const control = controlUnder(event)
    const isRebound = detail > 1 && timeStamp - releasedAt < REBOUND
    const isSecondHalf = isQuick && control === last?.control && control.matches(pressedOnce)
    const mustBeRead = isQuick || (last?.rests && control.hasAttribute('data-press'))
    const isSeen = timeStamp - seenSince(control) >= (mustBeRead ? MOMENT : 0)
    // At the click it would be too late: the button would have the focus, and a press beside a dialog have closed it.
    if (isEarly || isRebound || isSecondHalf || !isSeen) return drop(event)
    pressed = control
    last = { event, control, rests: false, shown: control, since: timeStamp }
  })
  hear('click', (event) => {
    const byKey = event.detail === 0
    // A button that was still grey when the mouse went down has got no `mousedown`.
    const isMeant = byKey || (pressed !== undefined && controlUnder(event).contains(pressed))
    if (isOutdated(event) || !isMeant) drop(event)
    else if (last && !byKey) last.rests = true
  })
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

function guardHeldUp(): void {
  let pressed: Element | undefined
  let left: Element | null = null
  let hasChosen = false
  hear('pointerdown', (event) => {
    // Not at `mousedown`: a grey button gets none, but may wait for this choice. A finger may be about to scroll.
    hasChosen = event.pointerType === 'mouse' && chooseByPress(controlUnder(event))
  })
  hear('mousedown', (event) => {
    pressed = controlUnder(event)
    left = document.activeElement
    if (isQuick) return
    hasChosen ||= chooseByPress(pressed)
    isHeldUp = hasChosen
  })
  hear('click', (event) => {
    // By `pressed`: the refusal that is shown may have moved the button away from under the mouse.
    if (event.detail === 0 || !isHeldUp || !pressed?.matches(heldUp)) return
    // Else the next Enter would press the button.
    if (left instanceof HTMLElement) left.focus({ preventScroll: true })
    if (hasChosen) sayPressAgain()
    drop(event)
  })
}

export function guardClicks(): void {
  guardUnseen()
  // These hear only what counts.
  guardHeldUp()
  guardHeldEnter()
}
