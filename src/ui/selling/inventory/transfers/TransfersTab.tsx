/*
 * Lists stock transfers and offers the step that this branch may take on each one. The source
 * dispatches or cancels a created transfer; the destination links its own products to the items
 * and receives a dispatched one. Dispatch, cancel and receive share one path that sends the step
 * and then reads both transfers and stock again, while linking a product reads only the transfers.
 * New transfers are made in a dialog whose draft lives in the transfers passed in, so it outlasts
 * the dialog.
 */
import './transfers.css'
import { useMemo, useState } from 'react'
import type { StockTransferSnapshot as Transfer } from '../../../../connected/transfers/records.ts'
import { formatQuantity } from '../../../../shared/format/numbers.ts'
import { formatDateTime } from '../../../kit/format/dates.ts'
import {
  askText,
  Badge,
  Button,
  type Column,
  DataTable,
  EmptyState,
  Notice,
  PaginationBar,
  Panel,
  ProductPicker,
  TwoLines,
  toast,
  useAction,
  useApi,
  usePaged,
  usePageError,
  useText,
} from '../../../kit/index.ts'
import type { Product } from '../products.ts'
import { NewTransferDialog } from './NewTransferDialog.tsx'
import type { Transfers } from './useTransfers.ts'

interface Props {
  readonly transfers: Transfers
  readonly products: readonly Product[] | undefined
  readonly reloadStock: () => Promise<void>
}

const tones = { created: 'info', dispatched: 'warn', received: 'good', cancelled: undefined } as const

/**
 * Shown when the loaded list of other branches is empty. A failed request for the branches ends as
 * an empty list too, so this text has to fit both cases.
 */
const NOT_CONNECTED =
  'This computer and the destination branch must both be connected before a transfer can be created.'

export function TransfersTab({ transfers, products, reloadStock }: Props) {
  const api = useApi()
  const { lang } = useText()
  const [run, busy] = useAction()
  const [creating, setCreating] = useState(false)
  const { list, otherBranches, reload } = transfers
  const paged = usePaged(list?.rows ?? [])
  const active = useMemo(() => products?.filter(({ isActive }) => isActive) ?? [], [products])
  // Before the list has loaded, currentBranchId is undefined and no branch counts as this one, so
  // no step is offered.
  const isHere = (branchId: string) => branchId === list?.currentBranchId
  const branch = (id: string) => (isHere(id) ? 'This branch' : id.slice(0, 8))

  // The success message comes before the reload, so it doesn't wait for the lists. If the step
  // throws, neither happens. Stock is read again along with the transfers because a step may have
  // moved goods.
  const act = (step: () => Promise<unknown>, done: string) =>
    run(async () => {
      await step()
      toast.success(done)
      await Promise.all([reload(), reloadStock()])
    })
  async function cancel({ transferId, transferNumber }: Transfer): Promise<void> {
    const reason = await askText({
      title: transferNumber,
      label: 'Reason for cancelling this transfer?',
      confirmLabel: 'Cancel transfer',
      cancelLabel: 'Keep transfer',
      danger: true,
      maxLength: 250,
    })
    // An empty or dismissed prompt gives no reason, and then nothing is sent: a cancellation needs
    // a reason.
    if (reason) await act(() => api.transfers.cancel({ transferId, reason }), 'Transfer cancelled')
  }
  // Status and side together decide the buttons. A transfer from here to branch B shows Dispatch
  // and Cancel here while it is created, and nothing at B. Once dispatched, it shows nothing here
  // and Receive at B.
  function actionsOf(transfer: Transfer) {
    const { transferId, status, items } = transfer
    if (status === 'created' && isHere(transfer.sourceBranchId))
      return (
        <>
          <Button
            look="text"
            disabled={busy}
            onClick={() => act(() => api.transfers.dispatch({ transferId }), 'Transfer dispatched')}
          >
            Dispatch
          </Button>
          <Button look="text danger" disabled={busy} onClick={() => cancel(transfer)}>
            Cancel
          </Button>
        </>
      )
    if (status !== 'dispatched' || !isHere(transfer.destinationBranchId)) return null
    // Every item needs a local product before the goods can be received: with three items of which
    // one still has a null localProductId, the button stays disabled. The links are made in the
    // Items column.
    return (
      <Button
        look="text"
        disabled={busy || items.some(({ localProductId }) => localProductId === null)}
        onClick={() => act(() => api.transfers.receive({ transferId }), 'Transfer received')}
      >
        Receive
      </Button>
    )
  }

  const columns: Column<Transfer>[] = [
    {
      title: 'Transfer',
      cell: ({ transferNumber, transferId }) => (
        <TwoLines title={<span className="whole">{transferNumber}</span>} detail={transferId.slice(0, 8)} />
      ),
    },
    {
      title: 'Route',
      cell: ({ sourceBranchId, destinationBranchId }) => (
        <>
          <span className="whole">{branch(sourceBranchId)}</span>{' '}
          <span className="whole">→ {branch(destinationBranchId)}</span>
        </>
      ),
    },
    { title: 'Status', cell: ({ status }) => <Badge tone={tones[status]}>{status}</Badge> },
    {
      title: 'Items',
      // Only active products are offered for linking, whereas the dialog for a new transfer gets
      // the archived ones too and filters them itself.
      cell: (transfer) => (
        <TransferItems
          transfer={transfer}
          incoming={isHere(transfer.destinationBranchId)}
          products={active}
          reload={reload}
        />
      ),
    },
    { title: 'Updated', cell: ({ updatedAt }) => formatDateTime(updatedAt, lang) },
    { actions: true, cell: actionsOf },
  ]
  // The notice waits for a loaded, empty list of branches, but the New transfer button is disabled
  // while that list is still undefined as well. The table's rows stay undefined until the
  // transfers arrive, so loading isn't passed on as an empty list.
  return (
    <div className="transfer-list">
      {otherBranches?.length === 0 && <Notice type="info" message={NOT_CONNECTED} />}
      <Panel
        fill
        title="Branch stock transfers"
        description="Move base stock between enrolled branches with explicit dispatch and receiving confirmation."
        actions={
          <Button look="primary" icon="add" disabled={busy || !otherBranches?.length} onClick={() => setCreating(true)}>
            New transfer
          </Button>
        }
      >
        <DataTable
          label="Branch stock transfers"
          columns={columns}
          rows={list && paged.visible}
          rowKey={({ transferId }) => transferId}
          empty={
            <EmptyState
              title="No branch transfers yet"
              description="Create a transfer when stock needs to move to another connected branch."
            />
          }
        />
        {list && list.rows.length > 0 && <PaginationBar {...paged.bar} />}
      </Panel>
      {creating && (
        <NewTransferDialog transfers={transfers} products={products ?? []} onClose={() => setCreating(false)} />
      )}
    </div>
  )
}

interface ItemsProps {
  readonly transfer: Transfer
  readonly incoming: boolean
  readonly products: readonly Product[]
  readonly reload: () => Promise<void>
}

/**
 * The items of one transfer. On the receiving side each has a product picker until the transfer is
 * received or cancelled; after that only the name of the linked product remains. The sending side
 * sees neither.
 */
function TransferItems({ transfer: { transferId, status, items }, incoming, products, reload }: ItemsProps) {
  const api = useApi()
  const { setError, clearError } = usePageError()
  const mayLink = incoming && (status === 'created' || status === 'dispatched')
  // Without a lock: the next line may be chosen while this answer is on its way.
  function link(lineNo: number, productId: string): void {
    clearError()
    // The picker shows the localProductId of the loaded transfer, so a choice appears there only
    // after the reload. That reload also enables Receive once the last item is linked.
    api.transfers.linkItem({ transferId, lineNo, productId: Number(productId) }).then(reload, setError)
  }
  // The empty choice is ignored, so a link can be replaced here but not removed.
  return (
    <ul className="transfer-items">
      {items.map(({ lineNo, productName, quantity, baseUnit, localProductId, localProductName }) => (
        <li key={lineNo}>
          <span>
            {productName} · <span className="whole">{`${formatQuantity(quantity)} ${baseUnit}`}</span>
          </span>
          {mayLink ? (
            <ProductPicker
              aria-label={`Link destination product: ${productName}`}
              placeholder="Link destination product…"
              products={products}
              words={({ name, unit }) => `${name} · ${unit}`}
              value={String(localProductId ?? '')}
              onChange={(productId) => productId && link(lineNo, productId)}
            />
          ) : (
            incoming && localProductName && <span className="muted small">→ {localProductName}</span>
          )}
        </li>
      ))}
    </ul>
  )
}
