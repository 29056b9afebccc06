import { type ReactNode, useId } from 'react'
import { Icon } from './Icon.tsx'

interface FileFieldProps {
  readonly label: string
  readonly help?: ReactNode
  /** Such as ".csv,.pdf". */
  readonly accept: string
  readonly onChoose: (file: File) => void
}

/** A place to press or to drop a file on. It holds nothing, so the same file can be chosen again. */
export function FileField({ label, help, accept, onChoose }: FileFieldProps) {
  const id = useId()
  return (
    <div className="file-field">
      <Icon name="folder" size={24} weight={1.75} />
      <div>
        <label htmlFor={id}>{label}</label>
        <small id={`${id}-help`}>{help}</small>
      </div>
      <input
        id={id}
        type="file"
        // The browser's own tooltip would speak the computer's language.
        title=""
        accept={accept}
        aria-describedby={`${id}-help`}
        onChange={({ target }) => {
          const file = target.files?.[0]
          target.value = ''
          if (file) onChoose(file)
        }}
      />
    </div>
  )
}
