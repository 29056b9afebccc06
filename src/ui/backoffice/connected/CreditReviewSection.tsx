/*
 * Lists the invoices on which this PC holds more credit receipts and adjustments than the balance
 * allowed. The whole section is drawn from `connection.status.customerCreditReview`: it makes no
 * calls, keeps no state and offers no button, so an entry goes away when a later status no longer
 * carries it. The text sends the reader to Customer Credit for the actual decision.
 */
import { useSession } from '../../kit/index.ts'
import type { SectionProps } from './connection.ts'
import { Part } from './parts.tsx'

/** Two devices that were apart may each have taken money for the same debt. */
export function CreditReviewSection({ connection }: SectionProps) {
  const { l, money } = useSession()
  // `count` is the full number of affected invoices, while `items` may hold fewer of them. With a
  // count of 12 and 5 items, the description says 12, five rows are drawn, and a last row points
  // to the others in Customer Credit.
  const { count, items } = connection.status.customerCreditReview
  // A count of zero drops the whole section, including its `excess-credit` id, so a link to that
  // id finds nothing then.
  if (count === 0) return null
  return (
    <Part
      id="excess-credit"
      label={l('Customer credit reconciliation', 'Isuzuma ry’imyenda y’abakiriya')}
      title={l('Customer credit needs reconciliation', 'Imyenda y’abakiriya ikeneye isuzuma')}
      description={
        <>
          {l(
            'Receipts and credit adjustments recorded on this PC exceed the invoice balance on ',
            'Amafaranga yakiriwe n’ayagabanyijwe ku myenda muri iyi mudasobwa arenga ayagombaga kwishyurwa kuri fagitire ',
          )}
          <b>{count}</b>
          {l(
            ' invoice(s). Two offline devices may have received payments against the same balance.',
            '. Ibikoresho bibiri byakoze nta internet bishobora kuba byakiriye amafaranga ku mwenda umwe.',
          )}
        </>
      }
    >
      <ul className="connected-list">
        {items.map(({ saleId, saleNumber, customerName, excess }) => (
          <li key={saleId}>
            <b>{saleNumber}</b> · {customerName} — {l('excess recorded', 'amafaranga arenze')}: {money(excess)}
          </li>
        ))}
        {count > items.length && (
          <li>
            {l(
              'Other invoices also need review in Control → Customer Credit.',
              'Hari izindi fagitire zikeneye isuzuma muri Igenzura → Ideni ry’umukiriya.',
            )}
          </li>
        )}
      </ul>
      <p className="muted small">
        {l(
          'Review the original receipts in Control → Customer Credit and on the other devices before making a documented decision. Never take the payment again, delete it or refund it automatically. This is the balance on this PC, not proof that all devices have synchronized.',
          'Suzuma inyemezabwishyu z’umwimerere muri Igenzura → Ideni ry’umukiriya no ku bindi bikoresho mbere yo gufata icyemezo cyanditse. Ntukongere kwakira ubwo bwishyu, kubusiba cyangwa guhita ubusubiza. Uyu ni umubare uri kuri iyi mudasobwa; ntuhamya ko ibikoresho byose byahujwe.',
        )}
      </p>
    </Part>
  )
}
