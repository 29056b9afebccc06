/** The long readings. Access is checked and the input read here; the reader thread does the rest. */
import type { DayRange } from '../db/localDay.ts'
import { reportRange } from '../gateway/input.ts'
import { type Access, operation, type Request, type Untrusted } from '../gateway/operation.ts'
import { salesPage } from '../sales/history/list.ts'
import { type OrderScope, ordersPage, readOrderScope } from '../sales/orders/list.ts'
import { cashiers } from '../sales/orders/requests.ts'
import { addDays } from '../shared/format/dates.ts'
import { type PageInput, readPage } from '../shared/paging.ts'
import { type ReadingInput, type ReadingName, read } from './reader.ts'

const owner: Access = { roles: ['owner'] }

type Period = Untrusted<Partial<DayRange>>

/** A reading may have waited for a restore: it is then of a business to which nobody has signed in. */
async function readFor<Name extends ReadingName>({ hold }: Request, name: Name, ...input: ReadingInput<Name>) {
  const again = hold('Business changed while the report was read. Open it again.')
  const answer = await read(name, ...input)
  again()
  return answer
}

/** A week of sales is listed at once, and need not stand behind a long report. */
function listSales(request: Request, input: Untrusted<PageInput & Partial<DayRange>>) {
  const range = reportRange(input)
  const asked = readPage(input)
  const isShort = addDays(range.to, -7) < range.from
  return isShort ? salesPage(request.db, range, asked) : readFor(request, 'salesPage', range, asked)
}

/** Only a search among past orders reads them all. */
function listOrders(request: Request, input: Untrusted<PageInput & { scope?: OrderScope }>) {
  const scope = readOrderScope(input.scope)
  const asked = readPage(input)
  const isShort = scope === 'active' || !asked.search
  return isShort ? ordersPage(request.db, scope, asked) : readFor(request, 'ordersPage', scope, asked)
}

export const dashboard = { get: operation(owner, (request) => readFor(request, 'dashboardData')) }

export const auditLog = {
  list: operation(owner, (request: Request, input: Untrusted<PageInput>) =>
    readFor(request, 'auditPage', readPage(input)),
  ),
}

export const periodOperations = {
  get: operation(owner, (request: Request, input: Period) => readFor(request, 'periodReport', reportRange(input))),
}

export const summaryOperations = {
  summary: operation(owner, (request: Request, input: Period) =>
    readFor(request, 'financeSummary', reportRange(input)),
  ),
}

export const salesListOperations = { list: operation(owner, listSales) }

export const orderListOperations = { list: operation(cashiers, listOrders) }

export const pulseOperations = { pulse: operation(owner, (request) => readFor(request, 'businessPulseNow')) }
