/**
 * The whole kit side by side, with the code that makes each piece. Only for development: no part of the shipped page.
 * A new screen starts here, from looking.
 */
import { type ReactNode, useState } from 'react'
import { createRoot } from 'react-dom/client'
import type { DocumentFormat } from '../shared/format/documentFormat.ts'
import type { BusinessSettings } from './bridge.ts'
import {
  askConfirm,
  askText,
  BackgroundField,
  Badge,
  BrandMark,
  BrandPreview,
  Button,
  Checkbox,
  Chips,
  ChoiceCards,
  type Column,
  DataTable,
  DateField,
  Dialog,
  Disclosure,
  DocumentFormatSelect,
  Drawer,
  EmptyState,
  Facts,
  Field,
  FiguresPlaceholder,
  FileField,
  Icon,
  IconButton,
  Menu,
  MetricCard,
  MetricCardWithHelp,
  Notice,
  NumberField,
  Page,
  PageErrorProvider,
  PaginationBar,
  Panel,
  PasswordField,
  PeriodFilter,
  ProductField,
  ProductPicker,
  printOnly,
  QuantityField,
  Questions,
  Register,
  RegisterRows,
  SalesTrendChart,
  ScanField,
  SearchField,
  Segmented,
  Select,
  SelectField,
  SessionProvider,
  SignedAmount,
  Switch,
  TableToolbar,
  Tabs,
  TextAreaField,
  TimeField,
  ToastViewport,
  ToggleChips,
  TopItemsBarChart,
  TwoLines,
  toast,
  useAction,
  useFields,
  usePaged,
  useSession,
} from './kit/index.ts'
import { iconNames } from './kit/widgets/Icon.tsx'
import './kit/styles/index.css'
import './gallery.css'

/**
 * Forty-two rows, enough for five pages of ten with two left on the last. Names, categories and
 * prices repeat by index % 4, so the ?? fallbacks are there for the type checker and never show.
 * Index 5 gives id 6, the brochette, stock 12 + 35 = 47, price 4000, active. Every fifth row from
 * index 3 on is archived: ids 4, 9, 14 and so forth, eight in all.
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
 * Read off the array, so a new property in the rows above reaches the columns of the table with no
 * type to edit.
 */
type Product = (typeof products)[number]

/**
 * Large on purpose of the product pickers, which have to stay quick with a list of this length.
 * The first is 'Rice 1' with ORVA-000001 and barcode 6001000000001, the last 'Sugar 50000' with
 * ORVA-050000 and 6001000050000. Built once when the module loads: inside a component it would be
 * made again on each render and be a new array each time.
 */
const wholesale = Array.from({ length: 50_000 }, (_, index) => ({
  id: index + 1,
  name: `${['Rice', 'Cooking oil', 'Blue soap', 'Maize flour', 'Sugar'][index % 5]} ${index + 1}`,
  sku: `ORVA-${String(index + 1).padStart(6, '0')}`,
  barcode: String(6_001_000_000_001 + index),
}))

/**
 * One box of the gallery. The code is plain text written by hand beside the children, not derived
 * from them, so whoever changes a sample has to change both. Without code the pre element is left
 * out. The class "sample" is more than looks: the print button in Overlays finds its box by it.
 */
function Sample({ name, code, children }: { name: string; code?: string; children: ReactNode }) {
  return (
    <section className="sample">
      <h3>{name}</h3>
      <div className="sample-view">{children}</div>
      {code && <pre>{code}</pre>}
    </section>
  )
}

function Gallery() {
  // Just the chosen tab is mounted. Going to another one unmounts it, so whatever was typed,
  // searched or opened there is back at its start on return.
  const [tab, setTab] = useState<'controls' | 'lists' | 'overlays' | 'icons'>('controls')
  return (
    <Page title="Gallery" eyebrow="Development only" actions={<Badge icon="info">One of each</Badge>}>
      <Tabs
        label="Gallery"
        value={tab}
        onChange={setTab}
        options={[
          ['controls', 'Controls and fields'],
          ['lists', 'Lists and figures'],
          ['overlays', 'Overlays and messages'],
          ['icons', 'Icons and colours'],
        ]}
      >
        {tab === 'controls' && <Controls />}
        {tab === 'lists' && <Lists />}
        {tab === 'overlays' && <Overlays />}
        {tab === 'icons' && <Icons />}
      </Tabs>
    </Page>
  )
}

function Controls() {
  // Drives the first button alone, which shows its busy label while this is true.
  const [busy, setBusy] = useState(false)
  const [mode, setMode] = useState<'menu' | 'retail' | 'all'>('menu')
  const [category, setCategory] = useState('all')
  // Starts with 'performance' in it because the same name is passed as fixed below; the two should
  // be changed together.
  const [sections, setSections] = useState<string[]>(['performance', 'cash'])
  const [model, setModel] = useState('retail')
  // A number here, while QuantityField commits text: '3' typed becomes Number('3'), and less and
  // more step by one from the value of the current render.
  const [quantity, setQuantity] = useState(2)
  // One set of values for all the fields of this tab. Controls bound to the same key move
  // together: 'name' feeds four fields, from the plain one to the one with an error, 'productId'
  // feeds both product pickers, and 'shift' two of the switches. Price is text, as a field holds
  // it. The cast on format keeps it the union its select expects, where a bare 'pdf' could widen
  // to string.
  const { values, field, set } = useFields({
    name: '',
    price: '1200',
    date: '2026-11-05',
    time: '20:00',
    barcode: '',
    productId: '',
    unit: 'pcs',
    format: 'pdf' as DocumentFormat,
    password: '',
    note: '',
    shift: true,
    sure: false,
    colour: '#1D4ED8',
  })
  // The form below stops its own submit: without preventDefault the browser would load the page
  // again and lose all state. Switches and checkbox have no field(...) spread; they hand set an
  // object with their one key. Some controls get a constant value and an empty handler, so they
  // stay as drawn whatever is clicked.
  return (
    <div className="samples">
      <Sample name="Buttons" code={`<Button look="primary" busy={saving} busyLabel={t('creating')}>`}>
        <div className="row wrap">
          <Button
            look="primary"
            busy={busy}
            busyLabel="Creating…"
            onClick={() => {
              // The busy look has to last long enough to be seen, so a timer takes it back after
              // 1.5 seconds. No call is made.
              setBusy(true)
              setTimeout(() => setBusy(false), 1500)
            }}
          >
            Create business
          </Button>
          <Button icon="add">Plain</Button>
          <Button look="quiet">Quiet</Button>
          <Button look="danger">Delete</Button>
          <Button disabled>Disabled</Button>
          <Button size="small">Small</Button>
          <Button look="text">Edit</Button>
          <Button look="text danger">Archive</Button>
          <IconButton icon="print" label="Print" />
        </div>
        <Button look="primary" size="huge" full>
          Record sale
        </Button>
      </Sample>
      <Sample name="One of a few, one of many, several" code="<Segmented …/>  <Chips …/>  <ToggleChips …/>">
        <Segmented
          label="Items"
          value={mode}
          onChange={setMode}
          options={[
            ['menu', 'Menu'],
            ['retail', 'Retail items'],
            ['all', 'All'],
          ]}
        />
        <Chips
          label="Category"
          value={category}
          onChange={setCategory}
          options={[
            ['all', 'All categories'],
            ['bakery', 'Bakery'],
            ['cold', 'Cold drinks'],
            ['grill', 'Grill'],
          ]}
        />
        <ToggleChips
          label="Sections"
          values={sections}
          onChange={setSections}
          fixed={['performance']}
          options={[
            ['performance', 'Performance'],
            ['cash', 'Cash'],
            ['control', 'Control'],
            ['staff', 'Staff'],
          ]}
        />
      </Sample>
      <Sample
        name="Fields"
        code={`const { values, field } = useFields({ name: '' })\n<Field label={t('productName')} {...field('name')} />`}
      >
        <form className="fields" onSubmit={(event) => event.preventDefault()}>
          <Field label="Product name" wide required {...field('name')} placeholder="Honey 500 g" />
          <NumberField label="Selling price" min={0} step={1} {...field('price')} help="The wheel does not change it" />
          <SelectField
            label="Unit"
            {...field('unit')}
            options={[
              ['pcs', 'Piece'],
              ['box', 'Box'],
              ['kg', 'Kilogram'],
            ]}
          />
          <ScanField label="Barcode" {...field('barcode')} help="Enter goes to the next field" />
          <DateField label="Effective from" {...field('date')} />
          <TimeField label="Send at" {...field('time')} />
          <FileField
            label="Choose a document"
            help="CSV or PDF"
            accept=".csv,.pdf"
            onChoose={({ name }) => toast.success(name)}
          />
          <Field label="In a table" labelHidden placeholder="Label for readers only" {...field('name')} />
          <Field label="With suggestions" {...field('name')} suggestions={['Honey 500 g', 'Honey 1 kg']} />
          <Field label="With an error" {...field('name')} error="SKU or barcode already exists" />
          <PasswordField label="Password" {...field('password')} />
          <Field label="Primary colour" type="color" {...field('colour')} />
          <TextAreaField label="Note" wide {...field('note')} />
          <Button type="submit">Send it as it is</Button>
        </form>
      </Sample>
      <Sample name="The format of a document" code={`<DocumentFormatSelect {...field('format')} />`}>
        <DocumentFormatSelect {...field('format')} />
      </Sample>
      <Sample
        name="One product of 50,000"
        code={`<ProductField label products emptyChoice {...field('productId')} />\n<ProductPicker aria-label products value onChange />`}
      >
        <ProductField label="Goods" products={wholesale} emptyChoice="None" {...field('productId')} />
        <ProductPicker
          aria-label="In a table cell"
          products={wholesale}
          detail={({ id }) => `${id % 90} pcs`}
          {...field('productId')}
        />
      </Sample>
      <Sample name="Switches" code="<Switch label help value onChange />  <Checkbox …/>">
        <Switch
          label="Require an open shift"
          help="No sale without a shift"
          value={values.shift}
          onChange={(shift) => set({ shift })}
        />
        <div className="row">
          <Switch leading label="Split payment" value={values.shift} onChange={(shift) => set({ shift })} />
          <Switch leading label="Customer credit" value={false} disabled onChange={() => {}} />
        </div>
        <Checkbox label="I counted the cash in the drawer" value={values.sure} onChange={(sure) => set({ sure })} />
      </Sample>
      <Sample name="Choice with reasons" code="<ChoiceCards label choices value onChange />">
        <ChoiceCards
          label="Model"
          value={model}
          onChange={setModel}
          choices={[
            { value: 'retail', icon: 'inventory', title: 'Trading / retail', help: 'Buy, stock and sell goods.' },
            { value: 'cafe', icon: 'menu', title: 'Café / restaurant', help: 'Prepare what you sell.' },
          ]}
        />
      </Sample>
      <Sample name="Search and quantity" code="<SearchField large hotkey=&quot;F2&quot; …/>  <QuantityField …/>">
        <SearchField value="" onChange={() => {}} placeholder="Search or scan barcode…" large hotkey="F2" />
        <QuantityField
          label="Quantity"
          value={quantity}
          onCommit={(text) => setQuantity(Number(text))}
          onLess={() => setQuantity(quantity - 1)}
          onMore={() => setQuantity(quantity + 1)}
        />
      </Sample>
    </div>
  )
}

function Lists() {
  // Amounts are written by the session's own formatter, which is why the samples need a
  // SessionProvider around them.
  const { money } = useSession()
  const [search, setSearch] = useState('')
  const [state, setState] = useState('active')
  // Upper and lower case count as the same, and an empty search keeps all 42 rows, since every
  // string includes ''. Typing 'CHA' leaves the ten rows of Chapati, which is one full page.
  const found = products.filter((product) => product.name.toLowerCase().includes(search.toLowerCase()))
  // The search comes before the paging, as on a real list page: the bar must count what was found,
  // not what exists.
  const { visible, bar } = usePaged(found, 10, search)
  // Made inside the component because the price cell needs money from the session. The column with
  // actions has no title; number marks those that hold figures.
  const columns: Column<Product>[] = [
    { title: 'Product name', cell: (row) => <TwoLines title={row.name} detail={row.category} /> },
    { title: 'Status', cell: (row) => (row.active ? <Badge tone="good">Active</Badge> : <Badge>Archived</Badge>) },
    { title: 'Current stock', number: true, cell: (row) => `${row.stock} pcs` },
    { title: 'Selling price', number: true, cell: (row) => money(row.price) },
    {
      actions: true,
      // Takes no row, since these buttons have no handlers. On a real page the row is needed to
      // know what to edit, archive or delete.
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
  // The second table gets rows={undefined}, the state before a first answer, which differs from an
  // empty array. The trend turns 320 into 320,000 and labels the days 2026-11-01 to 2026-11-07;
  // the written 0 before the day suits one digit, so a tenth value would need padding. The bars
  // multiply price by 40: 2500 becomes 100,000 and 4000 becomes 160,000.
  return (
    <div className="samples one">
      <Sample
        name="List page: toolbar, table and paging in one panel"
        code={`<Panel fill>\n  <TableToolbar …/>\n  <DataTable label columns rows={data?.rows} rowKey={(row) => row.id} empty={<EmptyState …/>} />\n  <PaginationBar {...bar} />\n</Panel>`}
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
      <Sample name="While the first answer is awaited" code="rows={undefined}">
        <Panel flush>
          <DataTable label="Products" columns={columns} rows={undefined} rowKey={(row) => row.id} empty={null} />
        </Panel>
      </Sample>
      <Sample name="A period, and differences" code="<PeriodFilter period onChange onApply /> <SignedAmount amount />">
        <PeriodFilter period={{ from: '2026-03-01', to: '2026-03-09' }} onChange={() => {}} onApply={() => {}} />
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
 * A component of its own, so that choosing a row renders this sample again and not all the lists
 * and charts around it.
 */
function ProductRegister() {
  const { money } = useSession()
  // Undefined means that no row is chosen. It can't be tested for truth, because 0 is the id of
  // the first row.
  const [chosen, setChosen] = useState<number>()
  // The spread comes first, so id becomes the position in this short list, 0 to 5, instead of the
  // product's own 1 to 6.
  const rows = products.slice(0, 6).map((product, id) => ({ ...product, id }))
  // The record beside the list is looked up by id on each render, so only the id is state. With
  // nothing chosen, find gives undefined and the title falls back to 'Choose one'.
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

function Overlays() {
  // One value for both overlays, so opening one can't leave the other open; undefined is neither.
  const [open, setOpen] = useState<'dialog' | 'drawer'>()
  // Held by the tab and not by the dialog, so text typed in the form is still there when the
  // dialog is closed and opened again. The staff dialogs keep theirs inside and start anew.
  const { field } = useFields({ productId: '', name: 'Honey 500 g', cost: '5200', price: '7000' })
  const [run, busy] = useAction()
  const close = () => setOpen(undefined)
  // A save that fails every time, to show what a dialog does then. close isn't called in it, so
  // the dialog stays open with what was typed; a real save closes after its call has succeeded, as
  // the printed code does.
  const save = () =>
    run(async () => {
      // Nearly a second of waiting, so that the busy state of the dialog can be seen before the
      // error comes.
      await new Promise((resolve) => setTimeout(resolve, 900))
      // Thrown inside run, like the rejection of a real call, so it takes the same way through
      // useAction.
      throw new Error('SKU or barcode already exists')
    })
  // An element, not a component. As a component declared in here it would be a new type on each
  // render, React would mount its fields afresh, and the one being typed in would lose the focus
  // with every key.
  const form = (
    <div className="fields">
      <Field label="Product name" wide {...field('name')} />
      <NumberField label="Cost price" {...field('cost')} />
      <NumberField label="Selling price" {...field('price')} />
      <ProductField label="Made from" wide products={wholesale} {...field('productId')} />
    </div>
  )
  // The printed code of the first sample gives the order to follow in a real save: call, toast,
  // close, reload. With close after the call, a failure leaves the form on screen. The print
  // button looks upwards for the nearest '.sample', the section drawn by Sample; the cast to
  // Element holds only while the button stands inside one.
  return (
    <div className="samples">
      <Sample
        name="Dialog and drawer"
        code={`const [run, busy] = useAction()\nconst save = () => run(async () => {\n  await api.products.create(values)\n  toast.success(t('productCreated'))\n  onClose()\n  await reload()\n})\n<Dialog title onClose onSubmit={save} busy={busy}>`}
      >
        <div className="row wrap">
          <Button onClick={() => setOpen('dialog')}>Dialog</Button>
          <Button onClick={() => setOpen('drawer')}>Drawer</Button>
        </div>
        {open === 'dialog' && (
          <Dialog
            title="Edit product · Honey 500 g"
            onClose={close}
            onSubmit={save}
            busy={busy}
            submitLabel="Save changes"
          >
            {form}
          </Dialog>
        )}
        {open === 'drawer' && (
          <Drawer title="Honey 500 g" description="SKU-0021 · Retail" onClose={close}>
            <Facts
              rows={[
                ['Cost price', '5,200 RWF'],
                ['Selling price', '7,000 RWF'],
              ]}
            />
          </Drawer>
        )}
      </Sample>
      <Sample
        name="Questions"
        code={`if (!(await askConfirm({ title, message, confirmLabel, danger: true }))) return\nconst reason = await askText({ title, label, confirmLabel })`}
      >
        <div className="row wrap">
          <Button
            onClick={async () => {
              // The toast waits for the answer and appears only on agreement. The button marked
              // dangerous asks as well but does nothing with the answer, being there for its
              // looks.
              const title = 'Close the business day?'
              const message = 'All shifts are closed. The report is saved with the day.'
              if (await askConfirm({ title, message, confirmLabel: 'Close day' })) toast.success('Day closed')
            }}
          >
            Confirm
          </Button>
          <Button
            onClick={() =>
              askConfirm({
                title: 'Delete this product?',
                message: 'It was never sold. Deleting it cannot be undone.',
                confirmLabel: 'Delete',
                danger: true,
              })
            }
          >
            Dangerous
          </Button>
          <Button
            onClick={async () => {
              // askText resolves to the text itself, not to yes or no. Without a reason there is
              // nothing to show, so no toast appears.
              const reason = await askText({ title: 'Void sale R-1024', label: 'Reason', confirmLabel: 'Void sale' })
              if (reason) toast.info(reason)
            }}
          >
            Ask for a text
          </Button>
        </div>
      </Sample>
      <Sample name="Notices" code="<Notice message={error} />  usePageError(): the screen's one error line">
        <Notice message="Error: SQLITE_CONSTRAINT: SKU or barcode already exists" />
        <Notice type="warning" message="Two shifts are still open." />
        <Notice type="success" message="Backup saved." />
        <Notice type="info" message="New prices apply from tomorrow." />
      </Sample>
      <Sample name="Toasts and paper" code="toast.success(t('saved'))   printOnly(element)">
        <div className="row wrap">
          <Button onClick={() => toast.success('Sale recorded')}>Success</Button>
          <Button onClick={() => toast.error('The printer does not answer')}>Error</Button>
          <Button onClick={() => toast.info('The list was updated')}>Information</Button>
          <Button onClick={() => toast.step('Delivery accepted · Next: Create invoice')}>Step</Button>
          <Button icon="print" onClick={(event) => printOnly(event.currentTarget.closest('.sample') as Element)}>
            Print this box
          </Button>
        </div>
      </Sample>
    </div>
  )
}

function Icons() {
  // Names of CSS variables without their dashes: 'ink-2' is drawn with var(--ink-2). A name the
  // stylesheet doesn't define raises no error, its swatch just stays without colour. They're typed
  // by hand, so a new variable has to be added here to be seen.
  const colours = ['page', 'surface', 'sunken', 'line', 'control-line', 'ink', 'ink-2', 'ink-3', 'primary']
  // Joined to the list above when drawn, and each name is also the React key, so none may stand in
  // both.
  const states = ['good', 'good-soft', 'warn', 'warn-soft', 'danger', 'danger-soft', 'info', 'info-soft']
  // Icons come from iconNames itself, so a new one shows up here without an edit. The brand mark
  // gets no size of its own: the span around it sets the width, 16 to 72 pixels, to show whether
  // it can still be made out when small.
  return (
    <div className="samples one">
      <Sample name="Icons" code="<Icon name=&quot;check&quot; />">
        <ul className="icon-list">
          {iconNames.map((name) => (
            <li key={name}>
              <Icon name={name} size={20} />
              {name}
            </li>
          ))}
        </ul>
      </Sample>
      <Sample name="Colours" code="var(--ink-2)">
        <ul className="icon-list">
          {[...colours, ...states].map((name) => (
            <li key={name}>
              <i style={{ background: `var(--${name})` }} />
              {name}
            </li>
          ))}
        </ul>
      </Sample>
      <Sample name="Brand mark" code="<BrandMark className=&quot;…&quot; />">
        <div className="row marks">
          {[16, 24, 40, 72].map((size) => (
            <span key={size} style={{ width: size }}>
              <BrandMark />
            </span>
          ))}
          <span className="on-dark">
            <BrandMark />
          </span>
        </div>
      </Sample>
      <Sample name="The business's look" code="<BackgroundField value onChange />  <BrandPreview name look />">
        <div className="fields">
          <BackgroundField value="warm" onChange={() => {}} />
          <BrandPreview name="Corner Café" look={{ primaryColor: '#167466', secondaryColor: '#0F172A' }} />
        </div>
      </Sample>
    </div>
  )
}

/**
 * The cast lets three settings pass for the full type. A kit piece that reads another one finds
 * undefined with no complaint from the type checker, so add the setting here when a new sample
 * needs it.
 */
const settings = { shopName: 'Corner Café', language: 'en', currency: 'RWF' } as BusinessSettings
/**
 * as const keeps the role the literal 'owner'; without it the type would widen to string and no
 * longer fit a union of roles.
 */
const user = { id: 1, fullName: 'Aline Uwase', username: 'owner', role: 'owner' } as const

// askConfirm, askText and toast are called from handlers as plain functions, so the places that
// draw them, Questions and ToastViewport, are mounted here once, beside the gallery and within the
// session. Without them the calls would have nowhere to appear. The page has to contain an element
// with the id root: the cast only quiets the type checker, and createRoot throws on null.
createRoot(document.getElementById('root') as HTMLElement).render(
  <SessionProvider session={{ token: '', user, settings }}>
    <PageErrorProvider>
      <main className="gallery">
        <Gallery />
      </main>
    </PageErrorProvider>
    <Questions />
    <ToastViewport />
  </SessionProvider>,
)
