/*
 * Shows one sale that was looked up and takes the entries for a return of its goods. The card
 * keeps no entries of its own: quantities, conditions, refund method and approval live in the
 * desk, which also works out the preview and submits. The lines write to the desk, the preview
 * reads from it, and the button waits until the desk is ready. A sale that no longer stands keeps
 * its facts and the reprint, but not the fields for a refund.
 */
import { formatQuantity } from '../../../../shared/format/numbers.ts'
import { countsWholePieces } from '../../../../shared/units.ts'
import { formatDateTime } from '../../../kit/format/dates.ts'
import {
  Badge,
  Button,
  type Column,
  DataTable,
  Facts,
  Field,
  goOnByEnter,
  Icon,
  Notice,
  NumberField,
  Panel,
  PasswordField,
  Select,
  SelectField,
  TwoLines,
  useSession,
} from '../../../kit/index.ts'
import { CustomerReceipt } from '../../checkout/CustomerReceipt.tsx'
import { useReprint } from '../../sales/useReprint.ts'
import { type FoundSale, type ReturnDesk, refundMethods, type SoldLine } from './useReturnDesk.ts'
import { VoidSale } from './VoidSale.tsx'

interface Props {
  readonly sale: FoundSale
  readonly desk: ReturnDesk
}

export function SaleCard({ sale, desk }: Props) {
  const { t, l, lang, money, user } = useSession()
  // The receipt is drawn in a hidden element at the foot of the card, and this ref points to it.
  // It must stay mounted there, or the reprint has no paper to take.
  const { paper, reprint, printing } = useReprint(sale.id)
  // Any status but completed is shown as voided, and takes away the refund fields, the preview and
  // the voiding.
  const stands = sale.status === 'completed'
  return (
    <Panel
      flush
      title={sale.saleNumber}
      description={`${formatDateTime(sale.createdAt, lang)} · ${sale.salesperson}`}
      actions={stands ? <Badge tone="good">{l('Completed', 'Ryarangiye')}</Badge> : <Badge>{t('voided')}</Badge>}
    >
      {sale.namesakes.length > 0 && <Namesakes sale={sale} desk={desk} />}
      <dl className="sale-facts">
        {[
          [t('total'), money(sale.total)],
          [t('paymentMethod'), sale.paymentMethodLabel],
          [t('returnsRefunds'), sale.returns.length],
        ].map(([label, value]) => (
          <div key={label}>
            <dt className="small muted">{label}</dt>
            <dd className="strong">{value}</dd>
          </div>
        ))}
      </dl>
      <Lines sale={sale} desk={desk} />
      <div className="return-form">
        {stands && <ReturnFields sale={sale} desk={desk} />}
        {stands && <RefundPreview sale={sale} desk={desk} />}
        <footer className="row wrap">
          <Button look="primary" className="end last" disabled={!desk.ready} busy={desk.busy} onClick={desk.submit}>
            {t('processReturn')}
          </Button>
          <Button icon="print" busy={printing} onClick={reprint}>
            {t('reprintReceipt')}
          </Button>
          {stands && user.role === 'owner' && <VoidSale sale={sale} desk={desk} />}
        </footer>
      </div>
      <div ref={paper} hidden>
        <CustomerReceipt sale={sale} copy />
      </div>
    </Panel>
  )
}

/** Nobody can tell from the number whose receipt this is: the total and the time do. */
function Namesakes({ sale, desk }: Props) {
  // Each button looks up the other sale by its full number, which puts it in place of this one.
  // They are closed while the desk is busy, so that the sale doesn't change during a return.
  const { l, lang, money } = useSession()
  return (
    <div className="notice warning row wrap sale-namesakes" role="status">
      <Icon name="alert" />
      <span>{l('Another till gave the same number:', 'Hari indi till yatanze iyi nimero:')}</span>
      {sale.namesakes.map(({ saleNumber, total, createdAt }) => (
        <Button key={saleNumber} size="small" disabled={desk.busy} onClick={() => desk.lookUp(saleNumber)}>
          {money(total)} · {formatDateTime(createdAt, lang)}
        </Button>
      ))}
    </div>
  )
}

function Lines({ sale, desk }: Props) {
  const { t, money } = useSession()
  // Closes both entries of a line when the sale no longer stands or nothing of the line is left to
  // return.
  const isSpent = (line: SoldLine) => sale.status !== 'completed' || line.returnableQuantity <= 0
  const columns: Column<SoldLine>[] = [
    { title: t('productName'), cell: (line) => <TwoLines title={line.productName} detail={money(line.unitPrice)} /> },
    { title: t('soldQuantity'), number: true, cell: ({ quantity, unit }) => `${formatQuantity(quantity)} ${unit}` },
    { title: t('returnable'), number: true, cell: (line) => `${formatQuantity(line.returnableQuantity)} ${line.unit}` },
    {
      title: t('returnQuantity'),
      // No more can be entered than is still returnable. Dishes and goods counted in pieces go by
      // whole numbers, others by thousandths: 1.25 kg can come back, but not 1.25 plates.
      cell: (line) => (
        <NumberField
          label={`${t('returnQuantity')}: ${line.productName}`}
          labelHidden
          placeholder="0"
          max={line.returnableQuantity}
          step={line.itemType === 'menu' || countsWholePieces(line.unit) ? 1 : 0.001}
          disabled={isSpent(line)}
          value={desk.entryOf(line).quantity}
          onChange={(quantity) => desk.enter(line, { quantity })}
        />
      ),
    },
    {
      title: t('condition'),
      // For a dish the condition can't be chosen: the select shows what the desk holds for the
      // line, and stays closed.
      cell: (line) => (
        <Select
          aria-label={`${t('condition')}: ${line.productName}`}
          options={[
            ['restock', t('returnToStock')],
            ['damaged', t('returnedDamaged')],
            ['no_restock', t('doNotRestock')],
          ]}
          disabled={isSpent(line) || line.itemType === 'menu'}
          value={desk.entryOf(line).conditionType}
          onChange={(conditionType) => desk.enter(line, { conditionType })}
        />
      ),
    },
  ]
  // The key is that of the sold line and not of the product, so a product that stands on two lines
  // keeps two separate rows.
  return (
    <DataTable
      label={t('products')}
      columns={columns}
      rows={sale.items}
      rowKey={(line) => line.saleItemId}
      empty={null}
    />
  )
}

function ReturnFields({ sale, desk: { field } }: Props) {
  const { t, l, money, user, settings } = useSession()
  const threshold = money(settings.refundApprovalThreshold)
  // Read once, because the select needs the whole field and the hint beside it needs the value:
  // only an owner who refunds in cash is told how to book it in the tills.
  const method = field('refundMethod')
  // Behind a return or a debt's payment, the owner would be sent back here.
  const mayBeVoided = sale.returns.length === 0 && (!sale.creditCustomerName || sale.outstanding === sale.total)
  // The hint about dishes needs a sale that may still be voided. A credit sale of 10 000 passes
  // while all 10 000 are owed; once 3 000 are paid, 7 000 no longer equals the total and the hint
  // goes. A salesperson sees the owner's fields at any amount, and the help text tells from which
  // sum they are needed.
  return (
    <div className="fields">
      <SelectField
        label={t('refundMethod')}
        options={refundMethods.map((method) => [method, t(method)] as const)}
        help={
          user.role === 'owner' &&
          method.value === 'cash' &&
          l(
            `If a cashier’s till pays, record “${t('cashOut')}” there, and “${t('cashIn')}” in yours if it is open.`,
            `Niba itanzwe na till ya cashier, andika “${t('cashOut')}” muri iyo till, na “${t('cashIn')}” mu yawe niba ifunguye.`,
          )
        }
        {...method}
      />
      <Field
        label={t('reason')}
        placeholder={t('stockCountReasonPlaceholder')}
        help={
          mayBeVoided &&
          sale.items.some(({ itemType }) => itemType === 'menu') &&
          l(
            'A sale that was only entered wrong is voided by an owner: returned dishes don’t go back into stock.',
            'Igurisha ryanditswe nabi gusa riteshwa agaciro na nyir’ubucuruzi: amafunguro agaruwe ntasubira muri stock.',
          )
        }
        {...field('reason')}
        onKeyDown={goOnByEnter}
      />
      {user.role === 'salesperson' && (
        <>
          <Field
            label={t('ownerUsername')}
            help={l(`Needed for a refund above ${threshold}.`, `Rirakenewe iyo ayasubizwa arenze ${threshold}.`)}
            {...field('username')}
            onKeyDown={goOnByEnter}
          />
          <PasswordField guest label={t('ownerPassword')} {...field('password')} />
        </>
      )}
    </div>
  )
}

function RefundPreview({ sale, desk: { preview } }: Props) {
  const { t, l, money } = useSession()
  // Without a preview nothing is shown.
  if (!preview) return null
  const { refund, refusal } = preview
  // A refusal is tested before the refund. The other way round, a refused return without a refund
  // would go on saying that the tax is being checked.
  if (refusal) return <Notice message={refusal} />
  if (!refund)
    return (
      <p className="muted" role="status">
        {l('Checking original tax amounts…', 'Imisoro y’igurisha iragenzurwa…')}
      </p>
    )
  // Without tax the tax row gets null for its value, and the last sum is called total, as there is
  // no net to set it against.
  const isTaxed = refund.tax > 0
  const isOwed = sale.outstanding > 0
  // A refund first lowers what the customer still owes, and only the rest is paid back. With 6 000
  // owed, a refund of 10 000 takes 6 000 off the debt and gives back 4 000; one of 3 000 only
  // lowers the debt. With nothing owed, both rows get null.
  const offDebt = Math.min(refund.gross, sale.outstanding)
  return (
    <Facts
      rows={[
        [t('netAmount'), money(refund.net)],
        [sale.taxName || t('tax'), isTaxed ? money(refund.tax) : null],
        [t(isTaxed ? 'grossTotal' : 'total'), money(refund.gross)],
        [t('offDebt'), isOwed ? money(offDebt) : null],
        [t('paidBack'), isOwed ? money(refund.gross - offDebt) : null],
      ]}
    />
  )
}
