/*
 * Lets the user set the customer of a quotation draft: none, an existing one found by name or
 * phone, or a new one created on the spot. The mode and the chosen id live in the draft's form,
 * while the search text, the new customer's details and the notice of a similar customer are
 * local. Creating either selects the new customer or brings up a similar one to use instead, and
 * both ways end in the same selection step.
 */
import { useState } from 'react'
import type { NamedCustomer } from '../../../quotations/customers.ts'
import { dotted } from '../../../shared/format/joined.ts'
import { isNumberSought } from '../../../shared/phoneKey.ts'
import { searchIn } from '../../../shared/textSearch.ts'
import {
  Button,
  Field,
  goOnByEnter,
  Segmented,
  SelectField,
  toast,
  useApi,
  useFields,
  useSession,
} from '../../kit/index.ts'
import type { CustomerMode, DraftFields } from './draft.ts'
import type { SectionProps } from './section.ts'

interface Props extends Pick<SectionProps, 'run' | 'busy'> {
  readonly form: DraftFields
  readonly customers: readonly NamedCustomer[]
}

/**
 * Built once outside the component, since it depends on no props. Its matches come back in nested
 * lists, which the caller flattens.
 */
const find = searchIn<NamedCustomer>(({ name, phone }) => [name, phone])
const withPhone = ({ name, phone }: NamedCustomer) => dotted(name, phone)

/** To whom the quotation goes: nobody yet, one of the register, or one who is registered on the spot. */
export function CustomerFields({ form: { values, set }, customers: listed, run, busy }: Props) {
  const api = useApi()
  const { l } = useSession()
  /** Registered here, so that the page's list may lack them. */
  const [added, setAdded] = useState<readonly NamedCustomer[]>([])
  // A customer added here is dropped from the local part as soon as the page's list has the same
  // id, so nobody appears twice. With 8 added and 3 and 5 listed, the order is 8, 3, 5; once the
  // list has 8 too, the listed record is used.
  const customers = [...added.filter(({ id }) => listed.every((one) => one.id !== id)), ...listed]
  const [search, setSearch] = useState('')
  const [similar, setSimilar] = useState<NamedCustomer>()
  // Kept apart from the draft: these details reach it only as the id of a created customer. They
  // outlast a change of mode, so a half-filled entry isn't lost.
  const typed = useFields({ name: '', phone: '', email: '', address: '' })
  const mode = values.customerMode

  const setMode = (customerMode: CustomerMode) => {
    // Going to "none" also clears the id, or the draft would still point to a customer that the
    // user no longer sees. The other modes leave the id as it is.
    set({ customerMode, ...(customerMode === 'none' && { customerId: '' }) })
    setSimilar(undefined)
  }
  // Shared by a fresh creation and by the button that accepts a similar customer. The record is
  // added locally first, because the page's list may lack it and the select would then have no
  // option for the id. Switching the mode to "existing" keeps the id just set and removes the
  // similar notice.
  const choose = (customer: NamedCustomer) => {
    setAdded([...added, customer])
    set({ customerId: String(customer.id) })
    setMode('existing')
    setSearch('')
  }
  const create = () =>
    run(async () => {
      // Takes away the notice of an earlier attempt, so that it can't be mistaken for the answer
      // to this one.
      setSimilar(undefined)
      // A name of spaces alone counts as empty. The button is disabled in that case too; the error
      // goes to the runner like any other failure in this step.
      if (!typed.values.name.trim())
        throw new Error(l('Enter a customer name first', 'Banza wandike izina ry’umukiriya'))
      const answer = await api.quotations.createCustomer(typed.values)
      // When nothing was created, the answer carries the similar customer. It is shown as an offer
      // and not selected, so the draft changes only if the user accepts it.
      if (!answer.created) return setSimilar(answer.duplicateOf)
      choose(answer)
      toast.success(l('Customer created and selected', 'Umukiriya yashyizweho kandi yaratoranyijwe'))
    })
  // Holds the customer objects themselves, so the lookup below relies on the search returning the
  // same objects that it was given.
  const found = new Set(find(customers, search).flat())
  // The selected customer stays on offer even when the search doesn't match, as the select would
  // otherwise hold a value without an option. The phone check adds customers whose number fits the
  // search though the text search missed them.
  const isOffered = (customer: NamedCustomer) =>
    String(customer.id) === values.customerId || found.has(customer) || isNumberSought(search, customer.phone)
  return (
    <div className="form-part stack">
      <div className="row wrap">
        <h3 className="grow">{l('Customer', 'Umukiriya')}</h3>
        <Segmented
          label={l('Customer selection mode', 'Uburyo bwo guhitamo umukiriya')}
          value={mode}
          onChange={setMode}
          options={[
            ['none', l('No customer yet', 'Umukiriya ntaratangwa'), busy],
            ['new', l('Create customer', 'Andika umukiriya mushya'), busy],
            ['existing', l('Select existing', 'Hitamo umukiriya usanzwe'), busy],
          ]}
        />
      </div>
      {mode === 'none' && (
        <p className="muted">
          {l(
            'Draft without a linked customer. Link one before acceptance, Customer PO or sale.',
            'Devis y’agateganyo nta mukiriya uyihujweho. Banza uhitemo umukiriya mbere yo kuyemeza cyangwa kuyihindura igurisha.',
          )}
        </p>
      )}
      {mode === 'existing' && (
        <div className="fields three">
          <Field
            label={l('Find customer', 'Shaka umukiriya')}
            placeholder={l('Search by name or phone', 'Shaka izina cyangwa telefoni')}
            value={search}
            onChange={setSearch}
          />
          <SelectField
            label={l('Existing customer', 'Umukiriya usanzwe')}
            value={values.customerId}
            onChange={(customerId) => set({ customerId })}
            options={[
              ['', l('Choose customer', 'Hitamo umukiriya')],
              ...customers.filter(isOffered).map((customer) => [String(customer.id), withPhone(customer)] as const),
            ]}
          />
        </div>
      )}
      {mode === 'new' && (
        <div className="fields three">
          <Field
            label={`${l('Customer name', 'Izina ry’umukiriya')} *`}
            autoFocus
            maxLength={160}
            value={typed.values.name}
            onChange={(name) => {
              typed.set({ name })
              // The notice was about the name as it stood before, so it goes as soon as that name
              // is edited.
              setSimilar(undefined)
            }}
            onKeyDown={goOnByEnter}
          />
          <Field
            label={l('Phone (optional)', 'Telefoni (si ngombwa)')}
            maxLength={80}
            onKeyDown={goOnByEnter}
            {...typed.field('phone')}
          />
          <Field
            label={l('Email (optional)', 'Imeyili (si ngombwa)')}
            maxLength={160}
            onKeyDown={goOnByEnter}
            {...typed.field('email')}
          />
          <Field label={l('Address (optional)', 'Aderesi (si ngombwa)')} maxLength={240} {...typed.field('address')} />
          <div className="level quotation-create-customer">
            <Button disabled={busy || !typed.values.name.trim()} onClick={create}>
              {l('Create and select customer', 'Andika kandi uhitemo umukiriya')}
            </Button>
          </div>
        </div>
      )}
      {similar && (
        <div className="notice warning row wrap" role="status">
          <p className="grow">
            {l('Similar customer already exists: ', 'Umukiriya ufite izina risa asanzwe ahari: ')}
            <b>{similar.name}</b>
            {similar.phone && ` · ${similar.phone}`}
          </p>
          <Button size="small" onClick={() => choose(similar)}>
            {l('Use existing customer', 'Koresha umukiriya usanzwe')}
          </Button>
        </div>
      )}
    </div>
  )
}
