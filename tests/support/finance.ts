import type { TestShop } from './business.ts'

/** Of the categories that a new business has. */
export const [UTILITIES, TRANSPORT, CLEANING] = [2, 3, 6]

/** Opens the till of the person with the token, and answers its id and a way to ask what it should hold. */
export async function openTill(shop: TestShop, token: string, openingFloat: number) {
  const { id } = await shop.call('control', 'openShift', token, { openingFloat })
  const expected = async (): Promise<number> => (await shop.call('control', 'activeShift', token)).expectedCash
  return { id: id as number, expected }
}

/** Lets salespeople record expenses; `changes` says how. */
export async function allowStaffExpenses(shop: TestShop, changes: object): Promise<void> {
  const policy = await shop.asOwner('staffOperating', 'policy')
  const allowed = { enabled: true, salespersonEnabled: true, expectedRevision: policy.revision }
  await shop.asOwner('staffOperating', 'savePolicy', { ...policy, ...allowed, ...changes })
}
