/*
 * Corrects a recorded expense: the form starts with the expense's present values, asks for a
 * reason and lists earlier corrections below. Saving sends all the fields together with the id,
 * then closes the dialog and tells the caller, whose lists must load anew. The choices for
 * category and method are passed through to the shared expense fields.
 */
import { formatDateTime } from '../../kit/format/dates.ts'
import { Dialog, Field, TwoLines, toast, useAction, useApi, useFields, useLoad, useSession } from '../../kit/index.ts'
import { type ExpenseChoices, ExpenseFields } from './ExpenseFields.tsx'
import type { Expense } from './records.ts'

interface Props extends ExpenseChoices {
  /**
   * The row as it was when the dialog opened; the fields copy it once and don't follow later loads
   * of the list.
   */
  readonly expense: Expense
  readonly onClose: () => void
  readonly onChanged: () => void
}

export function CorrectExpenseDialog({ expense, onClose, onChanged, ...choices }: Props) {
  const api = useApi()
  const { t, l, lang, money } = useSession()
  const [run, busy] = useAction()
  // An expense carries its category's name, not the id, so the id is looked up among all
  // categories, the disabled ones too. A name that isn't found gives an empty choice. `reason`
  // starts empty, so each correction needs a new one.
  const { values, field } = useFields({
    expenseDate: expense.expenseDate,
    categoryId: String(choices.categories.find(({ name }) => name === expense.category)?.id ?? ''),
    amount: String(expense.amount),
    paymentMethod: String(expense.paymentMethod),
    reference: expense.reference ?? '',
    description: expense.description ?? '',
    reason: '',
  })
  // Loads silently and falls back to an empty list, so the history section stays away until there
  // is a revision to show. It takes the first five in the order in which they arrive.
  const { data: revisions = [] } = useLoad(() => api.finance.revisions(expense.id), [expense.id], { silent: true })
  // The submit button stays disabled while the reason is empty or only spaces, but the reason is
  // sent as typed, not trimmed.
  const save = () =>
    run(async () => {
      await api.finance.updateExpense({ id: expense.id, ...values })
      toast.success(t('expenseCorrected'))
      onClose()
      onChanged()
    })
  return (
    <Dialog
      title={t('correctExpense')}
      description={t('correctionAuditHelp')}
      onClose={onClose}
      onSubmit={save}
      submitLabel={t('saveCorrection')}
      submitDisabled={!values.reason.trim()}
      busy={busy}
    >
      {expense.fromTill === 1 && (
        <p>
          {l(
            `If the till that paid is still open, a new amount also changes it: its cashier records no “${t('cashIn')}” or “${t('cashOut')}” for it.`,
            `Niba till yayishyuye igifunguye, amafaranga mashya na yo arayihindura: cashier wayo ntabyandika nka “${t('cashIn')}” cyangwa “${t('cashOut')}”.`,
          )}
        </p>
      )}
      <div className="fields">
        <ExpenseFields field={field} {...choices} />
        <Field label={t('correctionReason')} wide required maxLength={250} {...field('reason')} />
      </div>
      {revisions.length > 0 && (
        <section className="stack">
          <h3>{t('correctionHistory')}</h3>
          {revisions.slice(0, 5).map(({ id, reason, oldValues, newValues, changedBy, createdAt }) => (
            <TwoLines
              key={id}
              title={
                <>
                  {reason} · <span className="whole">{`${money(oldValues.amount)} → ${money(newValues.amount)}`}</span>
                </>
              }
              detail={`${changedBy} · ${formatDateTime(createdAt, lang)}`}
            />
          ))}
        </section>
      )}
    </Dialog>
  )
}
