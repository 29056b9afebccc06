/*
 * Lists the businesses kept on this computer and lets the owner open another one. Opening goes
 * through the panel's shared `run`, so it cannot overlap with a sync or a save.
 */
import { quillMart } from '../../bridge.ts'
import { Badge, Button, TwoLines, useLoad, useText } from '../../kit/index.ts'
import { type SectionProps, untilRestart } from './connection.ts'
import { Part } from './parts.tsx'

/** The other businesses on this computer. */
export function WorkspacesSection({ connection: { status, busy, run } }: SectionProps) {
  const { l } = useText()
  // Loaded again when the local business name changes, because the list shows that name.
  const { data } = useLoad(() => quillMart.workspace.list(), [status.businessDisplayName.localName], { silent: true })
  // Covers the time before the list has arrived as well. A single business leaves nothing to
  // switch to.
  if (!data || data.workspaces.length < 2) return null
  // After a successful switch the promise stays pending on purpose, so the buttons remain disabled
  // until the restart. A refused switch still rejects and frees the panel.
  const openOtherBusiness = (id: string) => run(() => untilRestart(quillMart.workspace.switch({ id })))
  return (
    <Part
      eyebrow={l('Owner · Business workspace', 'Nyir’ubucuruzi · Ubucuruzi kuri iki gikoresho')}
      title={l('Switch business', 'Hindura ubucuruzi')}
      description={l(
        'Each business is isolated on this PC. Opening another business restarts ORVANTA into that workspace.',
        'Buri bucuruzi bubikwa ukwabwo kuri iyi mudasobwa. Gufungura ubundi bucuruzi bisubizamo ORVANTA muri ubwo bubiko.',
      )}
    >
      <ul className="connected-list">
        {data.workspaces.map(({ id, businessName, configured, active }) => (
          <li key={id} className="row">
            <div className="grow">
              <TwoLines
                title={businessName}
                detail={configured ? l('Ready', 'Byiteguye') : l('Setup not completed', 'Gutegura ntibirarangira')}
              />
            </div>
            {active ? (
              <Badge tone="good">{l('Current', 'Ubu')}</Badge>
            ) : (
              <Button disabled={busy} onClick={() => openOtherBusiness(id)}>
                {l('Open business', 'Fungura ubucuruzi')}
              </Button>
            )}
          </li>
        ))}
      </ul>
    </Part>
  )
}
