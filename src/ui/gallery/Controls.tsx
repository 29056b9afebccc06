/*
 * Renders the input controls of the kit in working order, grouped into samples that each show the
 * code beside the live result. Simple controls keep their value in a state of their own, while the
 * form fields share one `useFields` record. A change travels from the control through its callback
 * into that state, and the next render hands the new value back down. Several controls are bound
 * to the same key on purpose, so typing in one shows up in the others. Nothing is sent or stored:
 * submitting the form is stopped, and the values last as long as the component stays mounted.
 */
import { useState } from 'react'
import type { DocumentFormat } from '../../shared/format/documentFormat.ts'
import {
  AddLine,
  Button,
  Checkbox,
  Chips,
  ChoiceCards,
  DateField,
  DocumentFormatSelect,
  Field,
  FileField,
  IconButton,
  NumberField,
  PasswordField,
  ProductField,
  ProductPicker,
  QuantityField,
  removal,
  ScanField,
  SearchField,
  Segmented,
  SelectField,
  Switch,
  TextAreaField,
  TimeField,
  ToggleChips,
  toast,
  useFields,
} from '../kit/index.ts'
import { Sample } from './Sample.tsx'
import { wholesale } from './wholesale.ts'

export function Controls() {
  // Shared by the handler and the `busy` prop of the primary button alone; the other buttons take
  // no part in it.
  const [busy, setBusy] = useState(false)
  // The union has to be spelled out: from 'menu' alone TypeScript would infer `string`, and the
  // option keys would no longer be checked against the three modes.
  const [mode, setMode] = useState<'menu' | 'retail' | 'all'>('menu')
  const [category, setCategory] = useState('all')
  // Starts with 'performance' because that key is also listed in `fixed` of the chips below; keep
  // the two in step when the keys change.
  const [sections, setSections] = useState<string[]>(['performance', 'cash'])
  const [model, setModel] = useState('retail')
  // Kept as a number although `onCommit` delivers text, hence the `Number(text)` there. The less
  // and more handlers count from the value of the current render: from 2, one press gives 1 or 3.
  const [quantity, setQuantity] = useState(2)
  // Rows have no id, so their place in the array is both key and address. Edits go through `with`,
  // `toSpliced` and spread, which return new arrays; changing `lines` in place would keep the same
  // reference and React would skip the render. Removing place 0 from ['Paper', 'Ink'] leaves
  // ['Ink'], and the row with key 0 then shows Ink, which works because the text comes from
  // `lines`.
  const [lines, setLines] = useState(['Paper'])
  // One record for the whole form. `field(key)` is spread into a control to bind it, so `name`
  // drives four fields at once and `productId` both product controls. The switches and the
  // checkbox are wired by hand instead, reading `values.shift` or `values.sure` and passing `set`
  // just the key that changed. Price is held as text like the other typed values, and `format` is
  // cast because a bare 'pdf' would widen to `string`.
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
  // The `code` strings are written by hand and are not derived from the children, so a changed
  // prop has to be changed in both. The form needs its `preventDefault`: without it the submit
  // button would make the browser load the page anew and drop every state above.
  return (
    <div className="samples">
      <Sample name="Buttons" code={`<Button look="primary" busy={saving} busyLabel={t('creating')}>`}>
        <div className="row wrap">
          <Button
            look="primary"
            busy={busy}
            busyLabel="Creating…"
            onClick={() => {
              // Set before the timer starts, so the button shows its busy label from the next
              // render on.
              setBusy(true)
              // Stands in for a request of one and a half seconds; this callback is the one place
              // that puts the button back to normal.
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
        <ProductPicker aria-label="In a table cell" products={wholesale} {...field('productId')} />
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
      <Sample name="Search and quantity" code="<SearchField large …/>  <QuantityField …/>">
        <SearchField value="" onChange={() => {}} placeholder="Search or scan barcode…" large />
        <QuantityField
          label="Quantity"
          value={quantity}
          onCommit={(text) => setQuantity(Number(text))}
          onLess={() => setQuantity(quantity - 1)}
          onMore={() => setQuantity(quantity + 1)}
        />
      </Sample>
      <Sample name="Lines of a form" code="{...removal(remove, line.name, line.price)}  <AddLine onAdd>">
        {lines.map((name, place) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: a line keeps nothing of its own
          <div key={place} className="row">
            <Field label="Name" labelHidden value={name} onChange={(name) => setLines(lines.with(place, name))} />
            <IconButton icon="close" label="Remove" {...removal(() => setLines(lines.toSpliced(place, 1)), name)} />
          </div>
        ))}
        <AddLine size="small" icon="add" onAdd={() => setLines([...lines, ''])}>
          Add line
        </AddLine>
      </Sample>
    </div>
  )
}
