/*
 * Turns the evidence of an order's delivery and billing into three tables: quantities by line,
 * linked invoices and posted sales. Invoices and sales come in different shapes, so each is first
 * reduced to an id, a status and three amounts already formatted as text. One component can then
 * show both. It matches amounts to headings by position alone, so the mappings and the headings
 * must keep the same order.
 */
import { dotted } from '../../../shared/format/joined.ts'
import { formatQuantity } from '../../../shared/format/numbers.ts'
import { PagedTable } from '../../kit/index.ts'
import type { OrderLinks, PeerOrder } from './records.ts'
import { formatOrderMoney, measured, OrderBadge, useOrderText } from './words.tsx'

/**
 * Just the three lists that both types have, so that either can be passed in.
 */
type Evidence = Pick<OrderLinks | PeerOrder['remoteProgress'], 'lines' | 'invoices' | 'postedSales'>

/** What has been delivered of each line, and what was billed elsewhere. The back end leaves out what one may not see. */
export function FulfilmentEvidenceTable({ links }: { readonly links: Evidence }) {
  const { l, say } = useOrderText()
  // Pairs of a heading and the field below it. Without 'as const' the field names would widen to
  // plain strings and could no longer index a line in the cells.
  const quantities = [
    [l('Ordered', 'Byatumijwe'), 'orderedQuantity'],
    [l('Accepted delivery', 'Ibyakiriwe'), 'deliveredQuantity'],
    [l('Remaining', 'Ibisigaye'), 'remainingQuantity'],
  ] as const
  const invoices = links.invoices.map((invoice) => ({
    id: invoice.invoiceNumber,
    status: invoice.status,
    amounts: [invoice.grossBase, invoice.paidBase, invoice.outstandingBase].map((minor) =>
      formatOrderMoney(minor, invoice.baseCurrency, invoice.basePrecision),
    ),
  }))
  // An amount is shown as money only if the sale's currency is confirmed and its code is there.
  // Otherwise the bare number appears with a remark, so that nobody reads it in a currency that
  // may be wrong. A missing precision counts as no decimals.
  const sales = links.postedSales.map((sale) => ({
    id: sale.saleNumber,
    status: sale.status,
    amounts: [sale.invoiced, sale.collected, sale.outstanding].map((amount) =>
      sale.currencyConfirmed && sale.currencyCode
        ? formatOrderMoney(amount, sale.currencyCode, sale.currencyPrecision ?? 0)
        : dotted(formatQuantity(amount), l('currency unconfirmed', 'ifaranga ntiryemejwe')),
    ),
  }))
  return (
    <>
      <PagedTable<Evidence['lines'][number]>
        label={say('progress')}
        rows={links.lines}
        empty={null}
        columns={[
          { title: l('Requirement', 'Igikenewe'), cell: ({ description }) => <b className="strong">{description}</b> },
          ...quantities.map(([title, quantity]) => ({
            title,
            number: true,
            cell: (line: Evidence['lines'][number]) => measured(line[quantity], line.unit),
          })),
        ]}
      />
      <Balances
        title={l('Linked invoice', 'Fagitire ihujwe')}
        billed={l('Invoiced', 'Kuri fagitire')}
        rows={invoices}
      />
      <Balances
        title={l('Posted POS sale', 'Igurisha ryanditswe')}
        billed={l('Net of returns', 'Hasigaye nyuma y’ibyasubijwe')}
        rows={sales}
      />
    </>
  )
}

interface Balance {
  /** Its number. */
  readonly id: string
  /** Billed, collected and outstanding. */
  readonly amounts: readonly string[]
  readonly status: string
}

interface BalancesProps {
  readonly title: string
  readonly billed: string
  readonly rows: readonly Balance[]
}

function Balances({ title, billed, rows }: BalancesProps) {
  const { l, say } = useOrderText()
  return (
    <PagedTable
      label={title}
      rows={rows}
      empty={null}
      columns={[
        { title, cell: ({ id }) => <span className="order-number">{id}</span> },
        ...[billed, l('Collected', 'Byishyuwe'), say('outstanding')].map((title, place) => ({
          title,
          number: true,
          // The place of the heading picks the amount: 'Collected' is at place 1 and so shows
          // paidBase for an invoice and collected for a sale.
          cell: ({ amounts }: Balance) => amounts[place],
        })),
        { title: say('status'), cell: ({ status }) => <OrderBadge state={status} /> },
      ]}
    />
  )
}
