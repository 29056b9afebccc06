/*
 * Takes another price for one cart line and hands it to the caller only once it passes. The typed
 * price and reason stay in the dialog's own fields until submit; then `apply` runs them through
 * `checkPrice` and either calls `onApply` or shows an error and leads the cashier back to the
 * field at fault. The owner's approval goes another way: it is held by the caller and passed up at
 * each change, so it doesn't wait for submit.
 */
import { useRef } from 'react'
import {
  Dialog,
  Field,
  goOnByEnter,
  NumberField,
  PasswordField,
  useFields,
  usePageError,
  useSession,
} from '../../kit/index.ts'
import { type CartLine, checkPrice, priceRange } from './cart.ts'
import type { OwnerApproval } from './form.ts'

interface PriceDialogProps {
  readonly line: CartLine
  /** Whether tax comes on top of its price. */
  readonly addsTax: boolean
  readonly approval: OwnerApproval
  readonly onApproval: (approval: OwnerApproval) => void
  /**
   * The price is a whole number for the line's unit, and the reason comes trimmed. A return to the
   * standard price arrives here too.
   */
  readonly onApply: (price: number, reason: string) => void
  readonly onClose: () => void
}

/** Another price for one line. What it may be depends on the product's range and on who sells. */
export function PriceDialog({ line, addsTax, approval, onApproval, onApply, onClose }: PriceDialogProps) {
  const { t, l, money, user, settings } = useSession()
  const { setError } = usePageError()
  // Starts from the price the line has now, not the standard one, so an earlier change can be
  // corrected.
  const { values, field } = useFields({ price: String(line.actualUnitPrice), reason: line.priceOverrideReason })
  // Scaled to the line's unit: a minimum of 500 a bottle is 6000 for a crate of 12.
  const { minimum, maximum } = priceRange(line)
  const policy = user.role === 'salesperson' ? settings.salespersonPriceOverridePolicy : undefined
  const priceField = useRef<HTMLInputElement>(null)
  const reasonField = useRef<HTMLInputElement>(null)
  const apply = () => {
    // A fraction is cut off, so 1250.9 becomes 1250. The standard price passes without a reason or
    // a range.
    const { price, problem } = checkPrice(line, values.price, values.reason)
    if (!problem) return onApply(price, values.reason.trim())
    // A side left open falls back to the standard price, as in `checkPrice`: with a standard of
    // 1000, a minimum of 800 and no maximum, the message says 800 – 1000.
    const range = `${money(minimum ?? line.standardUnitPrice)} – ${money(maximum ?? line.standardUnitPrice)}`
    setError(problem === 'priceOutsideRange' ? `${t(problem)} ${range}` : t(problem))
    // What is typed next takes the place of what was refused.
    const wrong = problem === 'priceOverrideReasonRequired' ? reasonField : priceField
    wrong.current?.focus()
    wrong.current?.select()
  }
  return (
    <Dialog
      title={`${t('changeSalePrice')} · ${line.product.name}`}
      description={
        <>
          {t('standardPrice')}: {money(line.standardUnitPrice)}
          {(minimum !== null || maximum !== null) && (
            <>
              <br />
              {t('allowedRange')}: {minimum === null ? '—' : money(minimum)} → {maximum === null ? '—' : money(maximum)}
            </>
          )}
        </>
      }
      size="narrow"
      onClose={onClose}
      onSubmit={apply}
      submitLabel={t('applyPrice')}
    >
      <NumberField
        ref={priceField}
        label={t('actualSellingPrice')}
        // Its line is kept: the taxes may be answered late, and the fields below would move.
        help={addsTax ? l('Tax is added to it.', 'Umusoro wiyongeraho.') : '\u00a0'}
        {...field('price')}
        min="0"
        step="1"
        data-focus
      />
      <Field
        ref={reasonField}
        label={t('reason')}
        {...field('reason')}
        placeholder={t('priceOverrideReasonExample')}
        maxLength={200}
        // The owner who stands by types on: behind a closed dialog, the search would show her password.
        onKeyDown={policy === 'owner_approval' ? goOnByEnter : undefined}
      />
      {policy === 'owner_approval' && <OwnerApprovalFields approval={approval} onApproval={onApproval} />}
    </Dialog>
  )
}

/**
 * Each change sends the whole approval with one part replaced, so the other part is kept.
 */
export function OwnerApprovalFields({
  approval,
  onApproval,
  help,
}: Pick<PriceDialogProps, 'approval' | 'onApproval'> & { readonly help?: string }) {
  const { t } = useSession()
  return (
    <fieldset className="owner-approval">
      <legend>{t('ownerApproval')}</legend>
      {help && <p className="muted small">{help}</p>}
      <Field
        label={t('username')}
        value={approval.username}
        onChange={(username) => onApproval({ ...approval, username })}
        autoCapitalize="none"
        spellCheck={false}
        onKeyDown={goOnByEnter}
      />
      <PasswordField
        guest
        label={t('password')}
        value={approval.password}
        onChange={(password) => onApproval({ ...approval, password })}
      />
    </fieldset>
  )
}
