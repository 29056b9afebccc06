/** What a list with pages is asked, as the page sends it. */
export interface PageInput {
  readonly search?: string
  readonly page?: number
  readonly pageSize?: number
}

/** One page of a long list, with the number of all rows that match. */
export interface Page<Row> {
  readonly rows: Row[]
  readonly total: number
  readonly page: number
  readonly pageSize: number
}

/** The same question, once it was read. */
export interface PageQuery extends Required<PageInput> {
  readonly offset: number
}

/** A record or a list is no number: turning one into a number may throw. */
const numberOr = (value: unknown, fallback: number) =>
  (typeof value !== 'object' && Math.trunc(Number(value))) || fallback

/** Reads such a question; sizes are held between 10 and 100, whatever was asked. */
export function readPage(input: { readonly [Field in keyof PageInput]?: unknown }): PageQuery {
  const search = typeof input.search === 'string' ? input.search.trim().slice(0, 120) : ''
  const pageSize = Math.min(100, Math.max(10, numberOr(input.pageSize, 25)))
  // Beyond this the offset is no whole number any more.
  const page = Math.min(1e9, Math.max(1, numberOr(input.page, 1)))
  return { search, page, pageSize, offset: (page - 1) * pageSize }
}
