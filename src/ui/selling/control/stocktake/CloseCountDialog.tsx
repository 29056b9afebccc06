/*
 * Asks for the reason to end a stock count and then either cancels it or restarts it. The closing
 * prop picks the texts, the danger look and the request, and both requests carry the same id and
 * reason. Afterwards the open callback shows the resulting count.
 */
import { useState } from 'react'
import { Dialog, TextAreaField, toast, useAction, useApi, useText } from '../../../kit/index.ts'

export type Closing = 'cancel' | 'restart'

interface Props {
  readonly countId: number
  readonly closing: Closing
  readonly open: (id: number) => Promise<void>
  readonly onClose: () => void
}

/** The owner gives a count up, for good or for a fresh one. */
export function CloseCountDialog({ countId, closing, open, onClose }: Props) {
  const api = useApi()
  const { t } = useText()
  const [run, busy] = useAction()
  const [reason, setReason] = useState('')
  // The reason is stored as one line.
  const request = { countId, reason: reason.replace(/\s+/g, ' ') }
  // Neither path calls onClose. StockCountsTab keys the open count by id and status, so when
  // either changes, the old view goes and takes this dialog with it.
  const cancel = async () => {
    await api.control.cancelStockCount(request)
    toast.success(t('stockCountCancelled'))
    await open(countId)
  }
  // A restart answers with the id of the count to go on with, so that one is opened, not countId.
  const restart = async () => {
    const { id, countNumber } = await api.control.restartStockCount(request)
    toast.success(`${t('stockCountRestarted')} · ${countNumber}`)
    await open(id)
  }
  const cancels = closing === 'cancel'
  return (
    <Dialog
      title={t(`${closing}StockCountTitle`)}
      description={t(`${closing}StockCountExplanation`)}
      danger={cancels}
      onClose={onClose}
      onSubmit={() => run(cancels ? cancel : restart)}
      submitLabel={t(cancels ? 'cancelStockCount' : 'restartFromCurrentInventory')}
      submitDisabled={!reason.trim()}
      busy={busy}
      busyLabel={t('processing')}
    >
      <TextAreaField
        label={t('reason')}
        placeholder={t('stockCountReasonPlaceholder')}
        maxLength={250}
        data-focus
        value={reason}
        onChange={setReason}
      />
    </Dialog>
  )
}
