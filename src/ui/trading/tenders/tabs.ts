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

export type TenderTab = keyof typeof tenderTabs
