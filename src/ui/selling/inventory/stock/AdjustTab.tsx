/*
 * Books one change of stock for each submit, for the product held in the movement form that is
 * handed in. The chosen type decides which figure is shown, which one holds back scans and which
 * one is sent. A correction must first be confirmed. After that, form.send gets the values, the
 * request to make and what to do once it is recorded. A helper words the advice that stands beside
 * the type.
 */
import { type FormEvent, useEffectEvent, useLayoutEffect } from 'react'
import { dotted, joined } from '../../../../shared/format/joined.ts'
import {
  askConfirm,
  Button,
  isFigureField,
  Panel,
  SelectField,
  toast,
  useApi,
  useOtherMethod,
  useSession,
} from '../../../kit/index.ts'
import { adjustmentTypes } from '../../../text/codeKeys.ts'
import { MovedProductField, MovedQuantityField, RemarkFields } from './movementFields.tsx'
import { type MovementForm, useMovementScans } from './useMovementForm.ts'
import { withoutCost } from './withoutCost.ts'

type AdjustmentType = MovementForm['values']['type']

/** Losses, returns and corrections, always in the product's own unit. */
export function AdjustTab({ form }: { readonly form: MovementForm }) {
  const api = useApi()
  const { t, l } = useSession()
  const { values, product } = form
  const types = adjustmentTypes.map(([code, text]) => [code, t(text)] as const)
  const help = useTypeHelp(values.type)
  const { productId, type, reason, reference, note } = values
  // A count and a quantity are separate entries, so switching the type never turns one into the
  // other: 12 counted goes out as countedStock, 12 damaged as quantity.
  const figure = type === 'CORRECTION' ? 'countedStock' : 'quantity'
  // A typed "0" is a figure too, since a correction to nothing is a real entry, so the test is for
  // empty text and not for zero.
  const fields = useMovementScans(form, values[figure] !== '')
  // A count holds only for its moment: back in sight, it would take off what was received or sold meanwhile.
  const dropCount = useEffectEvent(() => values.countedStock && form.set({ countedStock: '' }))
  // Runs once when the tab mounts, before the browser paints, so that an old count isn't seen even
  // briefly. The void keeps React from taking the result for a cleanup function.
  useLayoutEffect(() => void dropCount(), [])

  const submit = async (event: FormEvent<HTMLFormElement>) => {
    // Has to come before the first await, or the browser would already have submitted the form by
    // itself.
    event.preventDefault()
    // React takes it back while the question is open.
    const { currentTarget } = event
    const figureField = [...currentTarget.elements].find(isFigureField)
    // A note would keep the next scan.
    figureField?.focus()
    // Without a product this is undefined, and the next line then stops before it reads
    // product.stockQuantity.
    const lacksCost = product?.costPrice === 0 || product?.lacksCost
    // True when a count brings goods into an empty stock that has no cost to value them. From 0 or
    // -3 to a count of 5 it warns; from 4 to 9 it doesn't, nor for an empty count, which reads as
    // 0.
    const comesIn = lacksCost && product.stockQuantity <= 0 && Number(values.countedStock) > 0
    const message = joined(' ', withoutCost(l, comesIn ? [product.name] : []), t('correctionWarning'))
    const question = { title: t('confirmCorrection'), message, confirmLabel: t('confirm') }
    // Types other than a correction skip the question. A refusal ends here: nothing is sent and
    // the entries stay as they were.
    if (type === 'CORRECTION' && !(await askConfirm(question))) return
    const remarks = { reason, reference, note }
    // The form that was kept before the await is written back onto the event, so that send finds
    // it there as on a direct submit.
    form.send(Object.assign(event, { currentTarget }), {
      values,
      name: [product?.name ?? '', `${values[figure]} ${product?.unit}`],
      // The computed key sends one figure only, so a quantity left over from another type isn't
      // booked along with a count.
      record: () => api.inventory.adjust({ productId: Number(productId), type, [figure]: values[figure], ...remarks }),
      recorded() {
        // The type stays from one to the next, and may have been meant for the last one only.
        toast.success(dotted(t('adjustmentRecorded'), product?.name, new Map(types).get(type)))
        // The form is the one of the render that was submitted, so the product that was booked is
        // reloaded even if the entries have been emptied since.
        return form.recorded()
      },
    })
  }
  return (
    <Panel title={t('adjustStock')}>
      <form className="stack" onSubmit={submit}>
        <div ref={fields} className="fields three">
          <MovedProductField form={form} />
          <SelectField label={t('adjustmentType')} help={help} options={types} {...form.field('type')} />
          <MovedQuantityField key={figure} form={form} name={figure} unit={form.product?.unit} />
        </div>
        <RemarkFields form={form} />
        {/* Empty once it was sent: a second Enter asks for nothing. */}
        <Button type="submit" look="primary" className="end" disabled={!(productId || values.sought || values[figure])}>
          {t('adjustStock')}
        </Button>
      </form>
    </Panel>
  )
}

/** What a type doesn't do, or would book twice. */
function useTypeHelp(type: AdjustmentType): string | undefined {
  const { t, l, settings } = useSession()
  const otherMethod = useOtherMethod()
  // With debts switched off, a return to a supplier passes all the tests below and gets no help.
  if (type === 'RETURN_SUPPLIER' && settings.debtsEnabled) {
    const payables = `${t('control')} → ${t('supplierPayables')}`
    return l(
      `If you now owe the supplier less, enter the difference as paid with “${otherMethod}” under ${payables}.`,
      `Niba ubu ideni rya supplier ryagabanutse, ikinyuranyo cyandike nk’icyishyuwe muri “${otherMethod}” muri ${payables}.`,
    )
  }
  if (type === 'INTERNAL_USE')
    return l(
      'Not for what goes to the shelves or into a recipe: it leaves the stock by itself.',
      'Si iby’ibishyirwa aho bigurishirizwa cyangwa ibijya muri recipe: biva muri stock mu buryo bwikora.',
    )
  if (type === 'CUSTOMER_RETURN') {
    const returns = `${t('control')} → ${t('returnsRefunds')}`
    return l(
      `This moves no money. If the sale can be taken back under ${returns}, a cashier does it only there.`,
      `Ibi ntibihindura amafaranga. Niba igurisha rishobora kugarurwa muri ${returns}, cashier abikorera aho gusa.`,
    )
  }
  if (type !== 'CORRECTION') return undefined
  const first = l(
    'Take off what was sold since you counted. First enter the deliveries whose goods you counted, or they count twice.',
    'Kuramo ibyagurishijwe kuva ubaze. Banza wandike ibyazanywe wabaze, bitabaye ibyo bibarwa kabiri.',
  )
  // Other kinds of business than retail get one more sentence after the common advice.
  return settings.businessType === 'retail' ? first : `${first} ${t('countOncePaid')}`
}
