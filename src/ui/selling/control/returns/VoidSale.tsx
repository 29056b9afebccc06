import { useState } from 'react'
import { Button, Dialog, Field, Notice, PasswordField, toast, useApi, useFields, useText } from '../../../kit/index.ts'
import type { FoundSale, ReturnDesk } from './useReturnDesk.ts'

/** The owner's button that cancels a whole sale, and the dialog that asks why and for the password. */
export function VoidSale({ sale, desk }: { readonly sale: FoundSale; readonly desk: ReturnDesk }) {
  const api = useApi()
  const { t } = useText()
  const [asking, setAsking] = useState(false)
  const { values, field } = useFields({ reason: '', password: '' })
  const submit = () =>
    desk.run(async () => {
      await api.control.voidSale({ saleId: sale.id, ...values })
      toast.success(t('saleVoided'))
      setAsking(false)
      await desk.reload()
    })
  return (
    <>
      <Button look="text danger" disabled={desk.busy} onClick={() => setAsking(true)}>
        {t('voidSale')}
      </Button>
      {asking && (
        <Dialog
          danger
          size="narrow"
          title={t('voidSale')}
          description={sale.saleNumber}
          submitLabel={t('voidSale')}
          submitDisabled={!values.reason || !values.password}
          busy={desk.busy}
          onSubmit={submit}
          onClose={() => setAsking(false)}
        >
          <Notice type="warning" message={t('voidSaleHelp')} />
          <Field label={t('reason')} {...field('reason')} />
          <PasswordField label={t('ownerPassword')} {...field('password')} />
        </Dialog>
      )}
    </>
  )
}
