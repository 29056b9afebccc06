import { isColour } from '../gateway/input.ts'
import { acceptedLogo } from './logo.ts'

/** The business as its papers name it. */
export interface Company {
  readonly name: string
  readonly tin: string | null
  readonly phone: string | null
  readonly email: string | null
  readonly address: string | null
  /** Empty where there is none that a page may show. */
  readonly logoDataUrl: string
  /** Of the rule under the letterhead: "#167466". */
  readonly primaryColor: string
}

/** The settings, or a sale's frozen copy of them. */
interface Business {
  readonly shopName?: string
  readonly tin?: string | null
  readonly contactPhone?: string | null
  readonly contactEmail?: string | null
  readonly address?: string | null
  readonly businessLogoDataUrl?: string | null
  readonly primaryColor?: string
}

export function companyOf(business: Business | null, unnamed: string): Company {
  return {
    name: business?.shopName || unnamed,
    tin: business?.tin || null,
    phone: business?.contactPhone || null,
    email: business?.contactEmail || null,
    address: business?.address || null,
    logoDataUrl: acceptedLogo(business?.businessLogoDataUrl),
    primaryColor: isColour(business?.primaryColor) ? business.primaryColor : '#167466',
  }
}

export type Contact = 'phone' | 'email' | 'address'

/** The tax number, then the ways to reach the business, as far as they are known. */
export function contactLine(
  company: Company,
  separator = ' · ',
  contacts: readonly Contact[] = ['phone', 'email', 'address'],
): string {
  return [company.tin && `TIN: ${company.tin}`, ...contacts.map((contact) => company[contact])]
    .filter(Boolean)
    .join(separator)
}
