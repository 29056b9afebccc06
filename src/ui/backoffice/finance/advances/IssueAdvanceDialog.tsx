/*
 * Records money handed to an employee for purchases. The employees, the currency and its precision
 * come with `view`; the entries live in one form object, and the transfer fields read and change
 * that same object. Nothing can be sent until the box is ticked that says the money was handed
 * over. The back end's answer goes to the caller through `onDone`.
 */
import { useState } from 'react'
import { smallestAmount } from '../../../kit/format/numbers.ts'
import {
  Checkbox,
  Dialog,
  Field,
  NumberField,
  SelectField,
  useAction,
  useApi,
  useFields,
  useRequestId,
  useSession,
} from '../../../kit/index.ts'
import { chosenId, emptyAdvanceForm, parseExactMinorAmount } from '../forms.ts'
import { byName } from '../records.ts'
import { type AdvanceDialogProps, TransferFields } from './TransferFields.tsx'

export function IssueAdvanceDialog({ view, onClose, onDone }: AdvanceDialogProps) {
  const api = useApi()
  const { t, l } = useSession()
  const [run, busy] = useAction()
  const { values, field, set } = useFields(emptyAdvanceForm)
  // Kept apart from the form's values and unticked at each opening. Changing a field afterwards
  // doesn't untick it.
  const [confirmed, setConfirmed] = useState(false)
  // Made from the form's values alone, without the tick, and sent along with the advance as its
  // request id.
  const requestId = useRequestId(values)
  const issue = () =>
    run(async () => {
      // The fields hold text, so the id and the amount are converted here. The amount is parsed
      // with the currency's precision, the same that sets the step of its field. An employee left
      // unchosen would go out as 0, since `Number('')` is 0; the field is required for that reason
      // too.
      const answer = await api.purchasingAdvances.issue({
        employeeId: Number(values.employeeId),
        amountMinor: parseExactMinorAmount(values.amount, view.currencyPrecision),
        purpose: values.purpose,
        reference: values.reference,
        method: values.method,
        shiftId: chosenId(values.shiftId),
        requestId,
        confirmed,
      })
      // Reached only after the advance is accepted. `onClose` isn't called here, so it is for
      // `onDone` to take the dialog away.
      onDone(answer)
    })
  return (
    <Dialog
      title={l('Issue advance', 'Tanga amafaranga yo guhaha')}
      onClose={onClose}
      onSubmit={issue}
      submitLabel={l('Record advance', 'Andika amafaranga yatanzwe')}
      submitDisabled={!confirmed}
      busy={busy}
    >
      <div className="fields">
        <SelectField
          label={l('Employee', 'Umukozi')}
          required
          options={[['', l('Choose employee', 'Hitamo umukozi')], ...byName(view.employees)]}
          {...field('employeeId')}
        />
        <NumberField
          label={`${t('amount')} (${view.currencyCode})`}
          required
          step={smallestAmount(view.currencyPrecision)}
          {...field('amount')}
        />
        <Field label={l('Purpose', 'Icyo agenewe')} wide required maxLength={500} {...field('purpose')} />
        <Field
          label={l('Transfer reference', 'Nimero yo kohereza')}
          wide
          required
          maxLength={240}
          {...field('reference')}
        />
        <TransferFields values={values} set={set} />
      </div>
      <Checkbox
        label={l(
          'Money handed to this employee; a selected till records the cash withdrawal.',
          'Amafaranga yahawe uyu mukozi; till yatoranyijwe yandika ko yasohotse.',
        )}
        value={confirmed}
        onChange={setConfirmed}
      />
    </Dialog>
  )
}
