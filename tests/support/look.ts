/*
 * Looks through the visible elements of a page for layout and contrast faults and answers them as
 * sentences. `findFaults` runs in the browser, so its helpers must stay inside it. For text it
 * finds the colour behind, lays the text colour over that and compares the brightness of the two.
 */
import type { Page } from 'playwright-core'

/** What a person would find wrong with how the page looks right now: cut or pale text, sideways scrolling. */
export function faultsInSight(page: Page): Promise<string[]> {
  return page.evaluate(findFaults)
}

/** Runs in the page, which gets only this function's own text. */
function findFaults(): string[] {
  // A set, so faults with the same wording are told once.
  const faults = new Set<string>()
  const name = (element: Element) =>
    `${element.tagName.toLowerCase()}.${element.getAttribute('class') ?? ''} "${element.textContent?.trim().slice(0, 40)}"`

  // Painting one pixel turns any CSS colour that the browser understands into numbers.
  const canvas = new OffscreenCanvas(1, 1).getContext('2d', { willReadFrequently: true })
  type Colour = readonly [red: number, green: number, blue: number, alpha: number]
  const read = (css: string): Colour => {
    if (!canvas) throw new Error('No canvas')
    // Without clearing, a translucent colour would mix with the one read before.
    canvas.clearRect(0, 0, 1, 1)
    canvas.fillStyle = css
    canvas.fillRect(0, 0, 1, 1)
    const [red = 0, green = 0, blue = 0, alpha = 0] = canvas.getImageData(0, 0, 1, 1).data
    return [red, green, blue, alpha / 255]
  }
  const over = ([r, g, b, a]: Colour, [x, y, z]: Colour): Colour => {
    // Black at half strength over white gives 0 × 0.5 + 255 × 0.5 = 127.5.
    const mix = (top: number, under: number) => top * a + under * (1 - a)
    return [mix(r, x), mix(g, y), mix(b, z), 1]
  }
  // Relative luminance as WCAG defines it: 0 for black, 1 for white.
  const light = ([r, g, b]: Colour) => {
    const part = (channel: number) =>
      channel <= 10.3 ? channel / 255 / 12.92 : ((channel / 255 + 0.055) / 1.055) ** 2.4
    return 0.2126 * part(r) + 0.7152 * part(g) + 0.0722 * part(b)
  }
  /** The colour behind an element; none where a picture or a gradient lies there. */
  const behind = (element: Element | null): Colour | undefined => {
    // Above the root element lies the white of the browser's own canvas.
    if (!element) return [255, 255, 255, 1]
    const style = getComputedStyle(element)
    if (style.backgroundImage !== 'none') return undefined
    const own = read(style.backgroundColor)
    if (own[3] === 1) return own
    const under = behind(element.parentElement)
    return under && over(own, under)
  }

  if (document.documentElement.scrollWidth > innerWidth) faults.add('the page scrolls sideways')
  for (const element of document.body.querySelectorAll<HTMLElement>('*')) {
    if (element.closest('[inert], svg, datalist, :disabled, [aria-busy="true"]')) continue
    if (!element.checkVisibility({ opacityProperty: true, visibilityProperty: true })) continue
    const style = getComputedStyle(element)
    const isScroller = /auto|scroll/.test(style.overflowX)
    // One pixel is allowed for rounding; inline elements have a `clientWidth` of 0 and are left
    // out.
    const wider = element.scrollWidth > element.clientWidth + 1 && element.clientWidth > 0
    if (element.matches('main') && wider) faults.add('the main area scrolls sideways')
    if (element.matches('.dialog') && element.offsetLeft + element.offsetWidth > innerWidth)
      faults.add('the dialog reaches out of the window')
    // An ordinary mouse has no other way to what lies beside it.
    const underside = element.offsetHeight - element.clientTop - element.clientHeight
    if (wider && isScroller && underside === Number.parseFloat(style.borderBottomWidth))
      faults.add(`scrolls sideways without a bar: ${name(element)}`)
    // Only the element's own text counts, so a parent isn't blamed for its children's.
    const hasText = [...element.childNodes].some((node) => node.nodeType === Node.TEXT_NODE && node.textContent?.trim())
    // A title excuses the cut, since it can show the whole text.
    if (wider && !isScroller && (hasText || element.matches('button')) && !element.title) {
      faults.add(`cut: ${name(element)}`)
    }
    if (!hasText || element.matches('option, select')) continue
    const ground = behind(element)
    // Over a picture or gradient there is no single colour to compare with.
    if (!ground) continue
    const [one, other] = [light(over(read(style.color), ground)), light(ground)]
    const contrast = (Math.max(one, other) + 0.05) / (Math.min(one, other) + 0.05)
    // WCAG asks 4.5 for ordinary text. Grey #777 on white reaches 1.05 / 0.234, about 4.48, and is
    // reported.
    if (contrast < 4.5) faults.add(`contrast ${contrast.toFixed(2)}: ${name(element)}`)
  }
  return [...faults]
}
