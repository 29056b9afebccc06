import { hexToRgb, type Rgb, relativeLuminance } from '../../../shared/format/colors.ts'

/**
 * Owners choose their two brand colours freely. The page keeps them as they are and finds the text colours that stay
 * readable on them, and a shade of the primary that can itself be read on white.
 */
const DEFAULT_PRIMARY_COLOR = '#1D4ED8'
const DEFAULT_SECONDARY_COLOR = '#0F172A'
export const WHITE_INK = '#FFFFFF'
export const DARK_INK = '#0F172A'

const READABLE = 4.5

/** "#abc" and "#aabbcc" as "#AABBCC"; anything else gives the fallback. */
export function normalizeHexColor(value: unknown, fallback: string): string {
  const text = String(value ?? '')
    .trim()
    .toUpperCase()
  if (/^#[0-9A-F]{6}$/.test(text)) return text
  return /^#[0-9A-F]{3}$/.test(text) ? text.replace(/[0-9A-F]/g, '$&$&') : fallback
}

function rgbToHex(channels: Rgb): string {
  const pair = (channel: number) =>
    Math.min(255, Math.max(0, Math.round(channel)))
      .toString(16)
      .padStart(2, '0')
  return `#${channels.map(pair).join('').toUpperCase()}`
}

/** From 1, the same, to 21, black on white. */
export function contrastRatio(one: string, other: string): number {
  const a = relativeLuminance(normalizeHexColor(one, WHITE_INK))
  const b = relativeLuminance(normalizeHexColor(other, WHITE_INK))
  return (Math.max(a, b) + 0.05) / (Math.min(a, b) + 0.05)
}

export function mixColors(from: string, to: string, ratio: number): string {
  const share = Math.min(1, Math.max(0, ratio))
  const target = hexToRgb(to)
  const mixed = hexToRgb(from).map((channel, i) => channel + ((target[i] as number) - channel) * share)
  return rgbToHex(mixed as unknown as Rgb)
}

function strongerInk(background: string): string {
  return contrastRatio(background, DARK_INK) >= contrastRatio(background, WHITE_INK) ? DARK_INK : WHITE_INK
}

/** The text colour for a fill of this colour. */
export function readableTextOn(color: string): string {
  return strongerInk(normalizeHexColor(color, DEFAULT_PRIMARY_COLOR))
}

/** The colour itself where it can be read on the background, else its first stronger shade that can. */
export function ensureContrast(color: string, background = WHITE_INK, target = READABLE): string {
  const own = normalizeHexColor(color, DEFAULT_PRIMARY_COLOR)
  const ground = normalizeHexColor(background, WHITE_INK)
  const ink = strongerInk(ground)
  for (let step = 0; step <= 20; step++) {
    const shade = mixColors(own, ink, step / 20)
    if (contrastRatio(shade, ground) >= target) return shade
  }
  return ink
}

interface BrandPalette {
  readonly primary: string
  readonly secondary: string
  readonly primaryInk: string
  readonly onPrimary: string
  readonly onSecondary: string
  readonly previewText: string
  readonly primaryAdjusted: boolean
}

export function brandPalette(primaryColor: unknown, secondaryColor: unknown): BrandPalette {
  const primary = normalizeHexColor(primaryColor, DEFAULT_PRIMARY_COLOR)
  const secondary = normalizeHexColor(secondaryColor, DEFAULT_SECONDARY_COLOR)
  const primaryInk = ensureContrast(primary)
  return {
    primary,
    secondary,
    primaryInk,
    onPrimary: readableTextOn(primary),
    onSecondary: readableTextOn(secondary),
    previewText: readableTextOn(mixColors(primary, secondary, 0.5)),
    primaryAdjusted: primaryInk !== primary,
  }
}
