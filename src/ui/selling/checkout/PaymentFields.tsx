import { type RefObject, useEffect, useRef } from 'react'
import { todayIsoDate } from '../../kit/format/dates.ts'
import { goToNext } from '../../kit/hands/nextField.ts'
import {
  AddLine,
  Button,
  DateField,
  Facts,
  Field,
  Icon,
  type IconName,
  NumberField,
  removal,
  SelectField,
  Switch,
  useSession,
} from '../../kit/index.ts'
import {
  type PaymentMethod,
  type PaymentMethodCode,
  type SettlementCheck,
  type SettlementForm,
  type SplitRow,
  withCredit,
  withNextPayment,
  withSplit,
} from './settlement.ts'

interface PaymentFieldsProps {
  readonly form: SettlementForm
  readonly set: (changes: Partial<SettlementForm>) => void
  readonly methods: readonly PaymentMethod[]
  readonly total: number
  /** The books' currency, where the customer has another: 20 dollars were typed into a field for francs. */
  readonly currency: string | undefined
  readonly check: SettlementCheck
  /** After a choice that needs no typing the scanner is next. */
  readonly focusSearch: () => void
}

const methodIcons: Readonly<Record<PaymentMethodCode, IconName>> = {
  cash: 'cash',
  momo: 'mobileMoney',
  card: 'card',
  other: 'finance',
}

/** What is said of the pressed method may come below the fold. Where both don't fit, the methods stay in sight. */
function showBelow(text: HTMLElement | null): void {
  for (const part of [text, text?.previousElementSibling]) part?.scrollIntoView({ block: 'nearest' })
}

export function PaymentFields(props: PaymentFieldsProps) {
  const { t, money, settings } = useSession()
  const { form, set, methods, total, check, focusSearch } = props
  const { split, credit } = form
  const paysOther = split ? form.rows.some(({ method }) => method === 'other') : form.method === 'other'
  const block = useRef<HTMLElement>(null)
  useEffect(() => {
    const payment = block.current
    const room = payment?.parentElement
    if (!room) return
    const tiles = () => payment.querySelector('.pay-tiles')
    // Behind a long cart the payment would begin below the fold. In a low window its head would fill the place.
    for (const part of [payment, tiles()]) part?.scrollIntoView({ block: 'nearest' })
    let height = room.clientHeight
    const observer = new ResizeObserver(() => {
      const before = height
      height = room.clientHeight
      const typedIn = room.querySelector('.field :focus')
      const part = typedIn ?? tiles()
      if (!part || height >= before) return
      // More is said below. What that has hidden comes back, but whoever has scrolled away reads on there.
      const { top } = room.getBoundingClientRect()
      const place = part.getBoundingClientRect()
      const wasInSight = place.top >= top && place.bottom <= top + before
      if (wasInSight) (typedIn?.closest('.field') ?? part).scrollIntoView({ block: 'nearest' })
    })
    observer.observe(room)
    return () => observer.disconnect()
  }, [])
  return (
    <section ref={block} className="sale-block" aria-label={t('payment')}>
      <header>
        <h3>{t('payment')}</h3>
        {methods.length > 1 && (
          <Switch
            leading
            label={t('splitPayment')}
            value={split}
            onChange={(on) => set(withSplit(form, on, methods, total))}
          />
        )}
        {settings.debtsEnabled && (
          <Switch
            leading
            label={t('customerCredit')}
            value={credit}
            onChange={(on) => set(withCredit(form, on, total))}
          />
        )}
      </header>
      {!split && !credit && (
        // biome-ignore lint/a11y/useSemanticElements: a fieldset cannot be laid out as a grid
        <div role="group" aria-label={t('paymentMethod')} className="pay-tiles">
          {methods.map(({ code, label }) => (
            <button
              key={code}
              type="button"
              aria-pressed={code === form.method}
              onClick={() => {
                set({ method: code, initialMethod: code })
                focusSearch()
              }}
            >
              <Icon name={methodIcons[code]} size={20} weight={1.75} />
              {label}
            </button>
          ))}
        </div>
      )}
      {split && <SplitRows {...props} />}
      {!settings.debtsEnabled && paysOther && (
        <p className="muted small" ref={split ? undefined : showBelow}>
          {t('otherIsPaid')}
        </p>
      )}
      {(split || credit) && (
        <Facts
          rows={[
            [t('paidNow'), money(Math.min(check.paidNow, total))],
            [
              t('amountRemaining'),
              <span key="open" className={check.remaining > 0 ? 'danger' : undefined}>
                {money(check.remaining)}
              </span>,
            ],
          ]}
        />
      )}
      {check.problem === 'paymentMustMatchTotal' && <p className="small warn">{t(check.problem)}</p>}
      {credit && <CreditFields {...props} />}
    </section>
  )
}

const withCurrency = (label: string, currency: string | undefined) => (currency ? `${label} (${currency})` : label)

/** What a switch has just opened may lie below the fold: the focus goes there, and the view follows. */
function useFirstField<Block extends HTMLElement>(selector: string): RefObject<Block | null> {
  const block = useRef<Block>(null)
  useEffect(() => {
    const field = block.current?.querySelector<HTMLInputElement>(selector)
    field?.focus({ preventScroll: true })
    field?.select()
    block.current?.scrollIntoView({ block: 'nearest' })
    // In a low window the words above it fill the place.
    field?.closest('.field')?.scrollIntoView({ block: 'nearest' })
  }, [selector])
  return block
}

function SplitRows({ form, set, methods, total, currency }: PaymentFieldsProps) {
  const { t } = useSession()
  const { rows } = form
  const block = useFirstField<HTMLDivElement>('input')
  const change = (index: number, changes: Partial<SplitRow>) =>
    set({ rows: rows.map((row, at) => (at === index ? { ...row, ...changes } : row)) })
  const isUsed = (code: PaymentMethodCode) => rows.some((row) => row.method === code)
  return (
    <div ref={block} className="stack split-rows">
      <p className="muted small">{t('splitPaymentHelp')}</p>
      {rows.map((row, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: a row keeps nothing of its own, and its method may change
        <div key={index} className="fields split-row">
          <SelectField
            label={t('paymentMethod')}
            value={row.method}
            onChange={(method) => change(index, { method })}
            options={methods.map(({ code, label }) => [code, label, code !== row.method && isUsed(code)])}
          />
          <NumberField
            label={withCurrency(t('amount'), currency)}
            value={row.amount}
            // On credit nothing may have been paid, and what is said here would push “Remove” away from under the finger.
            min={form.credit ? '0' : '1'}
            step="1"
            onChange={(amount) => change(index, { amount, preset: undefined })}
          />
          <Field
            label={t('paymentReferenceOptional')}
            value={row.reference}
            maxLength={120}
            onChange={(reference) => change(index, { reference })}
          />
          <Button waitsWhenNew {...removal(() => set({ rows: rows.toSpliced(index, 1) }), row.amount, row.reference)}>
            {t('removePayment')}
          </Button>
        </div>
      ))}
      <AddLine
        icon="add"
        disabled={methods.every(({ code }) => isUsed(code))}
        onAdd={() => set(withNextPayment(form, methods, total))}
      >
        {t('addPaymentMethod')}
      </AddLine>
    </div>
  )
}

/** The amount paid now stays while credit is on, whatever was typed: it must be possible to correct it. */
function CreditFields({ form, set, methods, total, currency, check }: PaymentFieldsProps) {
  const { t } = useSession()
  const block = useFirstField<HTMLDivElement>('input')
  const field = <Name extends 'customerName' | 'customerPhone' | 'note' | 'initialAmount' | 'initialReference'>(
    name: Name,
  ) => ({ value: form[name], onChange: (value: string) => set({ [name]: value }) })
  // Too much typed is a slip: the fields must not jump away before it is mended.
  const owes = check.remaining > 0 || check.problem === 'paymentExceedsTotal'
  const paysNow = !form.split && check.paidNow > 0
  return (
    <div ref={block} className="credit">
      <h3>{t('payLater')}</h3>
      <p className="muted small">{t('customerCreditHelp')}</p>
      <div className="fields">
        {owes && (
          <>
            <Field
              label={t('customerName')}
              {...field('customerName')}
              placeholder={t('customerNamePlaceholder')}
              maxLength={120}
              required
              // The phone is what a cashier types next, not the amount between them.
              onKeyDown={({ key, currentTarget }) => key === 'Enter' && goToNext(currentTarget, '[type="tel"]')}
            />
            <DateField
              label={t('dueDate')}
              value={form.dueDate || todayIsoDate()}
              onChange={(dueDate) => set({ dueDate })}
            />
          </>
        )}
        {!form.split && (
          <NumberField
            wide
            label={withCurrency(t('amountPaidNow'), currency)}
            help={t('amountPaidNowHelp')}
            {...field('initialAmount')}
            min="0"
            max={total}
            step="1"
          />
        )}
        {paysNow && (
          <SelectField
            label={t('paymentMethod')}
            value={form.initialMethod}
            onChange={(initialMethod) => set({ initialMethod })}
            options={methods.map(({ code, label }) => [code, label])}
          />
        )}
        {owes && (
          <Field type="tel" label={t('customerPhone')} {...field('customerPhone')} placeholder="07…" maxLength={60} />
        )}
        {paysNow && <Field wide label={t('paymentReferenceOptional')} {...field('initialReference')} maxLength={120} />}
        {owes && (
          <Field wide label={t('note')} {...field('note')} placeholder={t('creditNotePlaceholder')} maxLength={300} />
        )}
      </div>
    </div>
  )
}
