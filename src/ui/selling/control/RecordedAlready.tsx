import { namesSamePaper } from '../../../shared/reference.ts'
import { useText } from '../../kit/index.ts'

interface Props {
  readonly reference: string
  /** Those of the payments that the same customer made, or the same supplier got. */
  readonly earlier: readonly (string | null)[]
}

/** Said below a payment's reference. It refuses nothing: one transfer may pay several debts. */
export function RecordedAlready({ reference, earlier }: Props) {
  const { l } = useText()
  const isRecorded = earlier.some((one) => namesSamePaper(reference, one))
  return (
    // Its place is kept, so that it moves no field.
    <span className="between" style={{ visibility: isRecorded ? 'visible' : 'hidden' }}>
      {l('A payment with this reference is recorded already.', 'Ubwishyu bufite iyi nimero bwaranditswe.')}
    </span>
  )
}
