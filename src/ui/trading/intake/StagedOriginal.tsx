/*
 * Shows the name of a held file with a button to let it go, and nothing while there is none. The
 * host holds the file, so onRemove must clear it there.
 */
import type { OriginalSource } from '../../../shared/intake/files.ts'
import { Button, useText } from '../../kit/index.ts'

interface Props {
  readonly label: string
  readonly original: OriginalSource | undefined
  readonly onRemove: () => void
}

/** The customer's file, which goes with the next save. */
export function StagedOriginal({ label, original, onRemove }: Props) {
  const { l } = useText()
  if (!original) return null
  return (
    <div className="notice info row" role="status">
      <p className="grow">
        {label}: <b>{original.name}</b>
      </p>
      <Button size="small" onClick={onRemove}>
        {l('Remove', 'Kuraho')}
      </Button>
    </div>
  )
}
