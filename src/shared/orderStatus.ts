/** How far the preparation of a line, a station or a whole order has come. */
export type PreparationStatus = 'sent' | 'preparing' | 'ready' | 'served'
export type ServiceOrderStatus = PreparationStatus | 'checked_out' | 'cancelled'

const openOrderStatuses: readonly ServiceOrderStatus[] = ['sent', 'preparing', 'ready', 'served']
/** The same for SQL, whose index goes by them. */
export const isOpenStatus = `status IN (${openOrderStatuses.map((status) => `'${status}'`).join(', ')})`

/** Neither paid nor cancelled. */
export function isOrderOpen(status: ServiceOrderStatus): boolean {
  return openOrderStatuses.includes(status)
}

/** What the customer has been served can't be changed any more, only paid or cancelled. */
export function isOrderEditable(status: ServiceOrderStatus): boolean {
  return isOrderOpen(status) && status !== 'served'
}

/** The status of an order or of one of its stations, from its active lines. */
export function rolledUpStatus(lines: readonly { readonly status: string }[]): PreparationStatus {
  if (lines.every(({ status }) => status === 'served')) return 'served'
  if (lines.every(({ status }) => status === 'ready' || status === 'served')) return 'ready'
  return lines.every(({ status }) => status === 'sent') ? 'sent' : 'preparing'
}
