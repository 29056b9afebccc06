import { sqlTime } from '../../db/clock.ts'
import { mapId } from '../../db/globalIds.ts'
import { all, type Db, insert, tx, value } from '../../db/sql.ts'
import { audit } from '../../gateway/audit.ts'
import { idOf, safeText } from '../../gateway/input.ts'
import { type Access, operation, type Request, type Untrusted } from '../../gateway/operation.ts'
import { endingOf } from '../../journal/numbers.ts'
import { identity } from '../../journal/outbox.ts'
import { requireSale, saleView } from '../history/view.ts'
import { postReturn, type SaleReturnResult } from './post.ts'
import { readReturn, type SaleReturnRequest } from './read.ts'
import { previewReturn } from './refund.ts'
import { voidSale } from './voids.ts'

interface EarlierReturn {
  readonly id: number
  readonly returnNumber: string
  readonly totalRefund: number
  readonly reason: string
  readonly createdAt: string
  readonly createdBy: string
}

interface Namesake {
  readonly saleNumber: string
  readonly total: number
  readonly createdAt: string
}

/** The number as its till gave it, and the ending by which another computer tells it from one of its own. */
const saleNumberParts = /^(S-\d+-\d+)(?:-(.+))?$/

/** A copy that was printed at another computer has the ending that only that one needs. */
function findSale(db: Db, number: string): number | undefined {
  const withNumber = (text: string) => value<number>(db, 'SELECT id FROM sales WHERE sale_number = ?', text)
  const [, given, ending] = saleNumberParts.exec(number) ?? []
  const exact = withNumber(number)
  if (exact || !given || !ending) return exact
  const sale = withNumber(given)
  return sale && endingOf(deviceOf(db, sale)) === ending ? sale : undefined
}

function deviceOf(db: Db, saleId: number): string {
  const sender = value<string>(
    db,
    `SELECT device_id FROM v2_remote_event_provenance
     WHERE entity_type = 'sale' AND entity_id = ? AND event_type = 'sale.posted'`,
    mapId(db, 'sale', saleId) ?? null,
  )
  return sender ?? identity(db).deviceId
}

/** The other sales whose receipts show the same number: each till counts for itself. */
function namesakes(db: Db, { id, saleNumber }: { readonly id: number; readonly saleNumber: string }): Namesake[] {
  return all(
    db,
    // "." comes right after "-": all that goes on with an ending, and no longer number.
    `SELECT sale_number AS saleNumber, total, created_at AS createdAt FROM sales
     WHERE (sale_number = ?1 OR (sale_number > ?1 || '-' AND sale_number < ?1 || '.')) AND id <> ?2 ORDER BY id`,
    saleNumberParts.exec(saleNumber)?.[1] ?? saleNumber,
    id,
  )
}

/** A sale by the number on its receipt, with what can still come back of it. */
function saleLookup({ db, session }: Request, input: Untrusted<{ saleNumber: string }>) {
  const number = safeText(input.saleNumber, 'Sale number', 80)
  const sale = saleView(db, findSale(db, number) ?? 0)
  return {
    ...sale,
    namesakes: namesakes(db, sale),
    items: sale.items.map(({ id, unitCost, ...line }) => ({
      saleItemId: id,
      ...line,
      ...(session.role === 'owner' && { unitCost }),
    })),
    returns: all<EarlierReturn>(
      db,
      `SELECT r.id, r.return_number AS returnNumber, r.total_refund AS totalRefund, r.reason, r.created_at AS createdAt,
         u.full_name AS createdBy
       FROM sale_returns r JOIN users u ON u.id = r.created_by WHERE r.sale_id = ? ORDER BY r.id DESC`,
      sale.id,
    ),
  }
}

function returnSale({ db, session }: Request, input: Untrusted<SaleReturnRequest>): SaleReturnResult {
  return tx(db, () => postReturn(db, readReturn(db, session, input)))
}

/** The page prints the copy once it is on record. */
function recordReprint({ db, session }: Request, input: Untrusted<{ saleId: number }>): { id: number } {
  const { id: saleId, saleNumber } = requireSale(db, idOf(input.saleId))
  const user = session.userId
  return tx(db, () => {
    const id = insert(db, 'receipt_reprints', { sale_id: saleId, user_id: user, created_at: sqlTime() })
    audit(db, { user, action: 'RECEIPT_REPRINTED', type: 'sale', id: saleId, details: { saleNumber } })
    return { id }
  })
}

const cashiers: Access = { roles: ['owner', 'salesperson'] }

export const returnOperations = {
  saleLookup: operation(cashiers, saleLookup),
  previewReturn: operation(cashiers, previewReturn),
  returnSale: operation(cashiers, returnSale),
  voidSale: operation({ roles: ['owner'] }, voidSale),
  recordReprint: operation(cashiers, recordReprint),
}
