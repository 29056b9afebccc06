import type { BusinessSettings } from '../../bridge.ts'
import brandMarkImage from '../brand/mark.svg?inline'

export { brandMarkImage }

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

export function BusinessLogo({ settings, className = '', fallback = true }: BusinessLogoProps) {
  const logo = settings?.businessLogoDataUrl
  if (logo) return <img src={logo} alt="Business logo" className={`business-logo ${className}`} draggable={false} />
  return fallback ? <BrandMark className={className} /> : null
}
