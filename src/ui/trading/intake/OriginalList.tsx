import { Button, TwoLines } from '../../kit/index.ts'

interface Props {
  readonly originals: readonly { readonly id: number; readonly name: string; readonly size: number }[]
  readonly saveLabel: string
  readonly busy: boolean
  readonly onSave: (id: number) => void
}

/** The buyer's files that a record keeps, each with the way to get it back. */
export function OriginalList({ originals, saveLabel, busy, onSave }: Props) {
  return (
    <ul className="stack">
      {originals.map(({ id, name, size }) => (
        <li key={id} className="row">
          <TwoLines title={name} detail={`${Math.ceil(size / 1024)} KiB`} />
          <Button look="text" icon="download" className="end" disabled={busy} onClick={() => onSave(id)}>
            {saveLabel}
          </Button>
        </li>
      ))}
    </ul>
  )
}
