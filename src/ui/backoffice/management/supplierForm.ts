export function emptySupplierForm() {
  return { name: '', contactPerson: '', phone: '', email: '', tin: '', address: '', notes: '', preferredCurrency: '' }
}
