import { sqlTime } from '../../db/clock.ts'
import { all, insert, tx, value } from '../../db/sql.ts'
import { audit } from '../../gateway/audit.ts'
import { idOf, safeText } from '../../gateway/input.ts'
import { type Access, operation, type Request, type Untrusted } from '../../gateway/operation.ts'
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

/** A sale by the number on its receipt, with what can still come back of it. */
function saleLookup({ db, session }: Request, input: Untrusted<{ saleNumber: string }>) {
  const number = safeText(input.saleNumber, 'Sale number', 80)
  const sale = saleView(db, value<number>(db, 'SELECT id FROM sales WHERE sale_number = ?', number) ?? 0)
  return {
    ...sale,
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
  const sale = requireSale(db, idOf(input.saleId))
  return tx(db, () => {
    const id = insert(db, 'receipt_reprints', { sale_id: sale.id, user_id: session.userId, created_at: sqlTime() })
    audit(db, { user: session.userId, action: 'RECEIPT_REPRINTED', type: 'sale', id: sale.id })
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
