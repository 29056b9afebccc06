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
  let above = false
  const lay = () => {
    if (!control || !popover.matches(':popover-open')) return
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
    // The control may have been scrolled out of its list or dialog.
    const isInSight = document.elementsFromPoint((left + right) / 2, (top + bottom) / 2).includes(control)
    popover.style.visibility = isInSight ? '' : 'hidden'
    requestAnimationFrame(lay)
  }
  requestAnimationFrame(lay)
}
