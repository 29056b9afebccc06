/*
 * Collects a destination branch and item lines for a stock transfer and sends them through the
 * API. The draft is held by the parent's transfers state, so closing the dialog keeps what was
 * typed. After a successful create, the sent lines leave the draft, the dialog closes and the
 * transfers are read again.
 */
import { Dialog, SelectField, toast, useAction, useApi } from '../../../kit/index.ts'
import type { Product } from '../products.ts'
import { TransferLines } from './TransferLines.tsx'
import { draftAfter, type Transfers } from './useTransfers.ts'

interface Props {
  readonly transfers: Transfers
  readonly products: readonly Product[]
  readonly onClose: () => void
}

export function NewTransferDialog({
  transfers: { draft, setDraft, otherBranches = [], reload },
  products,
  onClose,
}: Props) {
  const api = useApi()
  const [run, busy] = useAction()
  const { destination, lines } = draft
  // A line without a product or a positive quantity is left out without a message: an empty
  // productId becomes 0, and text that is no number becomes NaN, which fails the comparison too.
  const items = lines
    .map(({ productId, quantity }) => ({ productId: Number(productId), quantity: Number(quantity) }))
    .filter(({ productId, quantity }) => productId > 0 && quantity > 0)
  const create = () =>
    run(async () => {
      if (!destination) throw new Error('Choose the destination branch.')
      if (items.length === 0) throw new Error('Add at least one product and quantity.')
      await api.transfers.create({ destinationBranchId: destination, items })
      // Reached only once the create has succeeded, so a failed one leaves the draft as typed. The
      // sent lines are taken from the draft as it is now, not as it was on submit.
      setDraft((now) => draftAfter(lines, now))
      onClose()
      toast.success('Stock transfer created')
      await reload()
    })
  return (
    <Dialog
      title="New branch stock transfer"
      onClose={onClose}
      waits
      onSubmit={create}
      submitLabel="Create transfer"
      submitDisabled={!destination || items.length === 0}
      busy={busy}
      busyLabel="Working…"
    >
      <SelectField
        label="Destination branch"
        data-focus
        value={destination}
        onChange={(destination) => setDraft({ ...draft, destination })}
        options={[['', 'Choose branch…'], ...otherBranches.map(({ branch_id, name }) => [branch_id, name] as const)]}
      />
      <h3>Transfer items</h3>
      <TransferLines
        lines={lines}
        onChange={(change) => setDraft((now) => ({ ...now, lines: change(now.lines) }))}
        products={products}
      />
    </Dialog>
  )
}
