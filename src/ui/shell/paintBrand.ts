import type { BusinessSettings } from '../bridge.ts'
import { brandPalette, contrastRatio, DARK_INK, ensureContrast, mixColors, WHITE_INK } from '../kit/format/colors.ts'

/** Gives the whole page the business's colours. They stay after sign-out, for the business's own sign-in screen. */
export function paintBrand(settings: BusinessSettings): void {
  const { primary, secondary, primaryInk, onPrimary, onSecondary } = brandPalette(
    settings.primaryColor,
    settings.secondaryColor,
  )
  // Marked entries of the sidebar take some of their text's colour, or of its opposite where that would pale the text.
  const marked = (share: number) => {
    const lifted = mixColors(secondary, onSecondary, share)
    if (contrastRatio(lifted, onSecondary) >= 4.5) return lifted
    return mixColors(secondary, onSecondary === WHITE_INK ? DARK_INK : WHITE_INK, share)
  }
  const colours = {
    '--brand-primary': primary,
    '--brand-secondary': secondary,
    '--primary': primaryInk,
    '--secondary': secondary,
    '--on-primary': onPrimary,
    '--on-secondary': onSecondary,
    '--sidebar-hover': marked(0.08),
    '--sidebar-current': marked(0.15),
    '--sidebar-quiet': ensureContrast(mixColors(secondary, onSecondary, 0.72), secondary),
  }
  const root = document.documentElement
  for (const [name, colour] of Object.entries(colours)) root.style.setProperty(name, colour)
  root.dataset.background = settings.backgroundTheme || 'neutral'
}
