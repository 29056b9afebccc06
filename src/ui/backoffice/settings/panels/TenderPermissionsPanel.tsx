/*
 * Lets the tender module be switched and staff rights ticked, as a draft that is stored only on
 * saving. The draft has no state of its own: each edit goes through `show` back into the loaded
 * answer, so a reload or a save's answer replaces it whole. `Permissions` draws the controls and
 * hands up partial changes, which the panel merges. Editing stays locked until an answer that
 * allows it has arrived, and again during a save or reload.
 */
import { useState } from 'react'
import { defaultTenderPolicyV24, type TenderPolicy, type TenderStaffRights } from '../../../../shared/tenders/access.ts'
import type { BusinessSettings } from '../../../bridge.ts'
import {
  Button,
  Checkbox,
  Disclosure,
  Notice,
  SelectField,
  useAction,
  useApi,
  useLoad,
  usePageError,
  useText,
} from '../../../kit/index.ts'
import type { Bilingual } from '../../../text/texts.ts'

/**
 * The key of a right, followed by its label in two languages. The key comes first so that the rest
 * can be spread straight into `l`.
 */
type Right = readonly [right: keyof TenderStaffRights, ...label: Bilingual]

/**
 * These stand in the open; the advanced ones are folded away in a `Disclosure`. Both lists go
 * through the same `boxes`, so a right added to either gets a checkbox under each role.
 */
const mainRights: readonly Right[] = [
  ['manage', 'Manage Tenders', 'Gucunga amasoko'],
  ['captureCustomerPo', 'Capture Customer POs', 'Kwandika commande z’abakiriya'],
  ['source', 'Manage sourcing and deliveries', 'Gushaka ibicuruzwa no kubitanga'],
]

const advancedRights: readonly Right[] = [
  ['price', 'Prepare and edit bid prices', 'Gutegura no guhindura ibiciro by’isoko'],
  ['submit', 'Finalize submitted commercial offers', 'Kwemeza inyandiko z’ibiciro zatanzwe'],
  ['editContract', 'Record awards and change contract terms', 'Kwandika isoko ryatsinzwe no guhindura amasezerano'],
  ['financial', 'Create tender invoices and record collections', 'Gukora fagitire z’amasoko no kwandika ubwishyu'],
]

/**
 * The first entry of a row is also the key of that role in the policy. `as const` keeps it a
 * literal, without which `policy[role]` would not type-check.
 */
const roles = [
  ['inventoryManager', 'Inventory Manager', 'Ushinzwe ububiko'],
  ['salesperson', 'Salesperson', 'Umugurisha'],
] as const

/** Where the permissions of this computer are decided. */
const scopes: Readonly<Record<'connected-peer' | 'connected-primary' | 'standalone', Bilingual>> = {
  'connected-peer': [
    'This computer takes its Tender permissions from the business’s first computer. Owner can change them there and share the Business settings.',
    'Iyi mudasobwa yakira uburenganzira bw’amasoko buvuye kuri mudasobwa ya mbere. Owner ashobora kubuhindura aho no gusangira igenamiterere.',
  ],
  'connected-primary': [
    'Owner can change Tender permissions here. Turn on Business settings sharing to distribute changes to connected devices.',
    'Owner ashobora guhindura uburenganzira hano. Fungura gusangira igenamiterere kugira ngo rigere ku bindi bikoresho.',
  ],
  standalone: [
    'Owner controls Tender permissions on this computer.',
    'Owner agena uburenganzira bw’amasoko kuri iyi mudasobwa.',
  ],
}

/**
 * Used when the answer to a save has no `publishedRevision`.
 */
const savedHere: Bilingual = [
  'Tender permissions saved on this computer.',
  'Uburenganzira bw’amasoko bwabitswe kuri iyi mudasobwa.',
]
const savedAndShared: Bilingual = [
  'Tender permissions saved and shared with connected devices.',
  'Uburenganzira bw’amasoko bwabitswe kandi bwoherezwa ku bindi bikoresho.',
]

/**
 * `onSettings` passes on the business settings that come back with a save, so that the page's copy
 * doesn't fall behind what this panel has stored.
 */
export function TenderPermissionsPanel({ onSettings }: { readonly onSettings: (settings: BusinessSettings) => void }) {
  const api = useApi()
  const { l } = useText()
  const { error } = usePageError()
  const { data, show } = useLoad(() => api.tenderPolicy.get(), [api])
  // After a reload that failed, what stands here may be out of date.
  const [stale, setStale] = useState(false)
  // Kept apart from `error`: this tells how a save that went through has ended, possibly with a
  // warning. It is cleared by the next edit, save or reload, so it can't be read as the result of
  // those.
  const [outcome, setOutcome] = useState<{ readonly message: string; readonly type: 'success' | 'warning' }>()
  const [runSave, saving] = useAction()
  // Its busy flag isn't taken, since `stale` already locks the fields while a reload runs.
  const [runReload] = useAction()
  // Until the first answer arrives, the defaults give the controls something to show. They can't
  // be edited or saved then, because `locked` holds without `data`.
  const policy = data?.policy ?? defaultTenderPolicyV24()
  // Without an answer `data?.authority.editable` is undefined, so the panel starts locked. Locking
  // during a save also matters for the draft: something ticked meanwhile would be overwritten when
  // the answer is shown.
  const locked = stale || saving || !data?.authority.editable

  // The merge is shallow: a change to a role has to bring all the rights of that role, or those
  // left out would be lost. The revision isn't touched by the controls, so it stays the one that
  // was loaded.
  const change = (changes: Partial<TenderPolicy>) => {
    setOutcome(undefined)
    if (data) show({ ...data, policy: { ...policy, ...changes } })
  }
  const reload = () =>
    runReload(async () => {
      setOutcome(undefined)
      // Set before the request and cleared only after it. If the request throws, the last line is
      // skipped and the panel stays locked until a later reload succeeds; the reload button
      // therefore doesn't depend on `locked`.
      setStale(true)
      show(await api.tenderPolicy.get())
      setStale(false)
    })
  const save = () =>
    runSave(async () => {
      setOutcome(undefined)
      // The whole policy is sent, not only what changed, together with the revision that the draft
      // was based on.
      const answer = await api.tenderPolicy.save({ ...policy, expectedRevision: policy.revision })
      const { settings, publicationWarning: warning, publishedRevision } = answer
      // The answer takes the place of the draft and brings its own revision, which the next save
      // then sends as the expected one.
      show(answer)
      onSettings(settings)
      // A warning goes before both success messages, even if a revision was published. The save
      // itself still counts as done, which is why this shows as an outcome and not as an error.
      const message = warning || l(...(publishedRevision ? savedAndShared : savedHere))
      setOutcome({ message, type: warning ? 'warning' : 'success' })
    })

  return (
    <>
      <p className="muted">
        {l(
          'Owner retains every operation within enabled modules. Existing staff permissions remain the defaults. Tender administration does not grant access to supplier costs, profit or financial reports.',
          'Owner agumana ibikorwa byose muri module zifunguye. Uburenganzira busanzwe bw’abakozi buragumaho. Gucunga amasoko ntibitanga uburenganzira bwo kureba ibiciro by’abatanga ibicuruzwa, inyungu cyangwa raporo z’imari.',
        )}
      </p>
      <Notice type="info" message={l(...scopes[data?.authority.scope ?? 'standalone'])} />
      <fieldset className="settings-fields" disabled={locked}>
        <Permissions policy={policy} onChange={change} />
      </fieldset>
      <Notice message={error} />
      {outcome && <Notice {...outcome} />}
      <div className="row wrap end">
        <Button
          look="primary"
          className="last"
          disabled={locked}
          busy={saving}
          busyLabel={l('Saving…', 'Birabikwa…')}
          onClick={save}
        >
          {l('Save Tender permissions', 'Bika uburenganzira bw’amasoko')}
        </Button>
        <Button disabled={saving} onClick={reload}>
          {l('Reload current permissions', 'Ongera usome uburenganzira buriho')}
        </Button>
      </div>
    </>
  )
}

interface PermissionsProps {
  readonly policy: TenderPolicy
  /**
   * Gets only the top-level fields that change, each with its complete new value.
   */
  readonly onChange: (changes: Partial<TenderPolicy>) => void
}

function Permissions({ policy, onChange }: PermissionsProps) {
  const { l } = useText()
  // Each role's block spans one grid row for its heading and one for each right: three main rights
  // make a span of 4, four advanced ones a span of 5. A right added to a list adjusts the span by
  // itself.
  const boxes = (rights: readonly Right[]) => (
    <div className="settings-rights">
      {roles.map(([role, english, kinyarwanda]) => (
        <div key={role} style={{ gridRow: `span ${rights.length + 1}` }}>
          <h3>{l(english, kinyarwanda)}</h3>
          {rights.map(([right, ...label]) => (
            <Checkbox
              key={right}
              label={`${l(english, kinyarwanda)}: ${l(...label)}`}
              value={policy[role][right]}
              onChange={(on) => onChange({ [role]: { ...policy[role], [right]: on } })}
            />
          ))}
        </div>
      ))}
    </div>
  )
  // `enabled` has three states, which the select maps both ways: null is "profile", true "enabled"
  // and false "disabled". The help compares with false explicitly, because null leaves the
  // decision to the business profile and must not bring up the note about reserved stock.
  return (
    <>
      <div className="fields">
        <SelectField
          label={l('Tender module', 'Module y’amasoko')}
          help={
            policy.enabled === false &&
            l(
              'What won tenders have reserved stays closed to the till. Release it first.',
              'Ibyabikiwe amasoko yatsindiwe bikomeza kutagurishwa kuri till. Banza ubirekure.',
            )
          }
          options={[
            ['profile', l('Use current business profile (default)', 'Kurikiza icyiciro cy’ubucuruzi (bisanzwe)')],
            ['enabled', l('Enabled', 'Irafunguye')],
            ['disabled', l('Disabled', 'Irafunze')],
          ]}
          value={policy.enabled === null ? 'profile' : policy.enabled ? 'enabled' : 'disabled'}
          onChange={(choice) => onChange({ enabled: choice === 'profile' ? null : choice === 'enabled' })}
        />
      </div>
      {boxes(mainRights)}
      <Disclosure title={l('Advanced commercial authorization', 'Uburenganzira burambuye bw’ubucuruzi')}>
        <p className="muted small">
          {l(
            'These permissions also require Manage Tenders. Supplier cost editing and financial reports remain Owner-only. Purchasing and expense permissions retain existing business controls.',
            'Ubu burenganzira busaba no gucunga amasoko. Guhindura ibiciro byo kugura na raporo z’imari biguma kuri Owner. Kugura no kwishyura bikurikiza igenzura risanzwe.',
          )}
        </p>
        {boxes(advancedRights)}
      </Disclosure>
    </>
  )
}
