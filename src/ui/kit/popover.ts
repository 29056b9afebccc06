const GAP = 4
/** A page leaves so much free at its sides. */
const MARGIN = 24

/**
 * Lays an open popover at the control that stands before it, and keeps it there: below, or above where only there is
 * room. Whatever the page loads meanwhile moves the control as scrolling does, so it looks at every frame. Call it when
 * the popover opens; it ends with it. (Styles alone could do it, but not in the browsers of 2023.)
 */
export function keepAtControl(popover: HTMLElement): void {
  const control = popover.previousElementSibling
  if (!control) return
  // It goes out of sight with its control, as when a table is scrolled.
  const sight = new IntersectionObserver((changes) => {
    popover.style.visibility = changes.at(-1)?.isIntersecting ? '' : 'hidden'
  })
  sight.observe(control)
  let above = false
  const lay = () => {
    if (!popover.matches(':popover-open')) return sight.disconnect()
    const { left, right, top, bottom, width } = control.getBoundingClientRect()
    popover.style.setProperty('--control-width', `${width}px`)
    const { offsetWidth, offsetHeight } = popover
    const fitsBelow = bottom + GAP + offsetHeight <= innerHeight
    const fitsAbove = top - GAP - offsetHeight >= 0
    // A list that gets shorter while somebody types stays on its side.
    if (above ? !fitsAbove : !fitsBelow) above = !fitsBelow
    const x = left + offsetWidth <= innerWidth - MARGIN ? left : right - offsetWidth
    const y = above ? top - GAP - offsetHeight : bottom + GAP
    popover.style.left = `${Math.max(0, x)}px`
    popover.style.top = `${Math.max(0, y)}px`
    requestAnimationFrame(lay)
  }
  requestAnimationFrame(lay)
}
