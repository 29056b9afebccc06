/** As many products as the largest shop has. */
export const wholesale = Array.from({ length: 50_000 }, (_, index) => ({
  id: index + 1,
  name: `${['Rice', 'Cooking oil', 'Blue soap', 'Maize flour', 'Sugar'][index % 5]} ${index + 1}`,
  sku: `ORVA-${String(index + 1).padStart(6, '0')}`,
  barcode: String(6_001_000_000_001 + index),
}))
