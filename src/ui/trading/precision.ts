interface Choices {
  readonly currencies: readonly { readonly code: string; readonly decimalPrecision: number }[]
}

/** How many decimals a currency has; one that isn't offered has none. */
export function precisionOf({ currencies }: Choices, currencyCode: string): number {
  return currencies.find(({ code }) => code === currencyCode)?.decimalPrecision ?? 0
}
