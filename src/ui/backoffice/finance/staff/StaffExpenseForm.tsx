/*
 * Lets an employee record an expense the company pays, or request approval for it, beside a
 * summary of the day. The category and method in effect are derived from the typed values and from
 * what `options` offers, and it is these derived ones that are submitted. After a recorded entry,
 * `reload` brings new options and requests, from which the form and the summary are drawn again.
 * Adding a category reloads in the same way before it selects the new one.
 */
import { type FormEvent, useState } from 'react'
import { dotted } from '../../../../shared/format/joined.ts'
import { todayIsoDate } from '../../../kit/format/dates.ts'
import {
  Button,
  Disclosure,
  Field,
  MetricCard,
  Notice,
  NumberField,
  SelectField,
  toast,
  useAction,
  useApi,
  useEntries,
  useSession,
} from '../../../kit/index.ts'
import { byName, type StaffOptions, type StaffRequest } from '../records.ts'

interface Props {
  readonly options: StaffOptions
  readonly requests: readonly StaffRequest[]
  readonly reload: () => Promise<void>
}

/**
 * An empty string means that nothing has been chosen or typed yet. These names are spread into the
 * `record` call, so renaming one changes what is sent.
 */
const emptyForm = () => ({ categoryId: '', paymentMethod: '', amount: '', description: '', reference: '' })

/** Where an employee records an expense, or asks the owner first. */
export function StaffExpenseForm({ options, requests, reload }: Props) {
  const api = useApi()
  const { t, l, money, settings, user } = useSession()
  // The two names listed here are the fields that keep their value for the next entry; the others
  // start empty again.
  const { values, field, set, send, refusals } = useEntries(emptyForm, ['categoryId', 'paymentMethod'])
  const { categories, paymentMethods, mode, requireReference } = options
  // A choice stays while it is offered. No category stands in for another one: a taxi would be booked as bank charges.
  const category =
    categories.length === 1 ? categories[0] : categories.find(({ id }) => String(id) === values.categoryId)
  // Unlike the category, the method falls back to the first one offered. With `cash` and `momo` on
  // offer and nothing chosen, it is `cash`; if `cash` is then no longer offered, it becomes
  // `momo`. It is undefined only when no method is offered, which disables the field and brings up
  // the notice below.
  const paymentMethod = paymentMethods.find((code) => code === values.paymentMethod) ?? paymentMethods[0]

  const submit = (event: FormEvent<HTMLFormElement>) => {
    // Built from the choices in effect and not from the raw form. A sole category or the first
    // method counts as chosen even while its form field is still empty.
    const spending = { categoryId: category?.id ?? 0, amount: Number(values.amount), paymentMethod }
    // The form values go in with the same choices filled in: if the only category has id 4, an
    // empty `categoryId` goes in as “4”.
    send(event, {
      values: { ...values, categoryId: String(spending.categoryId), paymentMethod: paymentMethod ?? '' },
      name: [dotted(category?.name, values.description), money(spending.amount)],
      // `spending` has to come last. It replaces the strings of the form with numbers, so “1500”
      // is sent as 1500 and category “4” as 4.
      record: (requestKey) => api.staffOperating.record({ requestKey, ...values, ...spending }),
      // The status in the answer picks the message, not the mode on screen. A pending entry is
      // only a request, and must not be announced as money spent.
      recorded({ status }) {
        const done =
          status === 'pending'
            ? l('Sent to Owner for approval; no payment posted.', 'Byoherejwe kuri Owner; nta bwishyu bwanditswe.')
            : l('Expense recorded in Finance.', 'Amafaranga yanditswe muri Imari.')
        // The next entry keeps the category and the method: one that was kept by mistake is noticed here.
        const entered = dotted(category?.name, money(spending.amount), paymentMethod && sources[paymentMethod])
        toast.success(`${done} ${entered}`)
        // Returned, not just called, so that whoever awaits this callback also waits for the new
        // figures.
        return reload()
      },
    })
  }
  // `submit` above reads this although it is declared later. That works because `submit` runs on
  // an event, after the render has assigned it. The keys are the codes of the payment methods, so
  // a new code needs its words here.
  const sources = {
    cash: l('My open cash till', 'Isanduku yanjye'),
    momo: 'Company MoMo',
    card: l('Company bank/card', 'Banki y’ikigo'),
    other: l('Other company source', 'Ubundi buryo bw’ikigo'),
  }
  const referenceNeed = requireReference ? ' *' : l(' (optional)', ' (si ngombwa)')
  return (
    <div className="staff-expense-form">
      <form className="fields" onSubmit={submit}>
        <SelectField
          label={`${l('Expense category', 'Icyiciro cy’amafaranga')} *`}
          required
          options={[['', l('Choose category', 'Hitamo icyiciro'), true], ...byName(categories)]}
          {...field('categoryId')}
          value={String(category?.id ?? '')}
        />
        <NumberField
          label={`${l('Amount', 'Amafaranga')} (${settings.currency}) *`}
          required
          // Whoever comes along the tabs by arrow key goes on from there.
          autoFocus={!document.activeElement?.matches('[role=tab]:focus-visible')}
          min={1}
          step={1}
          max={mode === 'limit' ? Math.min(options.maxPerExpense ?? 0, options.remainingToday ?? 0) : undefined}
          {...field('amount')}
        />
        <SelectField
          label={`${l('Company payment source', 'Uburyo ikigo cyishyura')} *`}
          wide
          options={paymentMethods.map((code) => [code, sources[code]] as const)}
          disabled={!paymentMethod}
          help={
            // Its place is kept, so that the choice moves no field.
            paymentMethods.includes('cash') && (
              <span style={{ visibility: paymentMethod === 'cash' ? 'visible' : 'hidden' }}>
                {l(
                  `What you recorded as “${t('cashOut')}” or paid from an advance: tell the owner instead.`,
                  `Ayo wanditse nka “${t('cashOut')}”, n’ayishyuwe mu mafaranga yo guhaha: bimenyeshe Owner.`,
                )}
              </span>
            )
          }
          {...field('paymentMethod')}
          value={paymentMethod ?? ''}
        />
        <Field
          label={l('Reason / description', 'Impamvu')}
          placeholder={l('Transport to customer', 'Urugendo rwo kugeza ibicuruzwa')}
          wide
          maxLength={500}
          {...field('description')}
        />
        <Field
          label={l('Receipt or payment reference', 'Nimero ya resi cyangwa ubwishyu') + referenceNeed}
          wide
          required={requireReference}
          maxLength={100}
          {...field('reference')}
        />
        {!paymentMethod && (
          <div className="wide">
            <Notice
              message={
                user.role === 'housekeeper'
                  ? l(
                      'No funded payment method available. Ask Owner to enable company MoMo/bank.',
                      'Nta buryo bwo kwishyura buhari. Saba Owner kwemerera MoMo/banki.',
                    )
                  : l(
                      `No funded payment method available. For cash, open your own till, and record money put in as “${t('cashIn')}”; otherwise ask Owner to enable company MoMo/bank.`,
                      `Nta buryo bwo kwishyura buhari. Kuri cash, fungura isanduku yawe, amafaranga ashyizwemo uyandike nka “${t('cashIn')}”; bitabaye ibyo, saba Owner kwemerera MoMo/banki.`,
                    )
              }
            />
          </div>
        )}
        <div className="wide row">
          <ModeHelp options={options} />
          <Button type="submit" look="primary" className="end" disabled={!options.canPost || !values.amount}>
            {mode === 'approval'
              ? l('Request Owner approval', 'Saba Owner kwemeza')
              : l('Record expense', 'Andika amafaranga')}
          </Button>
        </div>
        {refusals}
      </form>
      <div className="stack">
        <Allowance options={options} requests={requests} />
        {options.staffCanCreateCategory && (
          <AddCategory reload={reload} onAdded={(id) => set({ categoryId: String(id) })} />
        )}
      </div>
    </div>
  )
}

/**
 * The texts are keyed by mode, so a new mode needs an entry here. The amount shows up in `limit`
 * mode only, and `unrestricted` leaves the paragraph empty.
 */
function ModeHelp({ options: { mode, maxPerExpense } }: Pick<Props, 'options'>) {
  const { l, money } = useSession()
  const most = money(maxPerExpense)
  const help = {
    approval: l(
      'Submitting requests approval before you spend. After approval and real payment, choose “Paid — record expense” in your history.',
      'Icyifuzo cyoherezwa mbere yo kwishyura. Nyuma yo kwemezwa no kwishyura, kanda “Yishyuwe — andika” mu mateka.',
    ),
    limit: l(
      `Per-expense maximum: ${most}. Daily limits are workstation-local.`,
      `Ntarenge ku gikorwa: ${most}. Imipaka y’umunsi ni iya buri mudasobwa.`,
    ),
    unrestricted: '',
  }
  return <p className="grow muted small">{help[mode]}</p>
}

/**
 * Shows what was spent today next to what the mode still allows. In `limit` mode `remainingToday`
 * also caps the amount field: with 5000 per expense and 3000 left, the field accepts at most 3000.
 * A remainder of zero or none at all turns the card to its warning tone.
 */
function Allowance({ options: { mode, remainingToday }, requests }: Omit<Props, 'reload'>) {
  const { l, money } = useSession()
  const today = todayIsoDate()
  // Only posted entries dated today count: a pending or approved request is not spent yet, and a
  // voided one no longer counts. Posted entries of 2000 and 1500 beside a pending one of 4000 give
  // 3500; no entries give 0. The dates are compared as text, so both must have the same ISO form.
  const spent = requests
    .filter(({ status, expenseDate }) => status === 'posted' && expenseDate === today)
    .reduce((sum, { amount }) => sum + amount, 0)
  return (
    <>
      <MetricCard label={l('My recorded expenses today', 'Ibyasohotse uyu munsi')} value={money(spent)} />
      {mode === 'limit' ? (
        <MetricCard
          label={l('Remaining on this workstation', 'Asigaye kuri iyi mudasobwa')}
          value={money(remainingToday)}
          tone={remainingToday ? undefined : 'warn'}
        />
      ) : (
        <MetricCard
          label={l('Control mode', 'Uburyo bwo kugenzura')}
          value={mode === 'approval' ? l('Owner approval', 'Kwemezwa na Owner') : l('No amount limit', 'Nta mupaka')}
        />
      )}
    </>
  )
}

/**
 * Has a form of its own, and therefore stands beside the expense form and not within it: HTML
 * doesn't allow one form inside another.
 */
function AddCategory({ reload, onAdded }: Pick<Props, 'reload'> & { readonly onAdded: (id: number) => void }) {
  const api = useApi()
  const { l } = useSession()
  const [run, busy] = useAction()
  const [name, setName] = useState('')
  const add = (event: FormEvent) => {
    // Without this the browser would submit the form itself and load the page anew.
    event.preventDefault()
    run(async () => {
      const { id } = await api.staffOperating.createCategory({ name })
      // Emptied before the reload, so that if the reload fails the name isn't left there to be
      // added a second time.
      setName('')
      // Must finish before `onAdded`. Selected any earlier, the new id would match no category on
      // offer, and the field would show none until the list arrived.
      await reload()
      onAdded(id)
      toast.success(l('Category added.', 'Icyiciro cyongeweho.'))
    })
  }
  return (
    <Disclosure title={l('+ Add expense category', '+ Ongeraho icyiciro')}>
      <form className="field-with-button" onSubmit={add}>
        <Field label={l('Category name', 'Izina ry’icyiciro')} maxLength={100} value={name} onChange={setName} />
        <Button type="submit" disabled={!name.trim()} busy={busy}>
          {l('Add', 'Ongeraho')}
        </Button>
      </form>
    </Disclosure>
  )
}
