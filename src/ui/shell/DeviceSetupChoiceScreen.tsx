import { useState } from 'react'
import { quillMart } from '../bridge.ts'
import { Icon, Notice } from '../kit/index.ts'
import { EntryCard } from './EntryCard.tsx'

/** The first screen of a new installation. */
export function DeviceSetupChoiceScreen({ onChosen }: { readonly onChosen: () => void }) {
  const [busy, setBusy] = useState(false)
  const [error, setError] = useState<unknown>()
  const start = async () => {
    setBusy(true)
    setError(undefined)
    try {
      await quillMart.workspace.beginFirst({ mode: 'start' })
      onChosen()
    } catch (failure) {
      setError(failure)
      setBusy(false)
    }
  }
  return (
    <EntryCard title="Set up this device" subtitle="Start a business on this device.">
      <Notice message={error} />
      <ul className="entry-list">
        <li>
          <button type="button" disabled={busy} onClick={start}>
            <Icon name="store" size={22} weight={1.75} />
            <span>
              <b>Start a new business</b>
              <small>Set up the business locally first. Internet is not required.</small>
            </span>
            <Icon name="forward" />
          </button>
        </li>
      </ul>
    </EntryCard>
  )
}
