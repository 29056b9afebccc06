import { type FormEvent, useEffect, useRef } from 'react'
import { dotted, joined } from '../../../shared/format/joined.ts'
import { formatDateTime, formatDay } from '../../kit/format/dates.ts'
import { goToNext } from '../../kit/hands/nextField.ts'
import { Button, Checkbox, type EntryForm, Panel, toast, useApi, useSession } from '../../kit/index.ts'
import { OpenTillField } from '../../selling/purchases/OpenTillField.tsx'
import { type ExpenseChoices, ExpenseFields } from './ExpenseFields.tsx'
import { type ExpenseForm, emptyExpenseForm } from './forms.ts'

interface Props extends ExpenseChoices {
  /** The page holds it, so that a category that was just added can be put in. */
  readonly form: EntryForm<ExpenseForm>
  /** The page was opened for it, and not for the figures above. */
  readonly comesFirst: boolean
  readonly onRecorded: () => void
}

export function RecordExpensePanel({ form, comesFirst, onRecorded, ...choices }: Props) {
  const api = useApi()
  const { t, lang, money } = useSession()
  const { values, field, set, send, refusals } = form
  const isEmpty = JSON.stringify(values) === JSON.stringify(emptyExpenseForm())
  const fields = useRef<HTMLFormElement>(null)
  // After the page has gone to its beginning.
  useEffect(() => {
    if (!comesFirst || !fields.current) return
    // At the window's upper edge, the browser holds it in place while the figures above it appear.
    fields.current.closest('section')?.scrollIntoView()
    goToNext(fields.current)
  }, [comesFirst])
  const record = (event: FormEvent<HTMLFormElement>) => {
    const category = choices.activeCategories.find(({ id }) => String(id) === values.categoryId)
    send(event, {
      values,
      name: [dotted(category?.name, values.description), money(Number(values.amount))],
      record: () => api.finance.createExpense(values),
      recorded() {
        // The list below may show another month: without the day, it would seem lost and be entered again.
        toast.success(dotted(t('expenseRecorded'), formatDay(values.expenseDate)))
        onRecorded()
      },
    })
  }
  return (
    <Panel title={t('recordExpense')} description={t('expenseHelp')} flush>
      <form ref={fields} className="panel-body fields" onSubmit={record}>
        <ExpenseFields field={field} {...choices} />
        {/* While it is ticked it stays in sight, whatever the method: else nobody could untick it. */}
        {(values.paymentMethod === 'cash' || values.fromTill) && (
          <div className="wide">
            <Checkbox
              label={t('payFromTill')}
              help={joined(' ', t('payFromTillHelp'), values.fromTill && t('untickIfRecorded'))}
              value={values.fromTill}
              onChange={(fromTill) => set({ fromTill, shiftId: '' })}
            />
          </div>
        )}
        {values.fromTill && (
          <OpenTillField
            label={t('selectOpenTill')}
            wide
            required
            detail={({ startedAt }) => formatDateTime(startedAt, lang)}
            {...field('shiftId')}
          />
        )}
        <div className="wide row">
          <Button type="submit" look="primary" className="end" disabled={isEmpty}>
            {t('recordExpense')}
          </Button>
        </div>
        {refusals}
      </form>
    </Panel>
  )
}
