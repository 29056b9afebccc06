import { type ReactNode, useId } from 'react'
import { keepAtControl } from '../popover.ts'
import { Button, IconButton } from './Button.tsx'

interface MenuProps {
  /** Names the button for readers. */
  readonly label: string
  /** Stands on the button, where the commands are of one kind. */
  readonly text?: string
  /** Text buttons. */
  readonly children: ReactNode
}

/** The rarer commands of a row, behind one button. */
export function Menu({ label, text, children }: MenuProps) {
  const id = useId()
  return (
    <>
      {text ? (
        <Button iconAfter="chevronDown" aria-label={label} popoverTarget={id}>
          {text}
        </Button>
      ) : (
        <IconButton icon="more" small label={label} popoverTarget={id} />
      )}
      {/* biome-ignore lint/a11y/noStaticElementInteractions lint/a11y/useKeyWithClickEvents: it only hears the buttons inside */}
      <div
        id={id}
        popover="auto"
        className="menu"
        onBeforeToggle={({ newState, currentTarget }) => newState === 'open' && keepAtControl(currentTarget)}
        onClick={(event) => event.currentTarget.hidePopover()}
      >
        {children}
      </div>
    </>
  )
}
