interface Period {
  readonly from: string
  readonly to: string
}

/** The name offered for an exported report, without its ending: "Ndoli_Shop_sales_2026-03-01_to_2026-03-31". */
export function reportFileName(
  settings: { readonly shopName?: string | null },
  report: Period,
  tab = 'overview',
): string {
  const shop = (settings.shopName || 'Orvanta').replace(/[^A-Za-z0-9_-]+/g, '_').replace(/^_+|_+$/g, '')
  return `${shop || 'Orvanta'}_${tab}_${report.from}_to_${report.to}`
}
