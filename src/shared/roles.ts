/** "housekeeper" is shown as inventory manager. */
export type UserRole = 'owner' | 'salesperson' | 'housekeeper'

export const userRoles: ReadonlySet<string> = new Set(['owner', 'housekeeper', 'salesperson'])
