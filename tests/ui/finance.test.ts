/*
 * Checks that typed amounts become whole minor units without rounding, and that doubtful input is
 * refused.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { parseExactMinorAmount } from '../../src/ui/backoffice/finance/forms.ts'

test('an advance is typed exactly or not at all', () => {
  const read: [typed: string, precision: number, minor: number][] = [
    ['12.5', 2, 1250],
    [' 7 ', 2, 700],
    ['9007199254740991', 0, Number.MAX_SAFE_INTEGER],
  ]
  for (const [typed, precision, minor] of read) assert.equal(parseExactMinorAmount(typed, precision), minor)
  for (const typed of ['12.345', '1,000', '.5', '-5'])
    assert.throws(() => parseExactMinorAmount(typed, 2), /at most 2 decimals/, typed)
  // At two decimals the second amount is 9007199254740992 minor units, one more than the largest
  // integer a number holds exactly.
  for (const typed of ['0.00', '90071992547409.92'])
    assert.throws(() => parseExactMinorAmount(typed, 2), /valid positive amount/, typed)
})
