/*
 * Lists customers with their credit balances and opens one account in a dialog. Search, scope and
 * paging come from the shared debt list, whose parts are spread into the toolbar, the table and
 * the paging bar. The opened account is read separately by its id. After a payment it is replaced
 * by the account that the payment returned, and the list is reloaded behind it.
 */
import { useState } from 'react'
import type { AccountBalance } from '../../../../sales/credit/accounts.ts'
import type { DocumentFormat } from '../../../../shared/format/documentFormat.ts'
import {
  Button,
  type Column,
  DataTable,
  EmptyState,
  PaginationBar,
  Segmented,
  TableToolbar,
  TwoLines,
  useAction,
  useApi,
  useOpening,
  useSession,
} from '../../../kit/index.ts'
import { useDebtList } from '../useDebtList.ts'
import { AccountDialog } from './AccountDialog.tsx'

export function CustomerAccountsPanel() {
  const api = useApi()
  const { t, l, money } = useSession()
  const list = useDebtList(api.credit.accounts)
  // Used by the refresh button; the reload after a payment runs inside the dialog's own action.
  const [run] = useAction()
  // It outlasts the dialog: the next customer mostly wants the same.
  const [format, setFormat] = useState<DocumentFormat>('pdf')
  // A row has the balances for the table; the dialog also needs the customer's sales and payments,
  // which this reads.
  const read = ({ accountId }: AccountBalance) => api.credit.account(accountId)
  const { opened: account, open, show, close } = useOpening(read, [list.toolbar, list.scope])
  const overdue = l('Overdue', 'Yarengeje igihe')

  const columns: Column<AccountBalance>[] = [
    { title: t('customer'), cell: (row) => <TwoLines title={row.customerName} detail={row.customerPhone} /> },
    { title: l('Unpaid sales', 'Amagurisha atarishyurwa'), number: true, cell: ({ openDebts }) => openDebts },
    { title: t('outstanding'), number: true, cell: ({ outstanding }) => <b>{money(outstanding)}</b> },
    {
      title: overdue,
      number: true,
      // Red from the first overdue amount and muted at 0, so customers with nothing overdue don't
      // stand out.
      cell: (row) => <span className={row.overdue > 0 ? 'danger' : 'muted'}>{money(row.overdue)}</span>,
    },
    {
      actions: true,
      // Passes the row to the same open as the table's onOpen.
      cell: (row) => (
        <Button look="text" onClick={() => open(row)}>
          {l('Open account', 'Fungura konti')}
        </Button>
      ),
    },
  ]

  // The paging bar is left out when the list has a total of 0, where the empty state says enough.
  // The dialog is mounted while an account is open, and the format is passed in with its setter
  // because this panel holds it.
  return (
    <>
      <TableToolbar
        {...list.toolbar}
        placeholder={l(
          'Search customer name, phone or sale number',
          'Shakisha izina, telefoni cyangwa nimero y’igurisha',
        )}
      >
        <Segmented
          {...list.scope}
          options={[
            ['outstanding', t('outstanding')],
            ['overdue', overdue],
            ['paid', t('paid')],
            ['all', t('all')],
          ]}
        />
        <Button className="end" onClick={() => run(list.reload)}>
          {l('Refresh', 'Vugurura')}
        </Button>
      </TableToolbar>
      <DataTable
        label={l('Customer accounts', 'Konti z’abakiriya')}
        columns={columns}
        rows={list.rows}
        outdated={list.outdated}
        rowKey={({ accountId }) => accountId}
        onOpen={open}
        empty={
          <EmptyState
            icon="users"
            title={l('No customer accounts match this filter.', 'Nta konti z’abakiriya zihuye n’ibyo ushaka.')}
          />
        }
      />
      {list.bar.total > 0 && (
        <PaginationBar
          {...list.bar}
          showingLabel={l('Showing', 'Kugaragaza')}
          previousLabel={l('Previous', 'Ibanjirije')}
          nextLabel={l('Next', 'Ibikurikira')}
          rowsLabel={l('Rows per page', 'Imirongo')}
        />
      )}
      <p className="credit-footnote small muted">
        {l(
          'Balance is current for this workstation only. Offline payments from other devices may not yet be reflected.',
          'Umwenda ugaragara ni uwo kuri iyi mudasobwa. Ubwishyu bwo ku zindi mudasobwa bushobora kuba butarahuzwa.',
        )}
      </p>
      {account && (
        <AccountDialog
          account={account}
          format={{ value: format, onChange: setFormat }}
          onCollected={(fresh) => {
            // The payment's answer already has the new balances, so the open dialog is updated
            // without another read. The dialog stays mounted through this and thereby keeps its
            // notice about the last payment.
            show(fresh)
            // Returned so that the dialog waits: its collecting action ends when the list behind
            // it is up to date too.
            return list.reload()
          }}
          onClose={close}
        />
      )}
    </>
  )
}
