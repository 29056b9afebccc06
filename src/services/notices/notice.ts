/** What a notice is written from, and the plain texts that it consists of before it is drawn. */
import { asText } from '../../gateway/input.ts'
import type { NoticeAction } from '../../gateway/noticeQueue.ts'

export type Details = Readonly<Record<string, unknown>>

export interface Notice {
  readonly action: NoticeAction
  readonly title: string
  readonly actor: string
  readonly entityId: string
  readonly details: Details
  /** Chooses by the business's language. */
  l(english: string, kinyarwanda: string): string
  money(amount: unknown): string
}

/** A label and its value. One without a value is left out. */
export type Fact = readonly [label: string, value: unknown]

export interface Badge {
  readonly text: string
  readonly tone: 'good' | 'attention'
}

/** One big figure under its reference, or a few side by side; `size` is the figure's, in pixels. */
export type Hero = { readonly size: number } & (
  | { readonly reference: string; readonly figure: string; readonly badge?: Badge }
  | { readonly figures: readonly Fact[] }
)

export interface Items {
  readonly heading: string
  /** The first column takes the width that the others leave. */
  readonly columns: readonly { readonly label: string; readonly percent?: number; readonly kind?: 'number' | 'sum' }[]
  readonly rows: readonly (readonly string[])[]
}

export interface Layout {
  readonly lead?: string
  readonly hero?: Hero
  /** The amount that the subject names. */
  readonly amount?: unknown
  readonly rows: readonly Fact[]
  readonly items?: Items
  /** The plain text, whose labels are English in both languages. */
  readonly lines: readonly Fact[]
}

/** The first of the values that is there; 0 and false are. */
export function firstOf(...values: unknown[]): string {
  return values.map(asText).find(Boolean) ?? ''
}

/** "countNumber" as "Count Number". */
export function prettyKey(key: unknown): string {
  return asText(key)
    .replace(/([a-z0-9])([A-Z])/g, '$1 $2')
    .replaceAll('_', ' ')
    .replace(/^./, (first) => first.toUpperCase())
}
