import { type RefObject, useEffect } from 'react'

const typesItself = 'input:not([type="checkbox"]), select, textarea'

/**
 * A scanner types wherever the focus happens to be. On a button its digits would be lost, and its Enter would press that
 * button once more. So what is typed outside a field goes to the search field.
 */
export function useScannerKeys(searchField: RefObject<HTMLInputElement | null>): void {
  useEffect(() => {
    const lead = ({ key, target, ctrlKey, altKey, metaKey }: KeyboardEvent) => {
      const field = searchField.current
      const isText = key.length === 1 && key !== ' ' && !ctrlKey && !altKey && !metaKey
      if (!isText || !field || field.closest('[inert]')) return
      if (target instanceof Element && target.closest(typesItself)) return
      field.focus()
      field.select()
    }
    document.addEventListener('keydown', lead)
    return () => document.removeEventListener('keydown', lead)
  }, [searchField])
}
