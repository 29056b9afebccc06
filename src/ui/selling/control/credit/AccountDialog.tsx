/*
 * Shows one customer's credit account in a dialog: the balances, the tables of sales and payments,
 * and a form that records one payment against several sales. The account is owned by the parent:
 * after a payment the new account from the answer goes up through onCollected and comes back as a
 * prop, while the form, the method and the last receipt stay in local state. Collecting and
 * exporting run as two separate actions, so the buttons can show their own progress, yet either
 * one locks the exports.
 */
import { useState } from 'react'
import type { OpenedAccount } from '../../../../sales/credit/accounts.ts'
import type { DocumentFormat } from '../../../../shared/format/documentFormat.ts'
import { dotted } from '../../../../shared/format/joined.ts'
import {
  Button,
  Dialog,
  DocumentFormatSelect,
  MetricCard,
  Notice,
  saveExport,
  toast,
  useAction,
  useApi,
  useFields,
  usePaymentMethod,
  useRequestId,
  useSession,
} from '../../../kit/index.ts'
import { AccountPayments, AccountSales } from './AccountTables.tsx'
import { CollectionFields } from './CollectionFields.tsx'
import { allocationsOf, emptyCollection, isComplete } from './collection.ts'

interface Props {
  readonly account: OpenedAccount
  readonly format: { readonly value: DocumentFormat; readonly onChange: (format: DocumentFormat) => void }
  /**
   * Gets the account as the payment left it. The collecting action waits for this promise, so it
   * lasts until the parent has finished.
   */
  readonly onCollected: (account: OpenedAccount) => Promise<void>
  readonly onClose: () => void
}

/** One customer's sales and payments, and beside them the next payment. */
export function AccountDialog({ account, format, onCollected, onClose }: Props) {
  const api = useApi()
  const { t, l, money } = useSession()
  const { accountId } = account
  const form = useFields(emptyCollection)
  const method = usePaymentMethod()
  // The id is tied to the customer, the method and the typed values, which are also what collect
  // sends with it. A new input that changes the payment belongs in this list too.
  const requestId = useRequestId([accountId, method.value, form.values])
  // What the success notice and its receipt button need from the recorded payment. It outlives the
  // form's reset and stays when the account is paid off.
  const [last, setLast] = useState<{ batchId: number; received: number }>()
  const [runCollection, collecting] = useAction()
  const [runExport, exporting] = useAction()
  // Locks the exports and the choice of format. The close button looks at collecting alone, so a
  // running export does not hold the dialog open.
  const busy = collecting || exporting
  const owes = account.outstanding > 0
  // The next payment keeps the method: one that was kept by mistake is noticed by its name.
  const lastMethod = account.payments.find(({ collectionId }) => collectionId === last?.batchId)?.paymentMethodLabel

  // Checks no more than the method; the range and the shares are guarded by the submit button,
  // which stays disabled until isComplete agrees. When the call fails, the steps after it are
  // skipped, so the typed values remain for another try.
  function collect() {
    const { amount, reference, note, allocationMode } = form.values
    // Held in a constant so that the check for a missing method still narrows the type inside the
    // async callback.
    const paymentMethod = method.value
    if (!paymentMethod) return
    runCollection(async () => {
      // The answer is split: the account goes to the parent, and the rest, with batchId and
      // received, becomes the last payment. Shares are sent in the selected mode alone, though the
      // form may still hold some from before the mode was changed.
      const { account: fresh, ...recorded } = await api.credit.collectAccount({
        requestId,
        accountId,
        amount: Number(amount),
        paymentMethod,
        reference,
        note,
        allocationMode,
        ...(allocationMode === 'selected' && { allocations: allocationsOf(form.values, account) }),
      })
      setLast(recorded)
      form.set(emptyCollection)
      toast.success(l('Payment recorded against customer debts.', 'Ubwishyu bwanditswe ku madeni y’umukiriya.'))
      await onCollected(fresh)
    })
  }

  // Takes a function instead of a promise, so the request starts inside the export action and its
  // failure is met there as well.
  const save = (ask: () => Parameters<typeof saveExport>[0], saved: string) => runExport(() => saveExport(ask(), saved))
  const saveStatement = () =>
    save(
      () => api.credit.exportStatement({ accountId, format: format.value }),
      `${l('Customer statement downloaded.', 'Inyandiko ya konti yasohowe.')} (${format.value.toUpperCase()})`,
    )
  const saveInvoice = (saleId: number) =>
    save(
      () => api.credit.exportInvoice({ accountId, saleId, format: format.value }),
      l('Invoice downloaded.', 'Fagitire yasohowe.'),
    )
  // The batchId is the same number as the collectionId of a payment line, so the notice and the
  // payments table can share this.
  const saveReceipt = (batchId: number) =>
    save(
      () => api.credit.exportCollectionReceipt({ batchId, format: format.value }),
      l('Collection receipt saved.', 'Resi y’ubwishyu yabitswe.'),
    )

  const phone = account.customerPhone || l('No telephone', 'Nta telefoni')
  // At an outstanding of 0 the submit button and the fields disappear together. After 5000 of 5000
  // is paid, the books, the notice and the exports are left.
  return (
    <Dialog
      size="widest"
      eyebrow={l('CUSTOMER ACCOUNT', 'KONTI Y’UMUKIRIYA')}
      title={account.customerName}
      description={`${phone} · ${account.openDebts} ${l('open debts', 'amadeni asigaye')}`}
      onClose={onClose}
      onSubmit={collect}
      // It can't be taken back, and Enter is a habit at the end of a field.
      sentByButton
      busy={collecting}
      actions={
        <>
          {owes && (
            <Button
              type="submit"
              className="last"
              look="primary"
              disabled={!method.value || !isComplete(form.values, account)}
              busy={collecting}
              busyLabel={l('Recording…', 'Birandikwa…')}
            >
              {l('Record customer payment', 'Andika ubwishyu')}
            </Button>
          )}
          <DocumentFormatSelect {...format} disabled={busy} />
          <Button
            icon="print"
            disabled={busy}
            busy={exporting}
            busyLabel={l('Preparing…', 'Birategurwa…')}
            onClick={saveStatement}
          >
            {l('Print statement', 'Sohora inyandiko ya konti')}
          </Button>
          <Button className="end" disabled={collecting} onClick={onClose}>
            {t('close')}
          </Button>
        </>
      }
    >
      <div className="credit-account">
        <div className="credit-books">
          <div className="metrics">
            <MetricCard label={l('Total outstanding', 'Ideni risigaye')} value={money(account.outstanding)} />
            <MetricCard
              label={l('Overdue', 'Yarengeje igihe')}
              value={money(account.overdue)}
              {...(account.overdue > 0 && { tone: 'danger' })}
            />
          </div>
          {last && (
            <div className="row wrap" key={last.batchId} ref={bringIntoSight}>
              <div className="grow">
                <Notice
                  type="success"
                  message={`${l('Collection recorded', 'Ubwishyu bwanditswe')} #${last.batchId} · ${dotted(money(last.received), lastMethod)}.`}
                />
              </div>
              <Button icon="print" disabled={busy} onClick={() => saveReceipt(last.batchId)}>
                {l('Print payment receipt', 'Sohora resi y’ubwishyu')}
              </Button>
            </div>
          )}
          <AccountSales debts={account.debts} busy={busy} onSave={saveInvoice} />
          <AccountPayments payments={account.payments} busy={busy} onSave={saveReceipt} />
        </div>
        {owes && <CollectionFields account={account} form={form} method={method} locked={collecting} />}
      </div>
    </Dialog>
  )
}

/** The payment may have been entered while the tables were scrolled down. */
function bringIntoSight(element: HTMLElement | null): void {
  // React calls this with null when the row goes away, hence the optional call. The function keeps
  // its identity between renders, so it runs again for the next payment only because the row's key
  // is the batchId and a new row is mounted. With 'nearest', a row already in view does not move.
  element?.scrollIntoView({ block: 'nearest' })
}
