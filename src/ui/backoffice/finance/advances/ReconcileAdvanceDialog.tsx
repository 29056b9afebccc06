/*
 * Links part of an advance to a record of money spent, or notes that money came back. The chosen
 * advance sets the currency and precision, which filter the evidence on offer and decide how the
 * typed amount is read. The chosen kind decides whether an evidence list or the transfer fields
 * appear, which statement has to be ticked and which shape the command takes. Changing the advance
 * or the kind clears the chosen evidence, as it may not belong to the new list.
 */
import { useState } from 'react'
import { dotted } from '../../../../shared/format/joined.ts'
import { formatMinorAmount, smallestAmount } from '../../../kit/format/numbers.ts'
import {
  Checkbox,
  Dialog,
  Field,
  NumberField,
  type Option,
  SelectField,
  type Session,
  useAction,
  useApi,
  useFields,
  useRequestId,
  useSession,
} from '../../../kit/index.ts'
import { chosenId, type EvidenceChoice, emptyAdvanceReconcileForm, parseExactMinorAmount } from '../forms.ts'
import type { Advance, AdvancesView } from '../records.ts'
import { type AdvanceDialogProps, TransferFields } from './TransferFields.tsx'

/** What can be reconciled here: the advances of this device that aren't settled. */
export function openAdvances(view: AdvancesView): Advance[] {
  // Both conditions are needed: a synced advance may have money left and still can't be changed
  // here. The panel disables its Reconcile button by this same list, so the dialog isn't opened
  // with nothing to choose.
  return view.rows.filter((advance) => advance.unsettledMinor > 0 && !('readOnlyProjection' in advance))
}

/** The three kinds of records that show money spent: their words, what is offered, and the name their id is sent by. */
function evidenceKinds({ expenses, payments, receipts }: AdvancesView, l: Session['l']) {
  // `||` and not `??`, so an empty reference also falls back to the id: a payment with id 17 and
  // no reference reads “#17”.
  const named = ({ id, reference }: { id: number; reference: string | null }) => reference || `#${id}`
  // The keys are the values of `EvidenceChoice` except `return`, which lets the dialog look up the
  // chosen kind directly. `sentAs` becomes a key of the command, so it must keep the name the API
  // expects, and `words` is what tells the records apart in the list.
  return {
    purchase: {
      sentAs: 'receiptId',
      label: l('Paid stock receipt', 'Ibicuruzwa byakiriwe byishyuwe'),
      blank: l('Choose receipt paid from this advance', 'Hitamo ibyishyuwe muri aya mafaranga'),
      records: receipts.map((receipt) => ({ ...receipt, words: [receipt.receiptNumber] })),
    },
    payment: {
      sentAs: 'paymentId',
      label: l('Supplier payment', 'Ubwishyu bw’utanga ibicuruzwa'),
      blank: l('Choose existing supplier payment', 'Hitamo ubwishyu bwanditswe'),
      records: payments.map((payment) => ({ ...payment, words: [payment.receiptNumber, named(payment)] })),
    },
    expense: {
      sentAs: 'expenseId',
      label: l('Posted operating expense', 'Dépense yanditswe'),
      blank: l('Choose expense paid from this advance', 'Hitamo dépense yishyuwe muri aya mafaranga'),
      records: expenses.map((expense) => ({ ...expense, words: [named(expense), expense.description] })),
    },
  }
}

/**
 * The panel mounts this anew for each opening, so the confirmation starts unticked.
 */
export function ReconcileAdvanceDialog({ view, onClose, onDone }: AdvanceDialogProps) {
  const api = useApi()
  const { t, l, user } = useSession()
  const [run, busy] = useAction()
  const { values, field, set } = useFields(emptyAdvanceReconcileForm)
  const [confirmed, setConfirmed] = useState(false)
  const requestId = useRequestId(values)

  const advances = openAdvances(view)
  // Looked up again on each render. If the chosen advance is no longer among the open ones after a
  // reload, this becomes undefined and the submit button is disabled. Ids are compared as strings
  // because the form holds them that way.
  const advance = advances.find(({ id }) => String(id) === values.advanceId)
  // Until an advance is chosen, the currency and precision of the view let the amount field and
  // the evidence list work already.
  const currency = advance?.currency_code ?? view.currencyCode
  const precision = advance?.currency_precision ?? view.currencyPrecision
  // Undefined stands for returned money. The fields, the statement beside the box and the command
  // below all branch on this one value, so they can't disagree about the kind.
  const evidence = values.kind === 'return' ? undefined : evidenceKinds(view, l)[values.kind]
  // With its amount: a correction's replacement has the same words as what it replaced.
  const candidates = (evidence?.records ?? [])
    .filter(({ currencyCode }) => currencyCode === currency)
    .map(({ id, words, amountMinor }): Option => {
      // The filter has left only records in the currency of the advance, so its precision fits
      // their amounts too.
      const amount = formatMinorAmount(amountMinor, precision, currency)
      return [String(id), dotted(...words, amount)]
    })
  const kinds: Option<EvidenceChoice>[] = [
    ['purchase', l('Existing paid purchase', 'Ibyaguzwe byishyuwe')],
    ['payment', l('Existing supplier-debt payment', 'Ubwishyu bw’ideni ry’utanga ibicuruzwa')],
    ['expense', l('Existing operating expense', 'Dépense isanzwe yanditswe')],
  ]
  // Staff can only point to a record that exists already. Saying that money came back is kept for
  // the owner, who is also the one to state having received it.
  if (user.role === 'owner') kinds.push(['return', l('Unused money actually returned', 'Ayasigaye yasubijwe')])

  // Receipts, payments and expenses are all sent with kind `purchase`, and the name of the id
  // tells them apart: supplier payment 17 goes out as `paymentId: 17`. A return carries the method
  // instead, and its `shiftId` is undefined unless a till was chosen.
  const reconcile = () =>
    run(async () => {
      // The amount is parsed before the request is made, so a refused one sends nothing. With
      // precision 2, “12.5” becomes 1250 and “12.505” throws; with precision 0, “500” stays 500
      // and “500.5” throws. Empty text and zero throw as well.
      const answer = await api.purchasingAdvances.reconcile({
        advanceId: Number(values.advanceId),
        amountMinor: parseExactMinorAmount(values.amount, precision),
        reference: values.reference,
        ...(evidence
          ? { kind: 'purchase', [evidence.sentAs]: chosenId(values.evidenceId) }
          : { kind: 'return', method: values.method, shiftId: chosenId(values.shiftId) }),
        requestId,
        confirmed,
      })
      // Reached only when the command has succeeded. After a failure the dialog stays open with
      // what was typed.
      onDone(answer)
    })
  return (
    <Dialog
      title={l('Reconcile advance', 'Huza amafaranga n’ibyaguzwe')}
      description={l(
        'Record supplier payments under Control → Supplier payables first. Till-funded purchases already have their own cash withdrawal.',
        'Banza wandike ubwishyu bw’abatanga ibicuruzwa muri Igenzura → Amadeni ya suppliers. Ibyishyuwe muri till bisanzwe byanditswe ko byasohotse.',
      )}
      onClose={onClose}
      onSubmit={reconcile}
      submitLabel={l('Record reconciliation', 'Andika ihuzwa')}
      submitDisabled={!confirmed || !advance}
      busy={busy}
    >
      <div className="fields">
        <SelectField
          label={l('Advance', 'Amafaranga yatanzwe')}
          wide
          required
          options={[['', l('Choose unsettled advance', 'Hitamo amafaranga atararangira')], ...advances.map(optionOf)]}
          value={values.advanceId}
          onChange={(advanceId) => set({ advanceId, evidenceId: '' })}
        />
        <SelectField
          label={l('Evidence', 'Ikimenyetso')}
          wide
          options={kinds}
          value={values.kind}
          onChange={(kind) => {
            // The old id belongs to another list: receipt 5 and payment 5 are different records.
            // `evidence` below still describes the kind before this change, so going from `return`
            // to `purchase` unticks the box, while going from `purchase` to `expense` keeps it,
            // the statement being the same.
            set({ kind, evidenceId: '' })
            // The statement beside the box is another one for returned money.
            if (kind === 'return' || !evidence) setConfirmed(false)
          }}
        />
        {evidence ? (
          <SelectField
            label={evidence.label}
            wide
            required
            help={
              values.kind === 'purchase' &&
              l(
                'Goods received without a supplier aren’t listed. Enter them under Control → Supplier deliveries, then take the first entry back in Inventory (“Returned to supplier”).',
                'Ibicuruzwa byakiriwe nta supplier ntibigaragara hano. Byandike mu Igenzura → Ibyazanywe na suppliers, hanyuma ukure ibya mbere mu Bubiko (“Ibyasubijwe uwabizanye”).',
              )
            }
            options={[['', evidence.blank], ...candidates]}
            {...field('evidenceId')}
          />
        ) : (
          <TransferFields values={values} set={set} />
        )}
        <NumberField
          label={`${t('amount')} (${currency})`}
          required
          step={smallestAmount(precision)}
          {...field('amount')}
        />
        <Field
          label={l('Evidence reference', 'Nimero y’ikimenyetso')}
          required
          maxLength={240}
          {...field('reference')}
        />
      </div>
      <Checkbox
        label={
          evidence
            ? l(
                'This purchase, supplier payment or operating expense used this employee’s advance and is already recorded.',
                'Ibi byaguzwe, ubu bwishyu cyangwa iyi dépense byakoresheje amafaranga y’uyu mukozi kandi bisanzwe byanditswe.',
              )
            : l(
                'I actually received the returned money; a selected till records the cash deposit.',
                'Nakiriye koko amafaranga yasubijwe; till yatoranyijwe yandika ko yinjiye.',
              )
        }
        value={confirmed}
        onChange={setConfirmed}
      />
    </Dialog>
  )
}

/**
 * The label shows what is left and not what was issued, since that is the part still to be
 * accounted for.
 */
function optionOf(advance: Advance): Option {
  const unsettled = formatMinorAmount(advance.unsettledMinor, advance.currency_precision, advance.currency_code)
  return [String(advance.id), `${advance.employee_name} · ${advance.reference} · ${unsettled}`]
}
