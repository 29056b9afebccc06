import type { ButtonHTMLAttributes, ReactNode } from 'react'
import { Icon, type IconName } from './Icon.tsx'

interface ButtonProps extends ButtonHTMLAttributes<HTMLButtonElement> {
  /** One "primary" button for the one next step; "text" for the actions of a table row. */
  readonly look?: 'plain' | 'primary' | 'danger' | 'quiet' | 'text' | 'text danger'
  readonly size?: 'small' | 'large' | 'huge'
  readonly icon?: IconName
  readonly iconAfter?: IconName
  readonly busy?: boolean
  /** Stands in for the label while busy; the width stays. */
  readonly busyLabel?: string
  /** As wide as its place. */
  readonly full?: boolean
  /**
   * It takes no press while it is new under the resting mouse, in the place of what was pressed last: for what does harm
   * unread. A row's action always waits, for the next row may have moved up.
   */
  readonly waitsWhenNew?: boolean
  readonly children: ReactNode
}

export function Button({
  look = 'plain',
  size,
  icon,
  iconAfter,
  busy = false,
  busyLabel,
  full,
  waitsWhenNew = look.startsWith('text'),
  className,
  disabled,
  children,
  type = 'button',
  ...rest
}: ButtonProps) {
  const classes = ['button', look !== 'plain' && look, size, full && 'full', className]
  const iconSize = size === 'small' || look.startsWith('text') ? 15 : 17
  return (
    <button
      // With another word it is another button, and new under the mouse.
      key={waitsWhenNew && typeof children === 'string' ? children : undefined}
      data-press={waitsWhenNew ? 'waits' : undefined}
      {...rest}
      type={type}
      className={classes.filter(Boolean).join(' ')}
      disabled={disabled || busy}
      aria-busy={busy || undefined}
    >
      {icon && <Icon name={icon} size={iconSize} />}
      {busyLabel === undefined ? (
        children
      ) : (
        <span className="button-labels">
          <span data-off={busy || undefined}>{children}</span>
          <span data-off={!busy || undefined}>{busyLabel}</span>
        </span>
      )}
      {iconAfter && <Icon name={iconAfter} size={iconSize} />}
    </button>
  )
}

interface IconButtonProps extends ButtonHTMLAttributes<HTMLButtonElement> {
  readonly icon: IconName
  /** Its name for readers and its tooltip. */
  readonly label: string
  readonly small?: boolean
}

export function IconButton({ icon, label, small, className, ...rest }: IconButtonProps) {
  const classes = ['icon-button', small && 'small', className].filter(Boolean).join(' ')
  return (
    <button type="button" {...rest} className={classes} aria-label={label} title={label}>
      <Icon name={icon} size={small ? 16 : 18} />
    </button>
  )
}
