import type { UserRole } from './roles.ts'

/** Who is signed in, as every handler sees it. The last two belong to staff whom the cloud manages. */
export interface Session {
  readonly userId: number
  readonly fullName: string
  readonly username: string
  readonly role: UserRole
  readonly staffId?: string
  readonly staffGrant?: string
}

/** The one text for every way in which a session ends while in use; page and back end recognise it letter for letter. */
export const SESSION_EXPIRED = 'Session expired. Please sign in again.'
