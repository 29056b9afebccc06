/*
 * Lists the businesses on this device and lets the user go on with the active one, switch to
 * another or create one. Going on only calls onContinue, while the other ways pass through leave,
 * which locks the buttons and sends the request. An error brings the screen back into use.
 */
import { useState } from 'react'
import { quillMart, type StartUpState } from '../bridge.ts'
import { Button, Icon, Notice } from '../kit/index.ts'
import { EntryCard } from './EntryCard.tsx'

interface BusinessChooserScreenProps {
  readonly workspaces: StartUpState['workspaces']
  readonly onContinue: () => void
}

/** Where a computer with several businesses starts. */
export function BusinessChooserScreen({ workspaces, onContinue }: BusinessChooserScreenProps) {
  // The id of the business being opened, or 'start' or 'join' for a new one. Any value disables
  // all the buttons; an id also puts the '…' on its own row.
  const [pending, setPending] = useState<string>()
  const [error, setError] = useState<unknown>()

  // After a success the application starts anew in a moment; until then nothing else may be pressed.
  const leave = async (marker: string, request: () => Promise<unknown>) => {
    setError(undefined)
    setPending(marker)
    try {
      await request()
    } catch (failure) {
      setError(failure)
      // Only a failure unlocks the buttons. There is no such reset after a success, on purpose.
      setPending(undefined)
    }
  }
  const open = ({ id, active }: StartUpState['workspace']) => {
    // Going on with the active business does not pass through leave, so an earlier error is
    // cleared here as well.
    setError(undefined)
    // The active business is already open and needs no request to switch.
    if (active) onContinue()
    else leave(id, () => quillMart.workspace.switch({ id }))
  }
  // The mode doubles as the marker, so the list shows no row as opening.
  const create = (mode: 'start' | 'join') => leave(mode, () => quillMart.workspace.create({ mode }))

  return (
    <EntryCard
      title="Choose a business"
      subtitle="Each business on this device keeps its own sales, stock, people, settings and sync identity."
    >
      <Notice message={error} />
      <ul className="entry-list">
        {workspaces.map((workspace) => (
          <li key={workspace.id}>
            <button
              type="button"
              // biome-ignore lint/a11y/noAutofocus: most days go on with the business of yesterday, and Enter is enough
              autoFocus={workspace.active}
              disabled={pending !== undefined}
              onClick={() => open(workspace)}
            >
              <Icon name="store" size={22} weight={1.75} />
              <span>
                <b>{workspace.businessName}</b>
                <small>{workspace.configured ? 'Ready on this device' : 'Setup not completed'}</small>
              </span>
              <em>{pending === workspace.id ? '…' : workspace.active ? 'Current' : 'Open'}</em>
            </button>
          </li>
        ))}
      </ul>
      <div className="entry-more">
        <Button icon="add" full disabled={pending !== undefined} onClick={() => create('start')}>
          Start another business
        </Button>
        <Button icon="add" full disabled={pending !== undefined} onClick={() => create('join')}>
          Join another business
        </Button>
      </div>
    </EntryCard>
  )
}
