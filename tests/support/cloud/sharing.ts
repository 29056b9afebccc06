/*
 * Decides by an event's type whether the business shares it, and lets a device read or change that
 * choice. The push of the journal asks here for each new event, so a change counts from the next
 * one on.
 */
import { type CloudState, ok, type Route, refusal } from './model.ts'

/**
 * The part before the first dot decides: `subcategory.created` belongs to inventory,
 * `shift_close.created` to sales. A type that fits no pattern is not shared.
 */
const domains: Readonly<Record<string, RegExp>> = {
  inventory: /^(unit|(sub)?category|product\w*|stock_\w+|inventory\w*|transfer|supplier)\./,
  sales: /^(sale|shift)\w*\./,
  customers: /^(customer|receivable\w*)\./,
  finance: /^(expense|payable\w*|purchasing_advance|purchase)\./,
  trading: /^(tender|quotation|customer_order)\./,
  settings: /^tax_profile\./,
}

/** The six flags: those named are on, or all where none is named. */
export const sharedDomains = (...shared: string[]) =>
  Object.fromEntries(Object.keys(domains).map((domain) => [domain, shared.length === 0 || shared.includes(domain)]))

export function isShared({ sharing }: CloudState, eventType: string): boolean {
  if (eventType === 'bootstrap.empty') return true
  return (
    sharing.enabled && Object.entries(domains).some(([name, types]) => sharing.domains[name] && types.test(eventType))
  )
}

export const sharingRoutes = ({ sharing }: CloudState): Route[] => [
  { at: 'GET /cloud-sharing', token: 'device', answer: () => ok(sharing) },
  {
    at: 'POST /owner/cloud-sharing',
    token: 'device',
    answer({ body: { expected_revision, enabled, domains } }) {
      if (expected_revision !== sharing.revision) return refusal(409, 'sharing_revision_conflict')
      // Changes the state's own object, which `isShared` reads. Revision 4 becomes 5, so a second
      // request that expects 4 is refused.
      return ok(Object.assign(sharing, { enabled, domains, revision: sharing.revision + 1, owner_selected: true }))
    },
  },
]
