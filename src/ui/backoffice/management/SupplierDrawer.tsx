/*
 * Edits a supplier or creates one, depending on whether a supplier is passed in. The form starts
 * from supplierForm, and saving sends all its values at once, then closes the drawer and lets the
 * parent refresh its list. For an existing supplier the latest receipts are loaded separately and
 * shown below the fields.
 */
import { formatQuantity } from '../../../shared/format/numbers.ts'
import {
  Drawer,
  Field,
  type Option,
  SelectField,
  TextAreaField,
  toast,
  useAction,
  useApi,
  useFields,
  useLoad,
  useSession,
} from '../../kit/index.ts'
import { type Supplier, supplierForm } from './supplierForm.ts'

interface Props {
  /** None for a new one. */
  readonly supplier: Supplier | undefined
  readonly onClose: () => void
  /**
   * Awaited as the last step of saving, so the action ends only when the parent has finished its
   * refresh.
   */
  readonly onSaved: () => Promise<void>
}

export function SupplierDrawer({ supplier, onClose, onSaved }: Props) {
  const api = useApi()
  const { t, l } = useSession()
  // These values are the live form, not the stored supplier. They also decide which disabled
  // currency is offered: with a disabled USD selected, USD stays in the options, and once another
  // currency is picked it drops out on the next render.
  const { values, field } = useFields(supplierForm(supplier))
  // Empty until the answer is there; meanwhile the select offers just the business's base
  // currency.
  const { data: currencies = [] } = useLoad(() => api.trading.currencies(), [api], { silent: true })
  const [run, busy] = useAction()
  const save = () =>
    run(async () => {
      // The form has no id of its own, so the spread can't overwrite the supplier's. If the call
      // fails, the steps below are skipped and the drawer stays open with what was typed.
      await (supplier ? api.suppliers.update({ id: supplier.id, ...values }) : api.suppliers.create(values))
      toast.success(t(supplier ? 'supplierUpdated' : 'supplierCreated'))
      // Closes before the refresh, so the owner doesn't look at a finished form while the list
      // loads.
      onClose()
      await onSaved()
    })
  // One that has been disabled since stays in sight, or the refusal would name a currency that the form doesn't show.
  const offered = currencies
    .filter(({ code, isEnabled }) => isEnabled || code === values.preferredCurrency)
    .map(({ code, name, isEnabled }): Option => [code, `${code} · ${name}`, !isEnabled])

  return (
    <Drawer
      title={t(supplier ? 'editSupplier' : 'addSupplier')}
      description={t('supplierHelp')}
      closeOnBackdrop
      onClose={onClose}
      onSubmit={save}
      submitLabel={t(supplier ? 'saveChanges' : 'addSupplier')}
      busy={busy}
    >
      <div className="fields">
        <Field label={t('supplierName')} wide required {...field('name')} />
        <Field label={t('contactPerson')} {...field('contactPerson')} />
        <Field label={t('phone')} {...field('phone')} />
        <Field label={t('email')} {...field('email')} />
        <Field label={t('tin')} {...field('tin')} />
        <Field label={t('address')} wide {...field('address')} />
        <SelectField
          label={l('Supplier preferred currency', 'Ifaranga risanzwe rya supplier')}
          help={l(
            'This is only a default; each purchase can still use another enabled currency.',
            'Iri ni default gusa; purchase ishobora gukoresha irindi faranga.',
          )}
          wide
          options={[['', l('Use business base currency', 'Koresha ifaranga ry’ibanze')], ...offered]}
          {...field('preferredCurrency')}
        />
        <TextAreaField label={t('notes')} wide maxLength={500} {...field('notes')} />
      </div>
      {supplier && <RecentReceipts supplierId={supplier.id} />}
    </Drawer>
  )
}

/**
 * Keyed to the supplier's id, so another supplier means another request. The heading shows at
 * once, and the text for no receipts waits until loading has ended. At most the first eight are
 * listed, in the order of the answer; with twelve, the last four are left out.
 */
function RecentReceipts({ supplierId }: { readonly supplierId: number }) {
  const api = useApi()
  const { t, settings } = useSession()
  const { data: receipts = [], loading } = useLoad(() => api.suppliers.receipts(supplierId), [api, supplierId], {
    silent: true,
  })
  return (
    <section>
      <h3>{t('recentReceipts')}</h3>
      {receipts.length === 0 && !loading && <p className="muted">{t('noReceipts')}</p>}
      <ul className="supplier-receipts">
        {receipts
          .slice(0, 8)
          .map(({ id, productName, quantity, unit, purchaseUnitCost, supplierReference, receivedBy }) => (
            <li key={id}>
              <span className="strong">{productName}</span>
              <span className="num">
                {formatQuantity(quantity)} {unit} · {formatQuantity(purchaseUnitCost)} {settings.currency}/{unit}
              </span>
              <small className="muted small">
                {supplierReference || '—'} · {receivedBy}
              </small>
            </li>
          ))}
      </ul>
    </section>
  )
}
