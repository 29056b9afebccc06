import { useRef } from 'react'
import { printOnly, toast, useAction, useApi, useText } from '../../kit/index.ts'

/** Prints the receipt inside `paper` once more. No copy is printed that isn't on record. */
export function useReprint(saleId: number) {
  const api = useApi()
  const { t } = useText()
  const paper = useRef<HTMLDivElement>(null)
  const [run, printing] = useAction()
  const reprint = () =>
    run(async () => {
      // Read first: the sale may be closed before the answer, and its copy is on record all the same.
      const receipt = paper.current?.firstElementChild
      await api.control.recordReprint({ saleId })
      toast.success(t('receiptReprintRecorded'))
      if (receipt) await printOnly(receipt)
    })
  return { paper, reprint, printing }
}
