import { idOf } from '../gateway/input.ts'

/**
 * After a sale or an edit a screen asks again only for the products concerned, not for the whole catalogue: the ids as
 * one JSON text for SQL, or nothing where the whole list is asked.
 */
export interface Selection {
  readonly productIds?: readonly number[]
}

export function readSelection({ productIds }: { readonly productIds?: unknown }): string | undefined {
  return Array.isArray(productIds) ? JSON.stringify(productIds.map(idOf)) : undefined
}

export const selected = 'AND p.id IN (SELECT value FROM json_each(?))'
