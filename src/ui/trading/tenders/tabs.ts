/*
 * Names the register's tabs in English and Kinyarwanda, and maps each section of a tender to one
 * of them.
 */
import type { Bilingual } from '../../text/texts.ts'

export const tenderTabs = {
  overview: ['Overview', 'Incamake'],
  opportunities: ['Opportunities', 'Amasoko yabonetse'],
  bid: ['Bid preparation', "Gutegura ibiciro by'isoko"],
  customer_pos: ['Customer POs', "Komande z'abakiriya"],
  sourcing: ['Sourcing & delivery', 'Gushaka no kugemura ibicuruzwa'],
  payments: ['Payments', 'Ubwishyu'],
  documents: ['Documents', 'Inyandiko'],
} as const satisfies Readonly<Record<string, Bilingual>>

/**
 * Follows the keys above, so a renamed tab fails to compile wherever its old name is still used.
 */
export type TenderTab = keyof typeof tenderTabs

/**
 * A section added here must also get a tab below, as the Record demands every key.
 */
export type TenderSection = 'overview' | 'lines' | 'sourcing' | 'delivery' | 'money' | 'documents' | 'tax'

/** The register's tab under which the work of a section is found. */
export const tabOfSection: Readonly<Record<TenderSection, TenderTab>> = {
  overview: 'opportunities',
  lines: 'bid',
  sourcing: 'sourcing',
  delivery: 'sourcing',
  money: 'payments',
  documents: 'documents',
  tax: 'overview',
}
