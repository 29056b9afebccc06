/*
 * Turns one section of a day's closing into panels. Performance, purchases and control differ only
 * in their frame and share the cards drawn from the figure table, while cash and staff have
 * layouts of their own. Everything is read from the one `day` passed down, and nothing is loaded
 * or changed here. The cash layout also judges whether the day may be called balanced, which takes
 * more than a variance of 0.
 */
import { expectedCashParts, hasOwnersSales, tillsLeftOut } from '../../../../shared/closingTables.ts'
import {
  Badge,
  type Column,
  DataTable,
  EmptyState,
  Facts,
  MetricCard,
  Notice,
  Panel,
  SignedAmount,
  useSession,
} from '../../../kit/index.ts'
import { type Closing, figuresOf, type Section } from './closingRows.ts'

interface Props {
  readonly section: Section
  readonly day: Closing
}

/**
 * Each section needs its own case: one that is added to the figure table but not here would render
 * nothing.
 */
export function ClosingSection({ section, day }: Props) {
  const { t, money } = useSession()
  const cards = <Cards section={section} day={day} />
  switch (section) {
    // The tax is compared with 0 instead of being used bare, because React would print a bare 0 as
    // text.
    case 'performance':
      return (
        <Panel
          title={t('operatingPerformance')}
          description={day.salesTax > 0 && `${t('taxOnTop')} ${money(day.salesTax)}.`}
        >
          {cards}
        </Panel>
      )
    case 'purchases':
      return (
        <Panel
          eyebrow={t('closingSectionPurchases')}
          title={t('purchaseInventoryActivity')}
          description={t('purchaseAccountingHelp')}
          actions={<Badge tone="info">{t('notOperatingExpense')}</Badge>}
        >
          {cards}
        </Panel>
      )
    // The prepared cards are not used for this section, so its entries in the figure table reach
    // only the workbook. The same three totals are written out again in `Cash`.
    case 'cash':
      return <Cash day={day} />
    case 'control':
      return (
        <Panel title={t('controlAccountability')} eyebrow={t('closingSectionControl')}>
          {cards}
        </Panel>
      )
    case 'staff':
      return <Staff day={day} />
  }
}

/**
 * Figures marked as a count are shown as they are, the others as money. The field serves as the
 * key because it is unique within a section, which a label is not: `overdueAccounts` names two
 * figures of `control`.
 */
function Cards({ section, day }: Props) {
  const { t, money, settings } = useSession()
  return (
    <div className="metrics desk-figures closing-figures">
      {figuresOf(section, settings, 'screen').map(([label, field, marks]) => (
        <MetricCard key={field} label={t(label)} value={marks?.count ? day[field] : money(day[field])} />
      ))}
    </div>
  )
}

function Cash({ day }: Pick<Props, 'day'>) {
  const { t, l, money } = useSession()
  const { cashVariance, openShifts, shiftSummaries, cashOutsideShifts, paymentBreakdown, cashFlowBreakdown } = day
  // Empty when no cash was taken outside a shift, which hides the warning and lets the day pass
  // this part of the balance check.
  const uncounted = cashOutsideShifts.map(({ employee, amount }) => `${employee} ${money(amount)}`).join(', ')
  const leftOut = tillsLeftOut(day, money).map((sentence) => l(...sentence))
  // A variance of 0 is not enough for the “balanced” badge: there must also be at least one shift,
  // none still open, no cash outside shifts and no till left out. Any other variance shows its
  // badge regardless, so −500 is marked as danger and 500 as a warning even while a shift is open.
  const isAllCounted = shiftSummaries.length > 0 && !openShifts && !uncounted && leftOut.length === 0
  // Supplier and expense payments get their minus written in front, so they are expected without a
  // sign of their own. The net movement brings its sign along and is not worked out here.
  const columns: Column<(typeof cashFlowBreakdown)[number]>[] = [
    { title: t('paymentMethod'), cell: ({ label }) => <b className="strong">{label}</b> },
    { title: t('netSalesCashFlow'), number: true, cell: ({ salesNet }) => money(salesNet) },
    { title: t('supplierPayments'), number: true, cell: (row) => `− ${money(row.supplierPayments)}` },
    { title: t('operatingExpenses'), number: true, cell: (row) => `− ${money(row.operatingExpensePayments)}` },
    { title: t('netCashMovement'), number: true, cell: (row) => <SignedAmount amount={row.netMovement} /> },
  ]
  // The parts of the expected cash come first, then their total, the count and the variance. A
  // negative part is turned positive before formatting, so −500 reads “− 500” with the same minus
  // as in the table below.
  return (
    <>
      <div className="desk even">
        <Panel
          title={t('cashReconciliation')}
          description={
            shiftSummaries.length > 1 &&
            l(
              'Cash that one shift left in the till for the next counts in both.',
              'Cash shift yasigiye ikurikiyeho muri till ibarwa muri zombi.',
            )
          }
          actions={
            (cashVariance !== 0 || isAllCounted) && (
              <Badge tone={cashVariance === 0 ? 'good' : cashVariance < 0 ? 'danger' : 'warn'}>
                {t(cashVariance === 0 ? 'balanced' : 'variance')}
              </Badge>
            )
          }
        >
          <div className="stack">
            <Facts
              rows={[
                ...expectedCashParts(day).map(
                  ([part, amount]) =>
                    [
                      // Those of all methods stand further down.
                      part === 'creditCollections' ? `${t(part)} (cash)` : t(part),
                      amount < 0 ? `− ${money(-amount)}` : money(amount),
                    ] as const,
                ),
                [t('expectedCash'), money(day.cashExpected)],
                [t('countedCash'), money(day.cashCounted)],
                [t('cashVariance'), <SignedAmount key="variance" amount={cashVariance} />],
              ]}
            />
            {uncounted && (
              <Notice
                type="warning"
                message={l(
                  `Staff also took cash without a shift, which no count covers: ${uncounted}.`,
                  `Hari n’indi cash abakozi bakiriye nta shift ifunguye, itarabaruwe: ${uncounted}.`,
                )}
              />
            )}
            {leftOut.map((sentence) => (
              <Notice key={sentence} type="warning" message={sentence} />
            ))}
          </div>
        </Panel>
        <Panel title={t('paymentReconciliation')}>
          {paymentBreakdown.length > 0 ? (
            <Facts rows={paymentBreakdown.map(({ label, net }) => [label, money(net)])} />
          ) : (
            <p className="muted">{t('noData')}</p>
          )}
        </Panel>
      </div>
      <Panel flush title={t('cashFlowByMethod')} eyebrow={t('closingSectionCash')}>
        <DataTable
          label={t('cashFlowByMethod')}
          columns={columns}
          rows={cashFlowBreakdown}
          rowKey={({ method }) => method}
          empty={<EmptyState icon="cash" title={t('noData')} />}
        />
      </Panel>
    </>
  )
}

/**
 * The place in the list is added to each row to serve as its key; keyed by name, two people called
 * the same would collide.
 */
function Staff({ day }: Pick<Props, 'day'>) {
  const { t, l, money } = useSession()
  // Two people may have one name.
  const rows = day.employeeAccountability.map((row, place) => ({ ...row, place }))
  // Only an amount other than 0 gets the colour: a shortage of 500 is marked, one of 0 stays
  // plain.
  const marked = (amount: number, tone: string) => <span className={amount ? tone : undefined}>{money(amount)}</span>
  const columns: Column<(typeof rows)[number]>[] = [
    { title: t('cashier'), cell: ({ employee }) => <b className="strong">{employee}</b> },
    { title: t('transactions'), number: true, cell: ({ transactions }) => transactions },
    { title: t(day.salesTax ? 'salesWithoutTax' : 'sales'), number: true, cell: ({ sales }) => money(sales) },
    { title: t('refunds'), number: true, cell: ({ refunds }) => money(refunds) },
    { title: t('priceVariance'), number: true, cell: ({ priceVariance }) => <SignedAmount amount={priceVariance} /> },
    { title: t('cashShortages'), number: true, cell: ({ cashShortage }) => marked(cashShortage, 'danger') },
    { title: t('cashOverages'), number: true, cell: ({ cashOverage }) => marked(cashOverage, 'good') },
  ]
  return (
    <Panel
      flush
      title={t('employeeAccountability')}
      description={
        hasOwnersSales(day) && l('Without the owner’s own sales.', 'Ntiharimo ibyo nyir’ubucuruzi yigurishirije.')
      }
    >
      <DataTable
        label={t('employeeAccountability')}
        columns={columns}
        rows={rows}
        rowKey={({ place }) => place}
        empty={<EmptyState icon="users" title={t('noEmployeeSales')} />}
      />
    </Panel>
  )
}
