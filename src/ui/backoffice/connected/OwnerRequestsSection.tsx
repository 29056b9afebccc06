/*
 * Presents the owner's remote requests and carries the decision on each back to the API. The
 * section draws one card per request; a card describes the change, asks for confirmation, sends
 * the decision through the connection's `run`, and then refreshes the connection so that the list
 * reflects the result. Failures are reworded and handed to the page error, which is why the cards
 * sit inside a `PageErrorProvider`.
 */
import type { OwnerRequest } from '../../../connected/owner_commands/operations.ts'
import { joined } from '../../../shared/format/joined.ts'
import {
  askConfirm,
  Button,
  messageOf,
  Notice,
  PageErrorProvider,
  toast,
  useApi,
  usePageError,
  useText,
} from '../../kit/index.ts'
import type { Bilingual } from '../../text/texts.ts'
import { tillWarning } from '../staff/accounts.ts'
import { isCode, type SectionProps } from './connection.ts'
import { Part } from './parts.tsx'

/** What the request would change, beside how it stands here. */
function changeOf({ kind, payload, target }: OwnerRequest): Bilingual | undefined {
  // Prices arrive in minor units. With a precision of 2, 125000 is shown as 1250, and 1250 as
  // 12.5, since trailing zeros are not padded.
  if (kind === 'price_change') {
    const price = (minor?: number) =>
      `${payload.currency} ${minor === undefined ? '—' : minor / 10 ** payload.precision}`
    // The current price comes from the target as found on this device, the proposed one from the
    // request. Without a target, the current price is a dash and the proposal is still readable.
    const [current, proposed] = [price(target?.price), price(payload.new_price_minor)]
    return [
      `Current price: ${current} → Proposed price: ${proposed}`,
      `Igiciro kiriho: ${current} → Igiciro gisabwa: ${proposed}`,
    ]
  }
  if (kind === 'inventory_adjustment') {
    // Both figures share the target's unit. A delta of -3 on a target in kg reads "-3 kg"; with no
    // target the stock is a dash, and `trim` removes the space left by the absent unit.
    const [stock, change] = [target?.quantity ?? '—', payload.quantity_delta].map((quantity) =>
      `${quantity} ${target?.unit ?? ''}`.trim(),
    )
    return [
      `Current stock: ${stock} · Requested change: ${change}`,
      `Ibicuruzwa biriho: ${stock} · Impinduka isabwa: ${change}`,
    ]
  }
  // Kinds without a before and after, such as `operational_ack`, return undefined, and the card
  // then leaves the line out.
  if (kind !== 'staff_suspend') return undefined
  return [
    'Suspend access on this device. Owner accounts cannot be suspended.',
    'Hagarika uburenganzira kuri iki gikoresho. Konti za nyir’ubucuruzi ntizihagarikwa.',
  ]
}

/**
 * Keyed by how a decision ended. `unconfirmed` is still a success: the change is in place here,
 * and just the confirmation is outstanding.
 */
const outcomes = {
  confirmed: ['Applied and confirmed by this device.', 'Byashyizwe mu bikorwa kandi igikoresho cyabyemeje.'],
  unconfirmed: [
    'Applied locally; device confirmation will retry.',
    'Byashyizwe mu bikorwa hano; igikoresho kizongera kohereza icyemezo.',
  ],
  refused: [
    'Request refused. Review its explanation in Quorvel.',
    'Icyifuzo cyanzwe. Suzuma ibisobanuro kuri Quorvel.',
  ],
} as const satisfies Record<string, Bilingual>

/** Why a request could not be decided. It stays as it was. */
function failureOf(error: unknown): Bilingual {
  const message = messageOf(error)
  // A message that is not a code is taken as readable text and shown unchanged in both languages.
  if (!isCode(message)) return [message, message]
  // Matched at the start of the code, so longer codes with one of these beginnings are covered
  // too. They come before the general answer because the user can act on them by checking the
  // clock.
  if (/^(command_expired|fresh_connected)/.test(message))
    return [
      'The request has expired, or this computer’s clock is wrong. Check its date and time, and try again.',
      'Icyifuzo cyarengeje igihe, cyangwa isaha y’iyi mudasobwa si yo. Genzura itariki n’isaha, wongere ugerageze.',
    ]
  return [
    `The request could not be verified, and nothing was changed. Code for support: ${message}`,
    `Icyifuzo nticyashoboye kugenzurwa, kandi nta cyahindutse. Kode ya support: ${message}`,
  ]
}

function RequestCard({
  connection: { run, busy, refresh },
  request,
}: SectionProps & { readonly request: OwnerRequest }) {
  const api = useApi()
  const { l } = useText()
  const { setError } = usePageError()
  const { id, kind, payload, target, expires_at } = request
  const title =
    target?.name ??
    (kind === 'operational_ack'
      ? l('Operational acknowledgment', 'Kwemeza amakuru y’ibikorwa')
      : l('Resource unavailable', 'Amakuru asabwa ntaboneka'))
  const change = changeOf(request)
  // Rounded up, so 90 seconds left reads as 2 minutes, and held at 0 once the time has passed. It
  // is worked out from this computer's clock at each render; no timer here keeps it moving.
  const minutes = Math.max(0, Math.ceil((Date.parse(expires_at) - Date.now()) / 60_000))
  const approveLabel = l('Approve on this device', 'Emeza kuri iki gikoresho')
  const rejectLabel = l('Reject', 'Wanga')

  // Approval and rejection use the same call and differ in the `reject` flag alone. Errors are
  // left to the caller, which turns them into a page error.
  async function send(reject: boolean): Promise<void> {
    const { state, unconfirmed } = await api.syncV201.approveOwnerRequest({ id, reject })
    // Any state other than `applied` counts as refused, whatever `unconfirmed` says. For an
    // applied request, an `unconfirmed` of 1 gives the retry text and 0 gives the confirmed one.
    const outcome: Bilingual = outcomes[state !== 'applied' ? 'refused' : unconfirmed > 0 ? 'unconfirmed' : 'confirmed']
    toast[state === 'applied' ? 'success' : 'error'](l(...outcome))
    await refresh()
  }
  // The question is asked before `run` starts, so the connection isn't held busy while the dialog
  // is open. Approving a staff suspension adds the till warning to the question; rejecting one
  // does not.
  async function decideOwnerRequest(reject: boolean): Promise<void> {
    const message = reject
      ? l('Reject this Owner request?', 'Wange iki cyifuzo cya nyir’ubucuruzi?')
      : joined(
          ' ',
          l(
            'Approve this request on this device using the normal business validation?',
            'Emeza iki cyifuzo kuri iki gikoresho ukoresheje igenzura risanzwe ry’ubucuruzi?',
          ),
          kind === 'staff_suspend' && l(...tillWarning),
        )
    // Declining the dialog sends nothing. The error is caught inside `run`, so it is reported in
    // the request's own words and `run` sees a finished task.
    if (await askConfirm({ title, message, confirmLabel: reject ? rejectLabel : approveLabel, danger: reject }))
      await run(() => send(reject).catch((error) => setError(l(...failureOf(error)))))
  }

  return (
    <li className="connected-request">
      <div>
        <b>{title}</b>
        <p className="muted">{kind === 'operational_ack' ? payload.message : payload.reason}</p>
        {change && <p>{l(...change)}</p>}
        <p className="muted small">
          {l(`Expires: ${minutes} minutes remaining`, `Igihe kirangira: ${minutes} iminota isigaye`)}
        </p>
      </div>
      <div className="row">
        <Button disabled={busy} onClick={() => decideOwnerRequest(false)}>
          {approveLabel}
        </Button>
        <Button look="text danger" disabled={busy} onClick={() => decideOwnerRequest(true)}>
          {rejectLabel}
        </Button>
      </div>
    </li>
  )
}

/** What the owner has asked of this desktop from afar. Nothing of it is done until it is approved here. */
export function OwnerRequestsSection({ connection }: SectionProps) {
  const { l } = useText()
  // Before the requests are known, `requests` is undefined and neither the list nor the empty
  // message is drawn. "No requests" is thus said only of a list that was received and is empty.
  const { requests, unconfirmed = 0 } = connection.ownerRequests ?? {}
  return (
    <Part
      id="owner-requests"
      title={l('Owner requests', 'Ibyifuzo bya nyir’ubucuruzi')}
      description={l(
        'Review each request. Approval needs a fresh secure connection and retains normal local validation. Offline business work continues.',
        'Suzuma buri cyifuzo. Kwemeza bisaba ihuza ririnzwe rigezweho kandi igenzura risanzwe rirakomeza. Ibikorwa bidakeneye Internet birakomeza.',
      )}
    >
      {unconfirmed > 0 && (
        <Notice
          type="success"
          message={l(
            `Local receipts awaiting device confirmation: ${unconfirmed}`,
            `Ibyemezo bitegereje koherezwa n’igikoresho: ${unconfirmed}`,
          )}
        />
      )}
      {requests?.length === 0 && (
        <p>
          {l(
            'No received requests await approval. Sync to check.',
            'Nta byifuzo byagejejwe bitegereje kwemezwa. Huza amakuru ubisuzume.',
          )}
        </p>
      )}
      {requests && requests.length > 0 && (
        <PageErrorProvider toasted>
          <ul className="connected-list">
            {requests.map((request) => (
              <RequestCard key={request.id} connection={connection} request={request} />
            ))}
          </ul>
        </PageErrorProvider>
      )}
    </Part>
  )
}
