/*
 * Cancels a whole sale from a small dialog that opens by a button. The dialog gathers a reason and
 * the owner's password, and submitting sends both with the sale's id through the desk's own
 * runner, so the desk's busy flag also covers this step. Above the fields stand warnings worked
 * out from the sale, today's date, the settings and the shifts that are open now. They only
 * inform: none of them blocks the submit button.
 */
import { useState } from 'react'
import { localTimeOf } from '../../../../shared/format/dates.ts'
import { todayIsoDate } from '../../../kit/format/dates.ts'
import {
  Button,
  Dialog,
  Field,
  goOnByEnter,
  Notice,
  PasswordField,
  toast,
  useApi,
  useFields,
  useLoad,
  useOtherMethod,
  useSession,
} from '../../../kit/index.ts'
import type { FoundSale, ReturnDesk } from './useReturnDesk.ts'

/** The owner's button that cancels a whole sale, and the dialog that asks why and for the password. */
export function VoidSale({ sale, desk }: { readonly sale: FoundSale; readonly desk: ReturnDesk }) {
  const api = useApi()
  const { t } = useSession()
  const [asking, setAsking] = useState(false)
  const { values, field } = useFields({ reason: '', password: '' })
  const warnings = useWarnings(sale, asking)
  // The order matters: when the server refuses, the steps behind the call are skipped, so the
  // dialog stays open with the reason that was typed. The reload comes last because the desk still
  // holds the sale as it was read before the void.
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
          {warnings.map((warning) => (
            <p key={warning}>{warning}</p>
          ))}
          <Field label={t('reason')} {...field('reason')} onKeyDown={goOnByEnter} />
          <PasswordField label={t('ownerPassword')} {...field('password')} />
        </Dialog>
      )}
    </>
  )
}

/** What a void leaves to the owner. The shifts are read before the dialog opens, too, or its fields would move. */
function useWarnings({ createdAt, shiftId, payments, serviceOrderNumber }: FoundSale, asking: boolean): string[] {
  const api = useApi()
  const { t, l, settings } = useSession()
  const otherMethod = useOtherMethod()
  // Having asking among the dependencies reads the shifts again when the dialog opens, since a
  // till may have been closed after the sale was looked up.
  const { data: openShifts } = useLoad(() => api.control.listShifts({ status: 'open' }), [api, asking], {
    silent: true,
  })
  const warnings: string[] = []
  // Seven characters keep year and month, which sort correctly as text: a sale of 2025-01-31 seen
  // on 2025-02-01 compares "2025-01" with "2025-02" and warns, while one from earlier in the same
  // month doesn't.
  if (localTimeOf(createdAt).slice(0, 7) < todayIsoDate().slice(0, 7))
    warnings.push(
      l(
        'This sale is of an earlier month: if its tax is declared, take the goods back instead.',
        'Iri gurisha ni iry’ukwezi kwashize: niba umusoro wako waramenyekanishijwe, andika ko ibicuruzwa byagaruwe.',
      ),
    )
  if (serviceOrderNumber)
    warnings.push(
      l(
        `Commande ${serviceOrderNumber} stays closed. What its table still owes must be entered anew.`,
        `Commande ${serviceOrderNumber} iguma ifunze. Ibyayo bitarishyurwa bigomba kongera kwandikwa.`,
      ),
    )
  // One cash part is enough, even if the rest was paid another way.
  const isPaidInCash = payments.some(({ method }) => method === 'cash')
  // Another computer's sale has no shift here. Where nobody needs one, such a sale was in no till.
  const hadTill = shiftId !== null || settings.requireShiftBeforeSale
  // With shift 7 on the sale, open shifts 8 and 9 give the warning, 7 and 8 don't. An empty list
  // warns too, as every holds for it, but a list that isn't loaded yet stays silent.
  if (isPaidInCash && hadTill && openShifts?.every(({ id }) => id !== shiftId))
    warnings.push(
      l(
        `Once its shift is closed, no till changes: record money that you hand back as “${t('cashOut')}”. If you keep it for the right sale, enter that as paid with “${otherMethod}”.`,
        `Iyo shift yaryo yafunzwe, nta till ihinduka: amafaranga usubije yandike nka “${t('cashOut')}”. Niba uyagumanye ku bw’igurisha ry’ukuri, ryandike nk’iryishyuwe muri “${otherMethod}”.`,
      ),
    )
  return warnings
}
