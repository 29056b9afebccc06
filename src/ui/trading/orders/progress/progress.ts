import type { OrderLinks, OwnOrder } from '../records.ts'

export type OpenTender = (tenderId: number, section: 'delivery' | 'money') => void

/** What every piece of a confirmed order's work gets. */
export interface Progress {
  readonly order: OwnOrder
  readonly links: OrderLinks
  /** Reads all panels again: a return changes what may be billed, a dispatch what may come back. */
  readonly refresh: () => Promise<unknown>
}

/** The request of a form that serves several operations: it keeps the one it was built for. */
export interface BuiltRequest {
  readonly send: () => Promise<unknown>
}

/** How a form gives up a failed request: the records are read first, since it may have been recorded all the same. */
export function droppedByReading(
  request: { readonly locked: boolean; readonly drop: () => void },
  refresh: Progress['refresh'],
) {
  const onDrop = () => {
    request.drop()
    return refresh()
  }
  return { locked: request.locked, onDrop }
}

interface Delivery {
  readonly id: number
  readonly orderLineId: number
  readonly quantity: number
}

/** The deliveries against which goods can come back. */
export function returnSources({ order, links }: Pick<Progress, 'order' | 'links'>) {
  const source = (sourceKind: 'warehouse' | 'supplier' | 'tender', delivery: Delivery, name: string) => ({
    id: `${sourceKind}:${delivery.id}`,
    name,
    quantity: delivery.quantity,
    input: { sourceKind, sourceId: delivery.id, lineId: delivery.orderLineId },
  })
  const goods = new Set(order.lines.filter(({ kind }) => kind === 'goods').map(({ id }) => id))
  return [
    ...links.warehouseDeliveries.map((one) => source('warehouse', one, one.proofReference)),
    ...links.directDeliveries.map((one) => source('supplier', one, one.proofReference)),
    ...links.deliveries
      .filter(({ status }) => status === 'accepted')
      .map((one) => source('tender', one, one.deliveryNumber)),
  ].filter(({ input }) => goods.has(input.lineId))
}
