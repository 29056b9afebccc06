/*
 * Asks whether a new installation starts a business or joins one. A press first records the mode
 * through beginFirst and then tells the parent, which moves on to the matching screen. The buttons
 * are rendered from one list, and the type of the modes is taken from it too.
 */
import { quillMart } from '../bridge.ts'
import { Icon, Notice, useAction, usePageError } from '../kit/index.ts'
import { EntryCard } from './EntryCard.tsx'

const choices = [
  {
    mode: 'start',
    icon: 'store',
    title: 'Start a new business',
    help: 'Set up the business locally first. Internet is not required.',
  },
  {
    mode: 'join',
    icon: 'join',
    title: 'Join an existing business',
    help: 'Join with your Business Code, existing username and password. Velkor handles device setup.',
  },
] as const

/**
 * Derived from the list, whose const assertion keeps the modes as literals. A new entry there
 * widens this type as well.
 */
export type SetupMode = (typeof choices)[number]['mode']

/** The first screen of a new installation. */
export function DeviceSetupChoiceScreen({ onChosen }: { readonly onChosen: (mode: SetupMode) => void }) {
  const { error } = usePageError()
  const [run, busy] = useAction()
  const choose = (mode: SetupMode) =>
    run(async () => {
      // Awaited first: if it fails, onChosen is not called and this screen stays for another try.
      await quillMart.workspace.beginFirst({ mode })
      onChosen(mode)
    })
  return (
    <EntryCard
      title="Set up this device"
      subtitle="Start a business on this device, or securely join one that already exists."
    >
      <Notice message={error} />
      <ul className="entry-list">
        {choices.map(({ mode, icon, title, help }) => (
          <li key={mode}>
            <button type="button" disabled={busy} onClick={() => choose(mode)}>
              <Icon name={icon} size={22} weight={1.75} />
              <span>
                <b>{title}</b>
                <small>{help}</small>
              </span>
              <Icon name="forward" />
            </button>
          </li>
        ))}
      </ul>
    </EntryCard>
  )
}
