import { quillMart } from '../bridge.ts'
import { Icon, Notice, useAction, usePageError } from '../kit/index.ts'
import { EntryCard } from './EntryCard.tsx'

/** The first screen of a new installation. */
export function DeviceSetupChoiceScreen({ onChosen }: { readonly onChosen: () => void }) {
  const { error } = usePageError()
  const [run, busy] = useAction()
  const start = () =>
    run(async () => {
      await quillMart.workspace.beginFirst({ mode: 'start' })
      onChosen()
    })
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
