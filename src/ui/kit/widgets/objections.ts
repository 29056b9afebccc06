import type { Text } from '../hooks/text.tsx'

export type FormControl = HTMLInputElement | HTMLSelectElement | HTMLTextAreaElement

/** What a field has against its own content, in the language of the screen. */
export function objectionTo(control: FormControl, l: Text['l']): string {
  const { validity, validationMessage } = control
  const limit = (name: string) => control.getAttribute(name) ?? ''
  if (validity.valueMissing) return l('Fill this in.', 'Uzuza hano.')
  if (validity.badInput) return l('Enter a number.', 'Andika umubare.')
  if (validity.typeMismatch) return l('Enter the full address.', 'Andika aderesi yuzuye.')
  if (validity.tooShort)
    return l(`At least ${limit('minlength')} characters.`, `Nibura inyuguti ${limit('minlength')}.`)
  if (validity.rangeUnderflow) return l(`At least ${limit('min')}.`, `Nibura ${limit('min')}.`)
  if (validity.rangeOverflow) return l(`At most ${limit('max')}.`, `Ntibirenze ${limit('max')}.`)
  if (validity.stepMismatch)
    return limit('step') === '1'
      ? l('Whole numbers only.', 'Umubare wuzuye gusa.')
      : l('Too many decimals.', 'Imibare iri nyuma y’akitso ni myinshi.')
  return validationMessage
}
