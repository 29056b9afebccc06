/*
 * Maps the status of an order or station to a badge with its own tone and translated text.
 */
import type { ServiceOrderStatus } from '../../../shared/orderStatus.ts'
import { Badge, useText } from '../../kit/index.ts'

/**
 * The constant type keeps the tones as literals for Badge; a status without an entry would fail to
 * compile where looks is read.
 */
const looks = {
  sent: { tone: 'info' },
  preparing: { tone: 'warn' },
  ready: { tone: 'good' },
  served: { tone: 'good', icon: 'check' },
  checked_out: {},
  cancelled: { tone: 'danger' },
} as const

/** Of an order, or of one of its stations. */
export function OrderStatus({ status }: { readonly status: ServiceOrderStatus }) {
  const { t } = useText()
  return <Badge {...looks[status]}>{t(`orderStatus_${status}`)}</Badge>
}
