import type { Session } from '../../../kit/index.ts'

/** Said before a count brings in goods without a cost: whatever else brings goods in asks for it. */
export function withoutCost(l: Session['l'], products: readonly string[]): string {
  const names = products.slice(0, 3).join(', ')
  return (
    names &&
    l(
      `Without a cost: ${names}. Unless the owner enters it under Inventory → Edit, the whole price counts as profit.`,
      `Ibidafite igiciro cyo kurangura: ${names}. Nyir’ubucuruzi natacyandika mu Bubiko → Hindura, ibyo byinjiza byose bizabarwa nk’inyungu.`,
    )
  )
}
