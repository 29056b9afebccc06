/** What a tender tells of its imports. */
import type { SourceColumn } from './rows.ts'

export interface TenderOriginalEntry {
  readonly id: number
  readonly tenderId: number
  readonly name: string
  readonly mimeType: string
  readonly size: number
  readonly sha256: string
  readonly importId: string
  readonly createdAt: string
  readonly availability: 'local_only'
}

export interface IntakeEvidence {
  readonly lineId: number
  readonly sourceRow: number | null
  readonly sourcePage: number | null
  readonly sourceTable: string | null
  readonly priceUnreviewed: boolean
  /** These three may hold costs: only the owner and whoever imported them get them. */
  readonly sourceColumns?: readonly SourceColumn[]
  readonly description?: string
  readonly specification?: string
}
