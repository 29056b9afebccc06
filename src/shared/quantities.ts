/** Quantities are kept to six decimals: two that differ by less are the same. */
export const QUANTITY_TOLERANCE = 0.000001

/** What a calculation with fractions may be off by: 0.3 / 0.1 is 2.9999999999999996. */
export const FRACTION_NOISE = 1e-9
