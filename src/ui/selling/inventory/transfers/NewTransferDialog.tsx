import { formatQuantity } from '../../../../shared/format/numbers.ts'
import {
  Button,
  Dialog,
  IconButton,
  NumberField,
  ProductField,
  SelectField,
  toast,
  useAction,
  useApi,
} from '../../../kit/index.ts'
import type { Product } from '../products.ts'
import { emptyDraft, type NewTransferLine, newLine, type Transfers } from './useTransfers.ts'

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
  const setLines = (lines: NewTransferLine[]) => setDraft({ ...draft, lines })
  const change = (line: NewTransferLine, changes: Partial<NewTransferLine>) =>
    setLines(lines.map((other) => (other === line ? { ...line, ...changes } : other)))
  const items = lines
    .map(({ productId, quantity }) => ({ productId: Number(productId), quantity: Number(quantity) }))
    .filter(({ productId, quantity }) => productId > 0 && quantity > 0)
  const create = () =>
    run(async () => {
      if (!destination) throw new Error('Choose the destination branch.')
      if (items.length === 0) throw new Error('Add at least one product and quantity.')
      await api.transfers.create({ destinationBranchId: destination, items })
      setDraft(emptyDraft)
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
      {lines.map((line, index) => (
        <div key={line.key} className="transfer-entry">
          <ProductField
            label="Product"
            labelHidden={index > 0}
            emptyChoice="Choose product…"
            products={products}
            words={({ name, stockQuantity, unit }) => `${name} · ${formatQuantity(stockQuantity)} ${unit}`}
            value={line.productId}
            onChange={(productId) => change(line, { productId })}
          />
          <NumberField
            label="Quantity"
            labelHidden={index > 0}
            min={0.001}
            step={0.001}
            value={line.quantity}
            onChange={(quantity) => change(line, { quantity })}
          />
          {lines.length > 1 && (
            <IconButton
              icon="close"
              label="Remove line"
              onClick={() => setLines(lines.filter((other) => other !== line))}
            />
          )}
        </div>
      ))}
      <div className="below-fields">
        <Button look="text" once={false} onClick={() => setLines([...lines, newLine((lines.at(-1)?.key ?? 0) + 1)])}>
          + Add product
        </Button>
      </div>
    </Dialog>
  )
}
