/** What an owner can choose in the settings, for all that reads, stores or shares the choice. */
export const businessTypes = ['retail', 'cafe', 'hybrid'] as const
export const priceOverridePolicies = ['none', 'within_range', 'owner_approval'] as const
export const reportLanguages = ['follow', 'en', 'rw'] as const
export const pulseModes = ['important', 'full'] as const
/** In hours. */
export const backupIntervals = [24, 168, 336, 720] as const
/** How many local backups are kept. */
export const backupRetentions: readonly number[] = [15, 30, 60, 90, 180]
