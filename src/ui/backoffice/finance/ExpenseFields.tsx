import type { Answer } from '../../bridge.ts'
import { DateField, Field, NumberField, type Option, SelectField, useSession } from '../../kit/index.ts'
import { byName, type ExpenseCategory, type PaymentMethod } from './records.ts'

export interface ExpenseChoices {
  /** The disabled ones too. */
  readonly categories: readonly ExpenseCategory[]
  readonly activeCategories: Answer<'finance', 'categories'>
  readonly methods: readonly PaymentMethod[]
}

type FieldName = 'expenseDate' | 'categoryId' | 'amount' | 'paymentMethod' | 'reference' | 'description'

interface Props extends ExpenseChoices {
  readonly field: (name: FieldName) => { readonly value: string; readonly onChange: (value: string) => void }
}

/** A choice that is no longer offered must show as empty: the browser would show the first one, and send the old. */
function offering(options: readonly Option[], chosen: string, blank: string) {
  const isOffered = options.some(([value]) => value === chosen)
  return { options: isOffered ? options : [['', blank] as const, ...options], value: isOffered ? chosen : '' }
}

/** What an expense says, for a new one and for its correction. They stand in a `.fields` grid. */
export function ExpenseFields({ field, activeCategories, methods }: Props) {
  const { t } = useSession()
  const [category, method] = [field('categoryId'), field('paymentMethod')]
  const activeMethods = methods.map(({ code, label }) => [code, label] as const)
  return (
    <>
      <DateField label={t('date')} {...field('expenseDate')} />
      <SelectField
        label={t('expenseCategory')}
        required
        {...category}
        {...offering(byName(activeCategories), category.value, t('selectCategory'))}
      />
      <NumberField label={t('amount')} required min={1} step={1} {...field('amount')} />
      <SelectField label={t('paymentMethod')} required {...method} {...offering(activeMethods, method.value, '—')} />
      <Field label={t('reference')} maxLength={100} {...field('reference')} />
      <Field label={t('description')} maxLength={500} {...field('description')} />
    </>
  )
}
