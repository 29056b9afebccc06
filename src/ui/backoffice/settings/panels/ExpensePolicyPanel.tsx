/*
 * Loads the policy on staff spending and lets the owner edit it as a draft. The panel waits for
 * the policy and then mounts PolicyEditor, which owns the draft and passes it down to Control for
 * the mode and limits and to Sources for the payment methods. Both write back into that one draft,
 * so the editor can judge it as a whole and lock the button when an enabled policy is incomplete.
 * Saving turns the limits from text into numbers, and the stored answer then refills the draft.
 */
import { toNumber } from '../../../../shared/format/numbers.ts'
import type { Answer } from '../../../bridge.ts'
import {
  Button,
  Checkbox,
  ChoiceCards,
  Notice,
  NumberField,
  toast,
  useAction,
  useApi,
  useFields,
  useLoad,
  usePageError,
  useText,
} from '../../../kit/index.ts'

type Policy = Answer<'staffOperating', 'policy'>

/**
 * The first item of each row is the code that goes into allowedPaymentMethods, the other two are
 * its English and Kinyarwanda labels. The rows are shown in this order. "as const" keeps the codes
 * as literal types, which the typed list of methods needs.
 */
const sources = [
  ['cash', 'Cash from employee’s own open till', 'Amafaranga y’isanduku ifunguye y’umukozi'],
  ['momo', 'Company Mobile Money', 'Mobile Money y’ikigo'],
  ['card', 'Company bank/card', 'Banki / ikarita y’ikigo'],
  ['other', 'Other company-paid source', 'Ubundi buryo bwo kwishyura bw’ikigo'],
] as const

/** The limits are held as typed. */
const draftOf = (policy: Policy) => ({
  ...policy,
  maxPerExpense: String(policy.maxPerExpense || ''),
  maxPerDay: String(policy.maxPerDay || ''),
})

/**
 * Derived from draftOf, so a field that is added to the policy reaches Control and Sources without
 * a second declaration.
 */
type Draft = ReturnType<typeof useFields<ReturnType<typeof draftOf>>>

/** Whether staff may spend the business's money, how much and from where. */
export function ExpensePolicyPanel() {
  const api = useApi()
  const { l } = useText()
  const { error } = usePageError()
  const { data: policy } = useLoad(() => api.staffOperating.policy(), [api])
  // The policy is tested before the error. An error that turns up later, such as one from a failed
  // save, therefore leaves the editor and what was typed in place, and the editor shows the
  // message itself.
  if (policy) return <PolicyEditor policy={policy} />
  if (error !== undefined) return <Notice message={error} />
  return <p className="muted">{l('Loading expense policy…', 'Harimo gufungurwa amabwiriza…')}</p>
}

function PolicyEditor({ policy }: { readonly policy: Policy }) {
  const api = useApi()
  const { l } = useText()
  const { error } = usePageError()
  const [run, busy] = useAction()
  // A stored limit of 0 comes in as an empty field, and 50000 as the text "50000".
  const draft = useFields(draftOf(policy))
  const { values, field, refill } = draft
  const maxPerExpense = toNumber(values.maxPerExpense)
  const maxPerDay = toNumber(values.maxPerDay)
  // Limits count in "limit" mode alone. There 5000 per expense with 3000 per day is amiss, as one
  // permitted expense would break the day's limit, while 5000 with 5000 passes. In the other modes
  // the numbers are still sent, but do not hold up the button. A policy that is switched off can
  // be saved whatever its limits.
  const limitsAmiss = values.mode === 'limit' && (maxPerExpense <= 0 || maxPerDay < maxPerExpense)
  // An enabled policy without a source locks the button, so the fallback to cash in save() is
  // reached when spending is switched off.
  const hasSource = values.allowedPaymentMethods.length > 0
  const save = () =>
    run(async () => {
      // Without a source no policy is stored, not even one that is off.
      const allowedPaymentMethods = hasSource ? values.allowedPaymentMethods : (['cash'] as const)
      // The order matters: the list and the two numbers come after the spread and replace the
      // values of the same name, of which the limits are still text. The expected revision is the
      // one that the draft was filled from.
      const chosen = { ...values, allowedPaymentMethods, maxPerExpense, maxPerDay, expectedRevision: values.revision }
      // The draft takes over what was stored, its revision included, so a second save from the
      // same screen sends the new revision and not the old one. If the call fails, neither this
      // refill nor the toast happens, and the typed values stay.
      refill(draftOf(await api.staffOperating.savePolicy(chosen)))
      toast.success(
        l('Expense policy saved on this workstation.', 'Amabwiriza y’ibisohoka yabitswe kuri iyi mudasobwa.'),
      )
    })
  return (
    <>
      <p className="muted">
        {l(
          'Configure once. Staff see only the controls they are allowed to use. An approval request never deducts company cash or changes profit.',
          'Gena amabwiriza rimwe. Abakozi babona gusa ibyo bemerewe. Gusaba uburenganzira ntibigabanya amafaranga y’ikigo cyangwa inyungu.',
        )}
      </p>
      <Checkbox
        label={l('Allow staff to record operating expenses', 'Emerera abakozi kwandika amafaranga y’ibikorwa')}
        {...field('enabled')}
      />
      {values.enabled && (
        <>
          <div className="fields">
            <Checkbox label={l('Salesperson', 'Umucuruzi')} {...field('salespersonEnabled')} />
            <Checkbox label={l('Inventory Manager', 'Ushinzwe ububiko')} {...field('housekeeperEnabled')} />
          </div>
          <Control draft={draft} />
          <div className="fields">
            <Checkbox
              label={l('Staff may add expense categories', 'Abakozi bashobora kongera ibyiciro by’ibisohoka')}
              {...field('staffCanCreateCategory')}
            />
            <Checkbox
              label={l('Require receipt/payment reference', 'Saba nimero ya resi cyangwa iy’ubwishyu')}
              {...field('requireReference')}
            />
          </div>
          <Sources draft={draft} />
        </>
      )}
      <p className="muted small">
        {l(
          'These settings currently apply to this workstation. Do not assume other devices have received this policy until Corvanet settings synchronization is verified. Daily limits are device-local.',
          'Aya mabwiriza akoreshwa kuri iyi mudasobwa. Ntukibwire ko yageze ku zindi mbere yo kwemeza ihuzwa rya Corvanet. Imipaka yo ku munsi ni iya buri mudasobwa.',
        )}
      </p>
      <Notice message={error} />
      <Button
        look="primary"
        icon="check"
        className="end"
        busy={busy}
        busyLabel={l('Saving…', 'Kubika…')}
        disabled={values.enabled && (limitsAmiss || !hasSource)}
        onClick={save}
      >
        {l('Save expense settings', 'Bika amabwiriza y’ibisohoka')}
      </Button>
    </>
  )
}

/**
 * The limit fields are drawn in "limit" mode only, but their text lives in the editor's draft.
 * Switching to "approval" and back therefore brings the typed limits back.
 */
function Control({ draft: { values, field } }: { readonly draft: Draft }) {
  const { l } = useText()
  const question = l('How should staff spending be controlled?', 'Ni gute amafaranga abakozi bakoresha agenzurwa?')
  return (
    <div className="stack">
      <h3>{question}</h3>
      <ChoiceCards
        label={question}
        {...field('mode')}
        choices={[
          {
            value: 'approval',
            icon: 'control',
            title: l('Require Owner approval', 'Bisaba kwemezwa na nyir’ubucuruzi'),
            help: l(
              'Request first → Owner approves → employee pays and records.',
              'Banza usabe → Owner yemeze → umukozi yishyure kandi abyandike.',
            ),
          },
          {
            value: 'limit',
            icon: 'finance',
            title: l('Require spending limit', 'Shyiraho amafaranga ntarengwa'),
            help: l(
              'Automatically post only within configured limits.',
              'Andika gusa amafaranga ari mu mipaka yemewe.',
            ),
          },
          {
            value: 'unrestricted',
            icon: 'cash',
            title: l('No amount restrictions', 'Nta mupaka w’amafaranga'),
            help: l(
              'No amount or approval checks; company funding and audit checks still apply.',
              'Nta mipaka cyangwa kwemeza buri gihe; uburyo bwo kwishyura n’igenzura bigumaho.',
            ),
          },
        ]}
      />
      {values.mode === 'limit' && (
        <div className="fields">
          <NumberField
            label={l('Maximum per expense (base currency)', 'Amafaranga ntarengwa ku gikorwa')}
            min={1}
            step={1}
            {...field('maxPerExpense')}
          />
          <NumberField
            label={l('Daily spending limit per workstation', 'Amafaranga ntarengwa ku munsi kuri mudasobwa')}
            help={l('At least the maximum per expense.', 'Nibura angana n’amafaranga ntarengwa ku gikorwa.')}
            min={1}
            step={1}
            {...field('maxPerDay')}
          />
        </div>
      )}
    </div>
  )
}

/**
 * Several checkboxes share one list, so this uses set() with a whole new array instead of binding
 * a field to each box. With ["cash"] in the draft, ticking "momo" gives ["cash", "momo"], and
 * unticking "cash" then leaves ["momo"]. Unticking the last one leaves an empty list, which the
 * editor reads as having no source.
 */
function Sources({ draft: { values, set } }: { readonly draft: Draft }) {
  const { l } = useText()
  const allowed = values.allowedPaymentMethods
  return (
    <fieldset className="fields">
      <legend>{l('Allowed company payment methods', 'Uburyo bwo kwishyura bw’ikigo bwemewe')}</legend>
      {sources.map(([code, english, kinyarwanda]) => (
        <Checkbox
          key={code}
          label={l(english, kinyarwanda)}
          value={allowed.includes(code)}
          onChange={(on) =>
            set({ allowedPaymentMethods: on ? [...allowed, code] : allowed.filter((other) => other !== code) })
          }
        />
      ))}
    </fieldset>
  )
}
