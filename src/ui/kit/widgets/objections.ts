import type { Text } from '../hooks/text.tsx'

export type FormControl = HTMLInputElement | HTMLSelectElement | HTMLTextAreaElement

/** What a field has against its own content, in the language of the screen. */
export function objectionTo(control: FormControl, l: Text['l']): string {
  const { validity, validationMessage } = control
  if (validity.valueMissing) return l('Fill this in.', 'Uzuza hano.')
  if (validity.typeMismatch) return l('Enter the full address.', 'Andika aderesi yuzuye.')
  if (validity.tooShort) {
    const least = control.getAttribute('minlength')
    return l(`At least ${least} characters.`, `Nibura inyuguti ${least}.`)
  }
  return validationMessage
}

/** For fields without a form that would check them: shows the first one that is refused, and answers whether there is one. */
export function showRefused(fields: Element | null | undefined): boolean {
  const refused = fields?.querySelector<HTMLInputElement>('input:invalid')
  refused?.focus()
  refused?.reportValidity()
  return Boolean(refused)
}
