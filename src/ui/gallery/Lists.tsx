/*
 * Shows lists, tables, figures and charts of the kit, filled from one generated set of products.
 * Typed search text goes through `find`, the matches go through `usePaged`, and the visible part
 * reaches the table while `bar` drives the paging below it. The column definitions are shared by
 * the full list and by the table that is still waiting for its rows. The charts and the register
 * take their own slices of the same products, and the register keeps its choice to itself.
 */
import { useState } from 'react'
import { searchIn } from '../../shared/textSearch.ts'
import {
  Badge,
  Button,
  type Column,
  DataTable,
  Disclosure,
  EmptyState,
  Facts,
  FiguresPlaceholder,
  Menu,
  MetricCard,
  MetricCardWithHelp,
  OtherDays,
  PagedTable,
  PaginationBar,
  Panel,
  PeriodFilter,
  Register,
  RegisterRows,
  SalesTrendChart,
  Select,
  SignedAmount,
  Switch,
  TableToolbar,
  TopItemsBarChart,
  TwoLines,
  usePaged,
  useSession,
} from '../kit/index.ts'
import { Sample } from './Sample.tsx'

/**
 * The same `index % 4` picks name, category and price, so the three lists must stay in the same
 * order and of the same length. Index 5 gives id 6, the brochette, Grill, stock 12 + 35 = 47 and
 * price 4000. Every fifth row starting at index 3 is inactive, which gives the status column both
 * badges. The `??` fallbacks are there for the type checker, since the remainder stays within 0 to
 * 3.
 */
const products = Array.from({ length: 42 }, (_, index) => ({
  id: index + 1,
  name: ['Cappuccino', 'Beef brochette with plantain', 'Chapati', 'Sparkling water 500 ml'][index % 4] ?? '',
  category: ['Hot drinks', 'Grill', 'Bakery', 'Cold drinks'][index % 4] ?? '',
  stock: 12 + index * 7,
  price: [2500, 4000, 500, 600][index % 4] ?? 0,
  active: index % 5 !== 3,
}))
/**
 * Derived from the generated rows, so a property added there is known to the columns and to the
 * search at once.
 */
type Product = (typeof products)[number]
/**
 * Built once at module level, since it depends on nothing from a render; the callback names the
 * texts of a row that are searched, here the name.
 */
const find = searchIn<Product>(({ name }) => [name])

export function Lists() {
  const { money } = useSession()
  const [search, setSearch] = useState('')
  // Value of the status select alone; the rows found below depend on `search` and not on this.
  const [state, setState] = useState('active')
  // The search answers with nested arrays, and `flat` joins them by one level in the order given,
  // because paging works on a plain list of products.
  const found = find(products, search).flat()
  // Paging comes after the search, so it covers matches and not all 42 products. `visible` and
  // `bar` belong together: the table and the paging bar must be fed from the same call.
  const { visible, bar } = usePaged(found, 10, search)
  // Made inside the component because the price cell needs `money` from the session. `number`
  // marks the two figure columns; the last one has `actions` in place of a title.
  const columns: Column<Product>[] = [
    { title: 'Product name', cell: (row) => <TwoLines title={row.name} detail={row.category} /> },
    { title: 'Status', cell: (row) => (row.active ? <Badge tone="good">Active</Badge> : <Badge>Archived</Badge>) },
    { title: 'Current stock', number: true, cell: (row) => `${row.stock} pcs` },
    { title: 'Selling price', number: true, cell: (row) => money(row.price) },
    {
      actions: true,
      // Takes no row, as the buttons are the same on each line and carry no handlers.
      cell: () => (
        <>
          <Button look="text">Edit</Button>
          <Menu label="More">
            <Button look="text">Archive</Button>
            <Button look="text danger">Delete</Button>
          </Menu>
        </>
      ),
    },
  ]
  // The second table gets `rows={undefined}` to show the waiting state; an empty array would mean
  // an answer without rows. The amounts -700, 0 and 1500 cover each sign. In the trend, `day + 1`
  // follows a literal 0 in the label, so the dates hold for up to nine entries; 320 becomes sales
  // of 320000 on 2026-11-01.
  return (
    <div className="samples one">
      <Sample
        name="List page: toolbar, table and paging in one panel"
        code={`<Panel fill>\n  <TableToolbar {...list.toolbar} placeholder />\n  <DataTable label columns rows={list.rows} outdated={list.outdated} rowKey={(row) => row.id} empty={<EmptyState …/>} />\n  <PaginationBar {...list.bar} />\n</Panel>`}
      >
        <div className="sample-page">
          <Panel fill>
            <TableToolbar search={search} onSearch={setSearch} placeholder="Search name, SKU, barcode or category…">
              <Select
                aria-label="Status"
                value={state}
                onChange={setState}
                options={[
                  ['active', 'Active'],
                  ['archived', 'Archived'],
                ]}
              />
              <Button look="primary" icon="add" className="end">
                Add product
              </Button>
            </TableToolbar>
            <DataTable
              label="Products"
              columns={columns}
              rows={visible}
              rowKey={(row) => row.id}
              empty={<EmptyState title="No matching records" icon="search" />}
            />
            <PaginationBar {...bar} />
          </Panel>
        </div>
      </Sample>
      <Sample
        name="A list that is mostly short, while the first answer is awaited"
        code="<PagedTable label columns rows={data} empty={<EmptyState …/>} />"
      >
        <Panel flush>
          <PagedTable label="Products" columns={columns} rows={undefined} empty={null} />
        </Panel>
      </Sample>
      <Sample name="A period, and differences" code="<PeriodFilter period onChange onApply /> <SignedAmount amount />">
        <PeriodFilter period={{ from: '2026-03-01', to: '2026-03-09' }} onChange={() => {}} onApply={() => {}} />
        <OtherDays shown={{ from: '2026-02-01', to: '2026-02-28' }} typed={{ from: '2026-03-01', to: '2026-03-09' }} />
        <Facts
          rows={[-700, 0, 1500].map((amount) => [String(amount), <SignedAmount key={amount} amount={amount} />])}
        />
      </Sample>
      <Sample name="Figures" code="<MetricCard label value />">
        <div className="metrics">
          <MetricCard label="Sales today" value={money(1284500)} />
          <MetricCardWithHelp label="Gross profit" value={money(412300)} help="Sales less the cost of what was sold" />
          <MetricCard label="Transactions" value={86} />
          <MetricCard label="Items sold" value={214} caption="Since 08:00" />
        </div>
      </Sample>
      <Sample name="Figures on their way">
        <FiguresPlaceholder />
      </Sample>
      <div className="samples">
        <Sample name="Sales trend">
          <SalesTrendChart
            emptyLabel="No data"
            data={[320, 410, 280, 520, 610, 450, 380].map((sales, day) => ({
              label: `2026-11-0${day + 1}`,
              sales: sales * 1000,
            }))}
          />
        </Sample>
        <Sample name="Top items">
          <TopItemsBarChart
            emptyLabel="No data"
            data={products.slice(0, 4).map(({ name, price }) => ({ label: name, value: price * 40 }))}
          />
        </Sample>
        <Sample
          name="Register and record"
          code="<Register list={<Panel fill><RegisterRows … /></Panel>}>the record</Register>"
        >
          <ProductRegister />
        </Sample>
        <Sample name="Empty" code="<EmptyState title description action icon />">
          <EmptyState
            title="No products yet"
            description="Add the first one, or import a list."
            action={<Button icon="add">Add product</Button>}
          />
        </Sample>
        <Sample name="Facts and sections" code="<Facts rows={[[label, value]]} />  <Disclosure title …>">
          <Facts
            rows={[
              ['Business name', 'Corner Café'],
              ['Owner', 'Aline Uwase'],
            ]}
          />
          <Disclosure title="Printing" description="Receipts and documents" icon="print">
            <Switch label="Logo on receipts" value onChange={() => {}} />
          </Disclosure>
        </Sample>
      </div>
    </div>
  )
}

/**
 * A component of its own, so choosing a row renders the register again and not the tables and
 * charts around it.
 */
function ProductRegister() {
  const { money } = useSession()
  // Undefined until a row is chosen. It must be told apart from 0, which is the id of the first
  // row.
  const [chosen, setChosen] = useState<number>()
  // The `id` after the spread replaces the product's own with its position, so the six rows run
  // from 0 to 5 and the first product has 0 here instead of 1.
  const rows = products.slice(0, 6).map((product, id) => ({ ...product, id }))
  // The record side looks the chosen id up in the same `rows`. While `chosen` is undefined nothing
  // matches, and `??` puts the prompt in place of the name.
  return (
    <Register
      list={
        <Panel fill>
          <RegisterRows
            label="Products"
            rows={rows}
            chosen={chosen}
            onChoose={setChosen}
            show={({ name, price }) => ({
              title: name,
              figure: money(price),
              detail: 'Today',
              state: <Badge>Open</Badge>,
            })}
            empty={null}
          />
        </Panel>
      }
    >
      <Panel fill>
        <EmptyState title={rows.find(({ id }) => id === chosen)?.name ?? 'Choose one'} />
      </Panel>
    </Register>
  )
}
