type Part = string | false | null | undefined

/** The parts that say something, with this between them. */
export const joined = (between: string, ...parts: readonly Part[]) => parts.filter(Boolean).join(between)

/** "Kigali · 0788 000 111". */
export const dotted = (...parts: readonly Part[]) => joined(' · ', ...parts)
