/** Refuses in the place of a reader, whose own words are about offsets and signatures. */
export const refuseDamaged =
  (what: string) =>
  (cause: unknown): never => {
    throw new Error(`The ${what} is damaged or protected; enter requirements manually`, { cause })
  }
