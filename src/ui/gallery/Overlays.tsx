/*
 * Demonstrates what appears above or beside a page: dialog, drawer, questions, notices, toasts and
 * printing. Dialog and drawer are rendered from a state in this component, whereas questions and
 * toasts are called as functions from the click handlers. Saving in the dialog runs through
 * `useAction` and fails by design after a short wait, so both the busy and the failed state can be
 * seen. The questions are awaited, and the handler goes on with the answer.
 */
import { useState } from 'react'
import {
  askConfirm,
  askText,
  Button,
  Dialog,
  Drawer,
  Facts,
  Field,
  Notice,
  NumberField,
  ProductField,
  printOnly,
  toast,
  useAction,
  useFields,
} from '../kit/index.ts'
import { Sample } from './Sample.tsx'
import { wholesale } from './wholesale.ts'

export function Overlays() {
  // One state for both, so dialog and drawer can't be open together; undefined means neither is.
  const [open, setOpen] = useState<'dialog' | 'drawer'>()
  // Lives here and not inside the dialog, so text typed there is still present after closing and
  // opening it again. Prices are held as text.
  const { field } = useFields({ productId: '', name: 'Honey 500 g', cost: '5200', price: '7000' })
  // `run` carries out the save and `busy` goes to the dialog, so the two have to come from the
  // same call.
  const [run, busy] = useAction()
  const close = () => setOpen(undefined)
  // Returns what `run` returns. Nothing in here calls `close`, so the failed save leaves the
  // dialog open with the typed values.
  const save = () =>
    run(async () => {
      // Gives the busy state 900 ms to be seen before the failure.
      await new Promise((resolve) => setTimeout(resolve, 900))
      // Thrown inside the callback, so that the rejection reaches `run` and not the click handler.
      throw new Error('SKU or barcode already exists')
    })
  // The element is made on each render but mounted only while the dialog is open, the one place
  // that uses it.
  const form = (
    <div className="fields">
      <Field label="Product name" wide {...field('name')} />
      <NumberField label="Cost price" {...field('cost')} />
      <NumberField label="Selling price" {...field('price')} />
      <ProductField label="Made from" wide products={wholesale} {...field('productId')} />
    </div>
  )
  // Printing relies on `closest('.sample')`, the class `Sample` puts on its section; rename it
  // there and the lookup yields null, which the cast hides from the compiler. `currentTarget` is
  // the button itself, even when the click lands on its icon.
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
              const title = 'Close the business day?'
              const message = 'All shifts are closed. The report is saved with the day.'
              // The toast waits for the answer and appears only if it is truthy. The dangerous
              // variant below just shows its question and does nothing with the answer.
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
              // The handler pauses here until the question is answered.
              const reason = await askText({ title: 'Void sale R-1024', label: 'Reason', confirmLabel: 'Void sale' })
              // An empty text and a missing answer are both falsy, so neither leads to a toast.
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
          <Button onClick={() => toast.hint('Nothing was done yet: press the button again')}>Hint</Button>
          <Button icon="print" onClick={(event) => printOnly(event.currentTarget.closest('.sample') as Element)}>
            Print this box
          </Button>
        </div>
      </Sample>
    </div>
  )
}
