import type { FormEvent } from 'react'
import { dotted } from '../../../shared/format/joined.ts'
import { formatDateTime, formatDay } from '../../kit/format/dates.ts'
import {
  Button,
  Checkbox,
  Panel,
  SelectField,
  toast,
  useAction,
  useApi,
  type useFields,
  useLoad,
  useSession,
} from '../../kit/index.ts'
import { type ExpenseChoices, ExpenseFields } from './ExpenseFields.tsx'
import { type ExpenseForm, emptyExpenseForm } from './forms.ts'
import { PanelError } from './PanelError.tsx'

interface Props extends ExpenseChoices {
  /** The page holds it, so that a category that was just added can be put in. */
  readonly form: ReturnType<typeof useFields<ExpenseForm>>
  readonly changes: number
  readonly onRecorded: () => void
}

export function RecordExpensePanel({ form: { values, field, set }, changes, onRecorded, ...choices }: Props) {
  const api = useApi()
  const { t, lang } = useSession()
  const [run, busy] = useAction()
  const { data: tills = [] } = useLoad(() => api.control.listShifts({ status: 'open' }), [changes], { silent: true })
  const record = (event: FormEvent) => {
    event.preventDefault()
    run(async () => {
      await api.finance.createExpense(values)
      // The list below may show another month: without the day, it would seem lost and be entered again.
      toast.success(dotted(t('expenseRecorded'), formatDay(values.expenseDate)))
      set(emptyExpenseForm())
      onRecorded()
    })
  }
  return (
    <Panel title={t('recordExpense')} description={t('expenseHelp')} flush>
      <PanelError />
      <form className="panel-body fields" onSubmit={record}>
        <ExpenseFields field={field} {...choices} />
        {/* While it is ticked it stays in sight, whatever the method: else nobody could untick it. */}
        {(values.paymentMethod === 'cash' || values.fromTill) && (
          <div className="wide">
            <Checkbox
              label={t('payFromTill')}
              help={t('payFromTillHelp')}
              value={values.fromTill}
              onChange={(fromTill) => set({ fromTill, shiftId: '' })}
            />
          </div>
        )}
        {values.fromTill && (
          <SelectField
            label={t('selectOpenTill')}
            wide
            required
            options={[
              ['', t('noOpenTill')],
              ...tills.map(
                ({ id, userName, startedAt }) =>
                  [String(id), `${userName} · ${formatDateTime(startedAt, lang)}`] as const,
              ),
            ]}
            {...field('shiftId')}
          />
        )}
        <div className="wide row">
          <Button type="submit" look="primary" className="end" busy={busy}>
            {t('recordExpense')}
          </Button>
        </div>
      </form>
    </Panel>
  )
}
