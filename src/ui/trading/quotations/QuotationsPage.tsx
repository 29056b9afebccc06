/*
 * Runs the quotations screen: a paged register with the chosen quotation beside it, or the editor
 * in place of both. Loaded rows lead to `chosen`, and that feeds the record. Opening a draft and
 * the record's actions share one `run`, so `busy` covers them together. A save in the editor and a
 * change in the record both come back through `show`, which picks the quotation, turns to page one
 * and reloads. As these steps wait for the server, they compare the moment of the press with
 * `latest`, so as not to pull the user away from something chosen meanwhile.
 */
import '../lineForm.css'
import './quotations.css'
import { useEffectEvent, useRef, useState } from 'react'
import type { QuotationView } from '../../../quotations/originals.ts'
import type { ListedQuotation, QuotationPage } from '../../../quotations/register.ts'
import { dotted } from '../../../shared/format/joined.ts'
import { FALLBACK_CURRENCY } from '../../../shared/money.ts'
import {
  Badge,
  Button,
  EmptyState,
  MetricCard,
  Page,
  Pager,
  Panel,
  Register,
  RegisterRows,
  useAction,
  useApi,
  useLoad,
  usePages,
  useSession,
} from '../../kit/index.ts'
import type { DraftChoices } from './draft.ts'
import { QuotationEditor } from './QuotationEditor.tsx'
import { QuotationRecord } from './QuotationRecord.tsx'
import type { OwnQuotation } from './section.ts'
import { formatOriginalAmount, QuotationStatusBadge } from './words.tsx'

/** The editor knows by itself which draft it edits: the register's choice may change under it. */
interface Editing {
  /**
   * Undefined for a new quotation.
   */
  readonly draft: QuotationView | undefined
  readonly choices: DraftChoices
}

export function QuotationsPage() {
  const api = useApi()
  const { l, settings } = useSession()
  const [run, busy] = useAction()
  const loadChoices = useDraftChoices()
  const { page, pageSize, bar } = usePages()
  const { data, current, reload } = useLoad(
    async () => (await api.quotations.list({ page, pageSize })) as QuotationPage,
    [api, page, pageSize],
  )
  // Holds an entity id, and stays undefined until something is picked. An id that is not on the
  // loaded page falls back to the first row, so turning the page always shows something unless it
  // is empty.
  const [wanted, setWanted] = useState<string>()
  const chosen = data?.rows.find(({ entityId }) => entityId === wanted) ?? data?.rows[0]
  const latest = useRef({ wanted, page, chosen })
  // Rewritten on each render, so that a function begun in an earlier one can read the present
  // state, while its own `wanted` and `page` are still those of the press. Say nothing was picked
  // and X stands first: `wanted` is undefined, so pressing X during an action on X is not leaving,
  // but pressing Y is.
  latest.current = { wanted, page, chosen }
  /** Whether somebody has turned to another quotation than this one since the press that asks: the last press counts. */
  const hasLeft = (entityId?: string) =>
    latest.current.page !== page || ![wanted, entityId].includes(latest.current.wanted)
  const [editing, setEditing] = useState<Editing>()
  // Back in sight, the editor offers what there is by now.
  const offerAnew = useEffectEvent(async () => {
    // The effect event sees the present `editing`, although the load that calls it has no
    // dependencies.
    if (!editing) return
    const choices = await loadChoices()
    // The editor may have been closed during the load, and `now &&` keeps it closed. Only the
    // choices are replaced; the draft stays as it was opened.
    setEditing((now) => now && { ...now, choices })
  })
  useLoad(() => offerAnew(), [])

  // Without an argument it starts a new quotation.
  const edit = (chosen?: OwnQuotation) =>
    run(async () => {
      // The register may be hours old.
      const draft = chosen && (await api.quotations.get({ quotationId: chosen.id }))
      // If the draft can no longer be edited, it is shown as a record instead. The test is for
      // `false` exactly, as a new quotation has no draft and must pass.
      if (draft?.editable === false) return show(draft)
      const choices = await loadChoices()
      // Checked after both requests, because the user may have turned elsewhere during either; the
      // editor then does not open over their new choice.
      if (!hasLeft(chosen?.entityId)) setEditing({ draft, choices })
    })
  /** What was changed last stands first in the register. */
  const show = async ({ entityId }: { readonly entityId: string }) => {
    // The first of another page is in sight without a press, and is about to lose that place.
    if (hasLeft(entityId)) setWanted(latest.current.chosen?.entityId)
    else {
      // Both are needed: on page 3 the changed quotation would no longer be found once it moves to
      // the front, and the first row there would be shown in its place.
      setWanted(entityId)
      bar(0).onPage(1)
    }
    // Needed in both cases, as rows and counts have changed. On page one already, setting the page
    // again would load nothing.
    await reload()
  }
  return (
    <Page
      eyebrow={l('Trading', 'Ubucuruzi')}
      title={l('Customer quotations', 'Devis z’abakiriya')}
      subtitle={l(
        'Freeze price, VAT and FX at quote time, then convert the accepted commitment without silent repricing.',
        'Bika igiciro, umusoro n’ivunjisha kuri devis, hanyuma devis yemejwe uyihindure igurisha nta guhindura ibiciro mu ibanga.',
      )}
      actions={
        settings.quotationsCreateEnabled &&
        !editing && (
          <Button look={chosen ? 'plain' : 'primary'} icon="add" disabled={busy} onClick={() => edit()}>
            {l('New quotation', 'Devis nshya')}
          </Button>
        )
      }
    >
      {editing ? (
        <QuotationEditor {...editing} onSaved={show} onClose={() => setEditing(undefined)} />
      ) : (
        <>
          <Counters counts={data?.counts} />
          <Register
            outdated={!current}
            list={
              <Panel
                fill
                eyebrow={l('Register', 'Urutonde')}
                title={l('Quotations', 'Devis')}
                actions={data && <Badge>{`${data.total}${l(' records', ' inyandiko')}`}</Badge>}
              >
                <Rows rows={data?.rows} outdated={!current} chosen={chosen} onChoose={setWanted} />
                {data && <Pager {...bar(data.total)} />}
              </Panel>
            }
          >
            {chosen ? (
              <QuotationRecord
                key={chosen.entityId}
                quotation={chosen}
                run={run}
                busy={busy}
                onEdit={edit}
                onChanged={() => show(chosen)}
              />
            ) : (
              <Panel fill>
                {data && (
                  <EmptyState
                    icon="quotations"
                    title={l('Select a quotation', 'Hitamo devis')}
                    description={l(
                      'Choose a quote to review its frozen commercial facts.',
                      'Hitamo devis kugira ngo urebe ibiciro n’amakuru y’ubucuruzi yabitswe kuri yo.',
                    )}
                  />
                )}
              </Panel>
            )}
          </Register>
        </>
      )}
    </Page>
  )
}

/** Asked only when the editor opens: the catalogue may be large. */
function useDraftChoices(): () => Promise<DraftChoices> {
  // Returns a function that loads, not the data, so rendering the page costs no request for the
  // catalogue.
  const api = useApi()
  const { user, settings } = useSession()
  return async () => {
    // The requests run side by side, and one failure rejects them all, so the editor never gets
    // half its choices. The preview of an empty cart is asked only for its `enabled` flag.
    const [customers, products, known, taxProfiles, { enabled: hasTaxGroups }] = await Promise.all([
      api.customers.list(),
      user.role === 'owner' ? api.products.list() : api.catalog.listSellable(),
      api.trading.currencies(),
      api.tenders.taxProfiles(),
      api.taxPolicy.previewCart({ lines: [] }),
    ])
    // Filtered before the base currency is sought, so a disabled base is passed over in favour of
    // the one in the settings, and an empty setting in favour of the fallback.
    const currencies = known.filter(({ isEnabled }) => isEnabled)
    // Saved drafts look up their customers and products among these, so the filters decide what
    // can be matched again. Tax profiles go through unfiltered, because the form itself weighs
    // whether one is in force.
    return {
      customers: customers.filter(({ isActive }) => isActive),
      products: products.filter(({ isActive, itemType }) => isActive && itemType === 'retail'),
      currencies,
      baseCurrency: currencies.find(({ isBase }) => isBase)?.code ?? (settings.currency || FALLBACK_CURRENCY),
      taxProfiles,
      hasTaxGroups,
    }
  }
}

function Counters({ counts }: { readonly counts: QuotationPage['counts'] | undefined }) {
  const { l } = useSession()
  // `as const` keeps the statuses as literal types, which lets them index `counts`.
  const counters = [
    ['draft', l('Draft', 'Agateganyo'), l('Editable', 'Ishobora guhindurwa')],
    ['presented', l('Presented', 'Yashyikirijwe'), l('Customer decision', 'Icyemezo cy’umukiriya')],
    ['accepted', l('Accepted', 'Yemejwe'), l('Ready to sell', 'Yiteguye kugurishwa')],
    ['converted', l('Converted', 'Yahinduwe igurisha'), l('Sale linked', 'Ihujwe n’igurisha')],
  ] as const
  // A dash means not loaded yet; a status missing from loaded counts is shown as 0.
  return (
    <div className="metrics quotation-counters">
      {counters.map(([status, label, caption]) => (
        <MetricCard key={status} label={label} value={counts ? (counts[status] ?? 0) : '—'} caption={caption} />
      ))}
    </div>
  )
}

interface RowsProps {
  readonly rows: readonly ListedQuotation[] | undefined
  readonly outdated: boolean
  /**
   * Must be an element of `rows` itself, not a copy, because its place is found by identity.
   */
  readonly chosen: ListedQuotation | undefined
  readonly onChoose: (entityId: string | undefined) => void
}

/**
 * The list works with numeric ids, so each row's place serves as one and is turned back into an
 * entity id on a press. Places hold only for the rows of this render, which is why the page
 * remembers the entity id. `chosen` is an object, so place 0 is passed on like any other.
 */
function Rows({ rows, outdated, chosen, onChoose }: RowsProps) {
  const { l } = useSession()
  return (
    <RegisterRows
      label={l('Quotations', 'Devis')}
      // Another device's quotation has no id here.
      rows={rows?.map((quotation, place) => ({ ...quotation, id: place }))}
      outdated={outdated}
      chosen={chosen && rows?.indexOf(chosen)}
      onChoose={(place) => onChoose(rows?.[place]?.entityId)}
      show={({ quoteNumber, payload, status, local }) => ({
        title: quoteNumber,
        figure: formatOriginalAmount(payload.gross_money_snapshot),
        detail: dotted(
          payload.customer_name || l('No customer linked', 'Nta mukiriya uhujweho'),
          local
            ? l('Authority / local', 'Icyemezo kiri kuri iki gikoresho')
            : l('Synced view', 'Ibyahujwe n’ikindi gikoresho'),
        ),
        state: <QuotationStatusBadge status={status} />,
      })}
      empty={
        <EmptyState
          icon="quotations"
          title={l('No quotations yet', 'Nta devis ziraboneka')}
          description={l(
            'Create a normal customer quote without entering the tender workflow.',
            'Kora devis isanzwe y’umukiriya utinjiye mu nzira y’amasoko.',
          )}
        />
      }
    />
  )
}
