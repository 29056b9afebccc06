/*
 * Lays out the form for a customer's next payment: amount, method, reference, allocation and note.
 * The values and their setter belong to the dialog that passes in the form, so what is typed here
 * is what that dialog checks and sends. In the selected mode Shares adds a field for each open
 * sale and compares their sum with the amount. The rules for amounts and sums come from the
 * collection module, which the dialog's submit button uses as well.
 */
import type { OpenedAccount } from '../../../../sales/credit/accounts.ts'
import {
  Facts,
  Field,
  goOnByEnter,
  NumberField,
  Panel,
  type PaymentMethodChoice,
  SelectField,
  type useFields,
  useSession,
} from '../../../kit/index.ts'
import { RecordedAlready } from '../RecordedAlready.tsx'
import { allocatedSum, type CollectionForm, isPayable, openDebtsOf } from './collection.ts'
import { useOwnTillAdvice } from './useOwnTillAdvice.ts'

interface Props {
  readonly account: OpenedAccount
  /**
   * The whole result of useFields, not just its values: the fields are bound through field, and
   * Shares writes through set.
   */
  readonly form: ReturnType<typeof useFields<CollectionForm>>
  readonly method: PaymentMethodChoice
  /** While the payment is on its way, what stands here must remain what was sent. */
  readonly locked: boolean
}

export function CollectionFields({ account, form, method, locked }: Props) {
  const { t, l, money } = useSession()
  const { values, field } = form
  const tillAdvice = useOwnTillAdvice(method)
  // The references of this customer's earlier payments, against which RecordedAlready holds the
  // one being typed.
  const references = account.payments.map(({ reference }) => reference)
  // Shown once something is typed: an empty amount gives no error, though it can't be submitted,
  // while '0' does, because the string is not empty and isPayable refuses it.
  const outOfRange = l('Enter a valid amount within the account balance.', 'Andika amafaranga atarenze umwenda.')
  return (
    <Panel title={l('Record one customer payment', 'Andika ubwishyu bumwe bw’umukiriya')}>
      <div className="stack">
        <NumberField
          data-focus
          label={t('amount')}
          help={`${t('amountDue')}: ${money(account.outstanding)}`}
          min={1}
          max={account.outstanding}
          step={1}
          readOnly={locked}
          error={values.amount && !isPayable(values.amount, account.outstanding) ? outOfRange : undefined}
          onKeyDown={goOnByEnter}
          {...field('amount')}
        />
        <SelectField label={t('paymentMethod')} help={tillAdvice} disabled={locked} {...method} />
        <Field
          label={l('Reference', 'Nimero y’ubwishyu')}
          help={<RecordedAlready reference={values.reference} earlier={references} />}
          maxLength={160}
          readOnly={locked}
          onKeyDown={goOnByEnter}
          {...field('reference')}
        />
        <SelectField
          label={l('How to allocate this payment', 'Uko ubwishyu bugabanywa')}
          disabled={locked}
          options={[
            ['oldest_due', l('Automatically: oldest due sales first', 'Byikora: amadeni ashaje mbere')],
            ['selected', l('Choose specific invoices', 'Hitamo amagurisha yishyurwa')],
          ]}
          {...field('allocationMode')}
        />
        {values.allocationMode === 'selected' && <Shares account={account} form={form} locked={locked} />}
        <Field label={l('Note (optional)', 'Icyitonderwa')} maxLength={250} readOnly={locked} {...field('note')} />
      </div>
    </Panel>
  )
}

/** How much of the payment goes to each sale that still owes. */
function Shares({ account, form: { values, set }, locked }: Omit<Props, 'method'>) {
  const { t, l, money } = useSession()
  const allocate = l('Allocate', 'Gena amafaranga')
  // Counts the open debts with a positive share, exactly the ones that would be sent.
  const allocated = allocatedSum(values, account)
  // Warns until the shares add up to the amount: 3000 and 1500 against 5000 show 4500 with a
  // warning. While both are empty, 0 equals 0 and there is none.
  const sum = <span className={allocated === Number(values.amount) ? 'whole' : 'whole warn'}>{money(allocated)}</span>
  // A change copies the shares and replaces one entry, so what was typed for other sales is kept.
  // A cleared field stays in the record as an empty string, which counts as nothing.
  return (
    <div className="credit-shares">
      {openDebtsOf(account).map(({ saleId, saleNumber, outstanding }) => (
        <NumberField
          key={saleId}
          label={saleNumber}
          aria-label={`${allocate} ${saleNumber}`}
          placeholder={allocate}
          help={`${t('outstanding')} ${money(outstanding)}`}
          min={0}
          max={outstanding}
          step={1}
          readOnly={locked}
          value={values.shares[saleId] ?? ''}
          onChange={(share) => set({ shares: { ...values.shares, [saleId]: share } })}
        />
      ))}
      <Facts rows={[[l('Allocated amount', 'Amafaranga yagenwe'), sum]]} />
    </div>
  )
}
