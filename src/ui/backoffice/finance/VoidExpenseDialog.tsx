/*
 * Asks for a reason and the owner's password, then voids one expense. The expense is named by
 * category, amount and day, so that the right one can be recognised before confirming. On success
 * the dialog closes and the caller is told to load anew.
 */
import { formatDay } from '../../kit/format/dates.ts'
import {
  Dialog,
  Field,
  goOnByEnter,
  Notice,
  PasswordField,
  toast,
  useAction,
  useApi,
  useFields,
  useSession,
} from '../../kit/index.ts'
import type { Expense } from './records.ts'

interface Props {
  readonly expense: Expense
  readonly onClose: () => void
  readonly onChanged: () => void
}

export function VoidExpenseDialog({ expense, onClose, onChanged }: Props) {
  const api = useApi()
  const { t, l, money } = useSession()
  const [run, busy] = useAction()
  // The button needs a reason with more than spaces in it, but any non-empty password will do,
  // because spaces could belong to one.
  const { values, field } = useFields({ reason: '', password: '' })
  // The password isn't checked here but goes along with the reason in the same call. If that is
  // refused, the later steps are skipped and the dialog stays open with both entries.
  const confirm = () =>
    run(async () => {
      await api.finance.voidExpense({ id: expense.id, ...values })
      toast.success(t('expenseVoided'))
      onClose()
      onChanged()
    })
  return (
    <Dialog
      title={t('voidExpense')}
      description={`${expense.category} · ${money(expense.amount)} · ${formatDay(expense.expenseDate)}`}
      danger
      onClose={onClose}
      onSubmit={confirm}
      submitLabel={t('void')}
      submitDisabled={!values.reason.trim() || !values.password}
      busy={busy}
    >
      <Notice type="warning" message={t('voidExpenseHelp')} />
      {expense.fromTill === 1 && (
        <p>
          {l(
            `If its till is still open, the money counts as back in it: if it isn’t there, its cashier records it once as “${t('cashOut')}”.`,
            `Niba till yayishyuye igifunguye, amafaranga abarwa nk’ayayisubijwemo: iyo atarimo, cashier wayo ayandika rimwe nka “${t('cashOut')}”.`,
          )}
        </p>
      )}
      <Field label={t('reason')} required maxLength={250} {...field('reason')} onKeyDown={goOnByEnter} />
      <PasswordField label={t('ownerPassword')} required {...field('password')} />
    </Dialog>
  )
}
