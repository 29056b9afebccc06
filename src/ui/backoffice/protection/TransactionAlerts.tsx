/*
 * Lets the owner choose which completed transactions are reported by email, and shows how many
 * notifications are queued and the last error. A main switch governs the whole, and the checkboxes
 * under it set the single alerts, all in the draft of the surrounding dialog. The table of labels
 * also determines which checkboxes there are and their order.
 */
import { Checkbox, Switch, useText } from '../../kit/index.ts'
import type { Bilingual } from '../../text/texts.ts'
import { LastError } from './parts.tsx'
import type { OnlineStatus, PolicyDraft } from './policy.tsx'

type Alert = keyof OnlineStatus['transactionEmailPolicy']

/**
 * The type demands a label for each alert in the policy, so a new alert there doesn't compile
 * until it is named here.
 */
const transactionAlertChoices: Readonly<Record<Alert, Bilingual>> = {
  saleCompleted: ['Sale completed', 'Igurisha ryarangiye'],
  saleReturned: ['Return / refund', 'Gusubiza / refund'],
  saleVoided: ['Sale voided', 'Igurisha ryateshejwe'],
  customerCreditPayment: ['Customer payment received', 'Ubwishyu bw’umukiriya'],
  stockReceived: ['Stock / supplier delivery received', 'Stock / ibyo supplier yazanye'],
  inventoryAdjusted: ['Inventory adjustment', 'Ihinduka rya stock'],
  stockCountSubmitted: ['Stock count submitted', 'Ibarura rya stock ryoherejwe'],
  stockCountReconciled: ['Stock count approved', 'Ibarura rya stock ryemejwe'],
  expenseRecorded: ['Expense recorded', 'Amafaranga yakoreshejwe'],
  expenseCorrected: ['Expense corrected', 'Amafaranga yakoreshejwe yakosowe'],
  expenseVoided: ['Expense voided', 'Amafaranga yakoreshejwe yateshejwe'],
  supplierCreditPayment: ['Supplier payment', 'Ubwishyu bwa supplier'],
  shiftClosed: ['Cashier shift closed', 'Shift ya cashier yafunzwe'],
  businessDayClosed: ['Business day closed', 'Umunsi w’ubucuruzi wafunzwe'],
  serviceOrderSent: ['Commande sent', 'Commande yoherejwe'],
  menuBatchPrepared: ['Prepared-menu batch recorded', 'Batch ya menu yateguwe'],
  preparedMenuSubmitted: ['Prepared-menu closing submitted', 'Raporo y’ibisigaye kuri menu'],
}

/**
 * `Object.keys` is typed as plain strings, hence the cast. It holds because the literal above
 * can't have a key outside `Alert`. The checkboxes appear in the order in which the labels are
 * written.
 */
const alertNames = Object.keys(transactionAlertChoices) as Alert[]

/**
 * Without a confirmed address the main switch can be turned off but not on again. The checkboxes
 * follow its value in the draft, so they open as soon as it is turned on, before saving.
 */
export function TransactionAlerts({ draft, confirmed }: { readonly draft: PolicyDraft; readonly confirmed: boolean }) {
  const { l } = useText()
  // The two binders reach different levels: `field` a value of the policy itself, `alerts.field` a
  // single alert by its name.
  const { values, field, alerts } = draft
  return (
    <section className="protection-part">
      <Switch
        label={l('Transaction email alerts', 'Email kuri buri gikorwa')}
        help={l(
          'The chosen completed transactions notify the verified Owner email at once. Sending is queued, so selling and offline work never wait for the internet.',
          'Ibikorwa wahisemo bihita bimenyeshwa kuri email ya Owner yemejwe. Email zitegereza ku murongo, bityo kugurisha no gukora nta internet ntibihagarare.',
        )}
        disabled={!confirmed && !values.transactionEmailsEnabled}
        {...field('transactionEmailsEnabled')}
      />
      <div className="fields three">
        {alertNames.map((name) => (
          <Checkbox
            key={name}
            label={l(...transactionAlertChoices[name])}
            disabled={!values.transactionEmailsEnabled}
            {...alerts.field(name)}
          />
        ))}
      </div>
      <p className="muted">
        {l('Queued notifications', 'Email zitegereje')}: <b>{values.transactionOutboxPending}</b>
      </p>
      <LastError message={values.transactionLastError} />
    </section>
  )
}
