/**
 * Gives a fresh set of blank entries at each call, with figures kept as text.
 */
export function emptyProductForm() {
  return {
    name: '',
    sku: '',
    barcode: '',
    category: '',
    taxGroupId: '',
    itemType: 'retail' as 'retail' | 'stock',
    unit: 'pcs',
    costPrice: '',
    sellingPrice: '',
    openingStock: '0',
    lowStockThreshold: '5',
    preferredSupplierId: '',
  }
}
