import type { ReactNode } from 'react'
import { BrandMark } from '../kit/index.ts'

interface EntryCardProps {
  readonly title: string
  readonly subtitle: string
  readonly children: ReactNode
}

/** The one card of the screens that come before a business is open. */
export function EntryCard({ title, subtitle, children }: EntryCardProps) {
  return (
    <div className="entry">
      <main className="entry-card">
        <header className="entry-brand">
          <BrandMark className="entry-mark" />
          <b>ORVANTA</b>
        </header>
        <div className="entry-title">
          <h1>{title}</h1>
          <p>{subtitle}</p>
        </div>
        {children}
      </main>
    </div>
  )
}
