/*
 * Offers the transfer functions to the roles owner and housekeeper. The list and the steps work on
 * the local database, while the branch directory alone is asked of the server over this device's
 * link. So it alone needs a connection, and the others go on without one.
 */
import type { Db } from '../../db/sql.ts'
import { isRecord } from '../../gateway/input.ts'
import { operation } from '../../gateway/operation.ts'
import { deviceCall, openLink } from '../../sync/transport.ts'
import { listTransfersV4 } from './records.ts'
import {
  cancelTransferV4,
  createTransferV4,
  dispatchTransferV4,
  linkTransferItemV4,
  receiveTransferV4,
} from './steps.ts'

/** The server's own record, of which the page reads this much. */
interface TransferBranch {
  readonly branch_id: string
  readonly name: string
  readonly current?: boolean
}

async function listTransferBranchesV4(db: Db): Promise<TransferBranch[]> {
  const link = openLink(db)
  if (!link) throw new Error('Connect this device to Quillmart Sync before using branch transfers')
  const { ok, status, error, body } = await deviceCall(link, '/sync/branches')
  // The server's own error text is shown if there is one: a status 503 without any reads "Branch
  // directory failed (503): request_failed".
  if (!ok) throw new Error(`Branch directory failed (${status}): ${error || 'request_failed'}`)
  return Array.isArray(body.branches) ? body.branches.filter((entry) => isRecord(entry as unknown)) : []
}

const keepers = { roles: ['owner', 'housekeeper'] } as const

export const transfers = {
  branches: operation(keepers, ({ db }) => listTransferBranchesV4(db)),
  list: operation(keepers, ({ db }) => listTransfersV4(db)),
  create: operation(keepers, createTransferV4),
  dispatch: operation(keepers, dispatchTransferV4),
  receive: operation(keepers, receiveTransferV4),
  cancel: operation(keepers, cancelTransferV4),
  linkItem: operation(keepers, linkTransferItemV4),
}
