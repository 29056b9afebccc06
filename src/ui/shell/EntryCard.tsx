import type { ReactNode } from 'react'
import { BrandMark, type Language, Segmented, useText } from '../kit/index.ts'

interface BrandProps {
  /** Stands for the product's own mark. */
  readonly logo?: ReactNode
  readonly name?: string
  readonly tagline?: string
  /** At the other end of the line. */
  readonly children?: ReactNode
}

/** The line at the top of every screen before sign-in. */
export function Brand({ logo, name = 'ORVANTA', tagline, children }: BrandProps) {
  return (
    <header className="entry-brand">
      {logo ?? <BrandMark className="entry-mark" />}
      <div>
        <b>{name}</b>
        {tagline && <small>{tagline}</small>}
      </div>
      {children}
    </header>
  )
}

interface LanguageChoiceProps {
  readonly label: string
  readonly english: string
  readonly kinyarwanda: string
  readonly onChange: (language: Language) => void
}

/** Before sign-in the language is the screen's own. */
export function LanguageChoice({ english, kinyarwanda, ...choice }: LanguageChoiceProps) {
  const { lang } = useText()
  return (
    <Segmented
      size="small"
      value={lang}
      options={[
        ['en', english],
        ['rw', kinyarwanda],
      ]}
      {...choice}
    />
  )
}

interface EntryCardProps {
  readonly brand?: ReactNode
  readonly title: string
  readonly subtitle: string
  readonly children: ReactNode
}

/** The one card of the screens that come before a business is open. */
export function EntryCard({ brand = <Brand />, title, subtitle, children }: EntryCardProps) {
  return (
    <div className="entry">
      <main className="entry-card">
        {brand}
        <div className="entry-title">
          <h1>{title}</h1>
          <p>{subtitle}</p>
        </div>
        {children}
      </main>
    </div>
  )
}
