/*
 * Lists the suppliers with search, a status filter and paging, and lets the owner add, edit,
 * archive or delete them. What to ask for comes from the parent's view, and the status filter goes
 * back up through onStatus. Row actions and the drawer both end in the same reload, which brings
 * the table in line with what was stored.
 */
import { useState } from 'react'
import {
  Badge,
  Button,
  type Column,
  DataTable,
  EmptyState,
  type ListView,
  PaginationBar,
  Panel,
  Select,
  TableToolbar,
  TwoLines,
  toast,
  useAction,
  useApi,
  useList,
  useSession,
} from '../../kit/index.ts'
import type { TextKey } from '../../text/index.ts'
import { SupplierDrawer } from './SupplierDrawer.tsx'
import type { Supplier } from './supplierForm.ts'

export type SupplierStatus = 'all' | 'active' | 'inactive'

interface Props {
  /**
   * The chosen status is read from here, so the select shows what the list was asked for and needs
   * no copy of its own.
   */
  readonly view: ListView<{ readonly status: SupplierStatus }>
  readonly onStatus: (status: SupplierStatus) => void
}

export function SuppliersTab({ view, onStatus }: Props) {
  const api = useApi()
  const { t, l, settings } = useSession()
  const { rows, outdated, bar, reload } = useList(view, api.suppliers.list)
  // Three states in one value: undefined is closed, an empty object is a new supplier, and an
  // object with a supplier edits that one. That is why the render tests the object and not the
  // supplier in it.
  const [drawer, setDrawer] = useState<{ readonly supplier?: Supplier }>()
  const [run, busy] = useAction()
  // Shared by the row actions: call, message, reload, in that order. A failing call throws past
  // the other two, so no success is announced. The reload is awaited inside the action, so it
  // counts as part of it.
  const change = (call: () => Promise<unknown>, done: TextKey) =>
    run(async () => {
      await call()
      toast.success(t(done))
      await reload()
    })
  // Both the new state and the message follow from the row as it was loaded: an active supplier is
  // sent isActive false and announced as supplierDisabled.
  const toggle = ({ id, isActive }: Supplier) =>
    change(
      () => api.suppliers.setActive({ id, isActive: !isActive }),
      isActive ? 'supplierDisabled' : 'supplierEnabled',
    )
  // The button for this shows only in rows with a receiptCount of 0. That count is as old as the
  // last load.
  const remove = ({ id }: Supplier) => change(() => api.suppliers.deleteUnused({ id }), 'supplierDeleted')

  const columns: Column<Supplier>[] = [
    { title: t('supplier'), cell: ({ name, address }) => <TwoLines title={name} detail={address || '—'} /> },
    {
      title: t('contact'),
      // The second line has room for one of the two: the email appears only when there is no
      // phone.
      cell: ({ contactPerson, phone, email }) => (
        <>
          {contactPerson || '—'}
          <p className="muted small whole">{phone || email}</p>
        </>
      ),
    },
    { title: t('tin'), cell: ({ tin }) => tin || '—' },
    {
      title: l('Currency', 'Ifaranga'),
      // Falls back in steps: the supplier's own currency, then the business's, then RWF. An empty
      // string counts as none.
      cell: ({ preferredCurrency }) => preferredCurrency || settings.currency || 'RWF',
    },
    { title: t('receipts'), number: true, cell: ({ receiptCount }) => receiptCount },
    {
      title: t('status'),
      cell: ({ isActive }) => (isActive ? <Badge tone="good">{t('active')}</Badge> : <Badge>{t('disabled')}</Badge>),
    },
    {
      actions: true,
      cell: (supplier) => (
        <>
          <Button look="text" onClick={() => setDrawer({ supplier })}>
            {t('edit')}
          </Button>
          <Button look="text" className="supplier-toggle" disabled={busy} onClick={() => toggle(supplier)}>
            {t(supplier.isActive ? 'archive' : 'reactivate')}
          </Button>
          {supplier.receiptCount === 0 && (
            <Button look="text danger" disabled={busy} onClick={() => remove(supplier)}>
              {t('delete')}
            </Button>
          )}
        </>
      ),
    },
  ]

  return (
    <Panel fill title={t('suppliers')} actions={<Badge>{bar.total}</Badge>}>
      <TableToolbar placeholder={t('searchSuppliers')} {...view.toolbar}>
        <Select
          aria-label={t('status')}
          options={[
            ['all', t('all')],
            ['active', t('active')],
            ['inactive', t('disabled')],
          ]}
          value={view.asked.status}
          onChange={onStatus}
        />
        <Button look="primary" icon="add" className="end" onClick={() => setDrawer({})}>
          {t('addSupplier')}
        </Button>
      </TableToolbar>
      <DataTable
        label={t('suppliers')}
        columns={columns}
        rows={rows}
        outdated={outdated}
        rowKey={({ id }) => id}
        empty={<EmptyState icon="supplier" title={t('noSuppliers')} description={t('noSuppliersHelp')} />}
      />
      {bar.total > 0 && <PaginationBar {...bar} />}
      {drawer && <SupplierDrawer supplier={drawer.supplier} onClose={() => setDrawer(undefined)} onSaved={reload} />}
    </Panel>
  )
}
