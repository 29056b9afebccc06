/** A text of the page in English and in Kinyarwanda, side by side so that neither can be forgotten. */
export type Bilingual = readonly [english: string, kinyarwanda: string]

export type Texts = Readonly<Record<string, Bilingual>>
