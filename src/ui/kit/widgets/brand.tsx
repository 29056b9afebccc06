/*
 * Shows how a business presents itself: its logo or the product's sign, a preview of its two
 * colours, and the choice of page background. `BrandPreview` draws its logo through
 * `BusinessLogo`, which hands over to `BrandMark` when there is none, so both follow one fallback.
 * Nothing chosen is kept here: a pressed background goes to the caller, and the mark moves once a
 * new `value` comes back.
 */
import type { BusinessSettings } from '../../bridge.ts'
import brandMarkImage from '../brand/mark.svg?inline'
import { brandPalette } from '../format/colors.ts'
import { useText } from '../hooks/text.tsx'

/** The product's own sign. */
export function BrandMark({ className }: { readonly className?: string }) {
  return <img src={brandMarkImage} alt="ORVANTA" className={className} draggable={false} />
}

interface BusinessLogoProps {
  readonly settings: Pick<BusinessSettings, 'businessLogoDataUrl'> | null | undefined
  readonly className?: string
  /** Shows the product's sign where the business has no logo. */
  readonly fallback?: boolean
}

/**
 * `className` defaults to an empty string because it is put into a template: left undefined, it
 * would add the class "undefined".
 */
export function BusinessLogo({ settings, className = '', fallback = true }: BusinessLogoProps) {
  // Missing settings, a null logo and an empty string all count as no logo.
  const logo = settings?.businessLogoDataUrl
  if (logo) return <img src={logo} alt="Business logo" className={`business-logo ${className}`} draggable={false} />
  return fallback ? <BrandMark className={className} /> : null
}

interface BrandPreviewProps {
  readonly name: string
  readonly look: Pick<BusinessSettings, 'primaryColor' | 'secondaryColor'> & {
    readonly businessLogoDataUrl?: string | null
  }
}

/** How the chosen colours look together. */
export function BrandPreview({ name, look }: BrandPreviewProps) {
  const { t } = useText()
  // Take all three colours from this one call: the text colour is worked out together with the two
  // it stands on.
  const { primary, secondary, previewText } = brandPalette(look.primaryColor, look.secondaryColor)
  return (
    <div
      className="brand-preview"
      style={{ background: `linear-gradient(135deg, ${primary}, ${secondary})`, color: previewText }}
    >
      <BusinessLogo settings={{ businessLogoDataUrl: look.businessLogoDataUrl ?? null }} />
      <b>{name}</b>
      <small>{t('poweredBy')}</small>
    </div>
  )
}

type Background = BusinessSettings['backgroundTheme']

/**
 * Each pair holds the stored theme and the key of its word, in the order of the buttons. A theme
 * without a pair gets no button, and the type checker does not object.
 */
const backgrounds = [
  ['neutral', 'backgroundNeutral'],
  ['warm', 'backgroundWarm'],
  ['cool', 'backgroundCool'],
] as const

interface BackgroundFieldProps {
  readonly help?: string
  readonly value: Background
  /**
   * Also called when the theme that is already on is pressed.
   */
  readonly onChange: (value: Background) => void
}

/** The tint of the page behind the panels. */
export function BackgroundField({ help, value, onChange }: BackgroundFieldProps) {
  const { t } = useText()
  return (
    <div className="field">
      <span className="field-label">{t('background')}</span>
      {/* biome-ignore lint/a11y/useSemanticElements: a fieldset cannot be laid out as a row */}
      <div role="group" aria-label={t('background')} className="chips swatches">
        {backgrounds.map(([theme, name]) => (
          <button key={theme} type="button" aria-pressed={theme === value} onClick={() => onChange(theme)}>
            <i data-background={theme} />
            {t(name)}
          </button>
        ))}
      </div>
      {help && <span className="field-help">{help}</span>}
    </div>
  )
}
