import type { FormEvent } from 'react'
import { askConfirm, Button, isFigureField, Panel, SelectField, toast, useApi, useText } from '../../../kit/index.ts'
import { adjustmentTypes } from '../../../text/codeKeys.ts'
import { MovedProductField, MovedQuantityField, RemarkFields } from './movementFields.tsx'
import { type MovementForm, useMovementScans } from './useMovementForm.ts'

/** Losses, returns and corrections, always in the product's own unit. */
export function AdjustTab({ form }: { readonly form: MovementForm }) {
  const api = useApi()
  const { t } = useText()
  const { values, product } = form
  const { productId, type, reason, reference, note } = values
  const figure = type === 'CORRECTION' ? 'countedStock' : 'quantity'
  const fields = useMovementScans(form, values[figure] !== '')

  const submit = async (event: FormEvent<HTMLFormElement>) => {
    event.preventDefault()
    // React takes it back while the question is open.
    const { currentTarget } = event
    const figureField = [...currentTarget.elements].find(isFigureField)
    // A note would keep the next scan.
    figureField?.focus()
    const question = { title: t('confirmCorrection'), message: t('correctionWarning'), confirmLabel: t('confirm') }
    if (type === 'CORRECTION' && !(await askConfirm(question))) return
    const remarks = { reason, reference, note }
    form.send(Object.assign(event, { currentTarget }), {
      values,
      name: [product?.name ?? '', `${values[figure]} ${product?.unit}`],
      record: () => api.inventory.adjust({ productId: Number(productId), type, [figure]: values[figure], ...remarks }),
      recorded() {
        toast.success(t('adjustmentRecorded'))
        return form.recorded()
      },
    })
  }
  return (
    <Panel title={t('adjustStock')}>
      <form className="stack" onSubmit={submit}>
        <div ref={fields} className="fields three">
          <MovedProductField form={form} />
          <SelectField
            label={t('adjustmentType')}
            options={adjustmentTypes.map(([code, text]) => [code, t(text)] as const)}
            {...form.field('type')}
          />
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
