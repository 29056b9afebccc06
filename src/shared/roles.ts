/** "housekeeper" is shown as inventory manager. */
export const userRoles = ['owner', 'housekeeper', 'salesperson'] as const
export type UserRole = (typeof userRoles)[number]
