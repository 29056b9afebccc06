/*
 * Shows a record that was edited both here and on another device, and lets the owner accept the
 * cloud version. The conflict is loaded only while the sync status reports a stale version;
 * otherwise nothing is drawn. After a confirmation the remote version is taken, a sync follows,
 * and the answers go to the loaded data and to the connection's status in turn.
 */
import { spaced } from '../../../shared/format/spaced.ts'
import type { Answer } from '../../bridge.ts'
import { askConfirm, Button, Notice, toast, useApi, useLoad, useText } from '../../kit/index.ts'
import type { SectionProps } from './connection.ts'
import { Comparison, Part } from './parts.tsx'

/**
 * The answer may be empty when there is no conflict; the component returns early in that case, so
 * the helper below needs no check.
 */
type Conflict = NonNullable<Answer<'syncV201', 'masterConflict'>>

/**
 * Collects the field names of both versions, each once, even if only one side has it. Names
 * containing password, token or secret, in any case, never reach the table. They are filtered out
 * before the cut at 16, so they take no places from fields that can be shown.
 */
const conflictFieldNames = ({ localPayload, incomingPayload }: Conflict) =>
  Object.keys({ ...localPayload, ...incomingPayload })
    .filter((name) => !/password|token|secret/i.test(name))
    .slice(0, 16)

/** A record that this desktop and another edited apart. Nothing more arrives until the owner has seen it. */
export function ConflictSection({ connection: { status, busy, run, show } }: SectionProps) {
  const api = useApi()
  const { l } = useText()
  const { lastErrorCode, blockedEventPosition } = status
  // Asks only for the one error code that means a conflict, and treats a failed request as none.
  // The blocked position is among the dependencies because a second conflict can follow with the
  // same code; without it the first record would stay on screen.
  const loaded = useLoad(
    async () => (lastErrorCode === 'stale_entity_version' ? api.syncV201.masterConflict().catch(() => null) : null),
    [api, lastErrorCode, blockedEventPosition],
  )
  const conflict = loaded.data
  if (!conflict) return null
  // The entity type in readable words, used in the heading and in the confirmation.
  const record = spaced(conflict.entityType)
  const title = l(`Review conflicting ${record}`, `Genzura amakuru atandukanye ya ${record}`)
  const confirmLabel = l('Use latest Velkor version', 'Koresha verisiyo ya Velkor igezweho')

  async function takeRemoteVersion() {
    const message = l(
      `Use the latest Velkor version of this ${record}? Your rejected local edit remains in the audit trail. If you still want it, edit the record again after synchronization.`,
      `Koresha verisiyo ya Velkor igezweho kuri ${record}? Impinduka yawe itemewe izaguma mu mateka. Niba ukizikeneye, ongera uhindure aya makuru nyuma yo guhuza.`,
    )
    // The heading of the section also heads the dialog, and the button's label is its
    // confirmation. Declining changes nothing.
    if (!(await askConfirm({ title, message, confirmLabel }))) return
    // Resolving comes before syncing, since the conflict is what holds up further events. Its
    // answer goes to `loaded`, which replaces the conflict on display, while the sync's answer
    // updates the connection. An error in the first call skips the sync and the message.
    await run(async () => {
      loaded.show(await api.syncV201.resolveMasterConflictUseRemote())
      show(await api.syncV201.syncNow())
      toast.success(
        l(
          'The latest peer version was applied. Re-open the record if you want to make a new change.',
          'Verisiyo igezweho yashyizweho. Ongera ufungure aya makuru niba ushaka gukora indi mpinduka.',
        ),
      )
    })
  }

  // A field that one side lacks still gets its row, with `undefined` on that side. `localPayload`
  // itself may be missing, hence the optional access.
  return (
    <Part
      id="record-conflict"
      eyebrow={l('Owner review required', 'Nyir’ubucuruzi agomba kubanza kugenzura')}
      title={title}
      description={l(
        'This PC and another ORVANTA device changed the same record. Nothing financial has been discarded. Compare the values, then choose whether to accept the canonical Velkor version.',
        'Iyi mudasobwa n’ikindi gikoresho cya ORVANTA byahinduye amakuru amwe. Nta mateka y’amafaranga yasibwe. Gereranya amakuru hanyuma wemeze niba ukoresha verisiyo ya Velkor.',
      )}
    >
      <Comparison
        label={title}
        heads={[l('Field', 'Amakuru'), l('This PC', 'Iyi mudasobwa'), l('Velkor latest', 'Velkor igezweho')]}
        rows={conflictFieldNames(conflict).map((key) => ({
          key,
          local: conflict.localPayload?.[key],
          cloud: conflict.incomingPayload[key],
        }))}
      />
      <Notice
        type="info"
        message={l(
          'Accepting Velkor does not erase the rejected local event; it marks that attempt as reviewed/superseded. Re-edit afterward if your local value should still become the next version.',
          'Kwemera Velkor ntibisiba impinduka yawe itemewe; iyandikwa nk’iyagenzuwe. Niba agaciro kawe kagomba kuguma, ongera ugahindure nyuma.',
        )}
      />
      <div className="row">
        <Button look="primary" disabled={busy} onClick={takeRemoteVersion}>
          {confirmLabel}
        </Button>
      </div>
    </Part>
  )
}
