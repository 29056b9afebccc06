import type { FormEvent } from 'react'
import { askConfirm, Button, Panel, SelectField, toast, useAction, useApi, useText } from '../../../kit/index.ts'
import { adjustmentTypes } from '../../../text/codeKeys.ts'
import { MovedProductField, MovedQuantityField, RemarkFields } from './movementFields.tsx'
import type { MovementForm } from './useMovementForm.ts'

/** Losses, returns and corrections, always in the product's own unit. */
export function AdjustTab({ form }: { readonly form: MovementForm }) {
  const api = useApi()
  const { t } = useText()
  const [run, busy] = useAction()
  const { productId, type, reason, reference, note } = form.values
  const figure = type === 'CORRECTION' ? 'countedStock' : 'quantity'

  const submit = async (event: FormEvent) => {
    event.preventDefault()
    const question = { title: t('confirmCorrection'), message: t('correctionWarning'), confirmLabel: t('confirm') }
    if (type === 'CORRECTION' && !(await askConfirm(question))) return
    await run(async () => {
      const remarks = { reason, reference, note }
      await api.inventory.adjust({ productId: Number(productId), type, [figure]: form.values[figure], ...remarks })
      toast.success(t('adjustmentRecorded'))
      await form.startAnew()
    })
  }
  return (
    <Panel title={t('adjustStock')}>
      <form className="stack" onSubmit={submit}>
        <div className="fields three">
          <MovedProductField form={form} />
          <SelectField
            label={t('adjustmentType')}
            options={adjustmentTypes.map(([code, text]) => [code, t(text)] as const)}
            {...form.field('type')}
          />
          <MovedQuantityField key={figure} form={form} name={figure} unit={form.product?.unit} />
        </div>
        <RemarkFields form={form} />
        <Button type="submit" look="primary" className="end" busy={busy}>
          {t('adjustStock')}
        </Button>
      </form>
    </Panel>
  )
}
