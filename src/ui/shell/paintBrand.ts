import type { BusinessSettings } from '../bridge.ts'
import { brandPalette, contrastRatio, DARK_INK, ensureContrast, mixColors, WHITE_INK } from '../kit/format/colors.ts'

/** Gives the whole page the business's colours. They stay after sign-out, for the business's own sign-in screen. */
export function paintBrand(settings: BusinessSettings): void {
  const { primary, secondary, primaryInk, onPrimary, onSecondary } = brandPalette(
    settings.primaryColor,
    settings.secondaryColor,
  )
  const colours = {
    '--brand-primary': primary,
    '--brand-secondary': secondary,
    '--primary': primaryInk,
    '--on-primary': onPrimary,
    '--on-secondary': onSecondary,
    '--brand-hover': marked(primary, onPrimary, 0.1),
    '--brand-pressed': marked(primary, onPrimary, 0.16),
    '--sidebar-hover': marked(secondary, onSecondary, 0.08),
    '--sidebar-current': marked(secondary, onSecondary, 0.15),
    '--sidebar-quiet': ensureContrast(mixColors(secondary, onSecondary, 0.72), secondary),
  }
  const root = document.documentElement
  for (const [name, colour] of Object.entries(colours)) root.style.setProperty(name, colour)
  root.dataset.background = settings.backgroundTheme || 'neutral'
}

/** The fill with some of its text's colour, or of the opposite where that would pale the text. */
function marked(fill: string, ink: string, share: number): string {
  const lifted = mixColors(fill, ink, share)
  if (contrastRatio(lifted, ink) >= 4.5) return lifted
  return mixColors(fill, ink === WHITE_INK ? DARK_INK : WHITE_INK, share)
}
