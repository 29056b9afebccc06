/*
 * Frames one example under its name, with its code below if given.
 */
import type { ReactNode } from 'react'

export function Sample({ name, code, children }: { name: string; code?: string; children: ReactNode }) {
  return (
    <section className="sample">
      <h3>{name}</h3>
      <div className="sample-view">{children}</div>
      {code && <pre>{code}</pre>}
    </section>
  )
}
