import type { Answer } from '../../bridge.ts'
import type { PageKey } from '../../shell/navigation.ts'

export type DashboardSnapshot = Answer<'dashboard', 'get'>
export type BusinessPulse = NonNullable<Answer<'online', 'pulse'>>

/** Opens a page, on this tab where it has any. */
export type Navigate = (page: PageKey, tab?: string) => void
