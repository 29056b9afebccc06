/*
 * Takes a configuration document that a desktop really published, spoils it in one place per case,
 * and expects the validator to throw the exact message for that place. Desktop and cloud are
 * stopped before the cases run, because from then on the recorded JSON text is enough. The last
 * step drops an optional part and expects no error.
 */
import assert from 'node:assert/strict'
import { randomUUID } from 'node:crypto'
import { test } from 'node:test'
import { validate } from '../../src/connected/configuration/check.ts'
import { openShop } from '../support/business.ts'
import { connect } from '../support/cloud/desktops.ts'
import type { Json } from '../support/cloud/model.ts'

test('a document is refused for the first rule that it breaks', async () => {
  const { cloud, desktop } = await connect(await openShop())
  await desktop.asOwner('syncV201', 'publishConfiguration')
  await Promise.all([desktop.stop(), cloud.stop()])
  // Parses the recorded text anew on each call, so what one case spoils can't reach the next. The
  // change edits the copy in place and its own result is ignored, which lets a bare delete or push
  // serve as a whole case.
  function changed(change: (document: Json) => unknown): Json {
    const document = JSON.parse(cloud.configurations[0] ?? '')
    change(document)
    return document
  }
  const id = randomUUID()
  const grant = { staffId: id, approvedBy: id, productAssign: true, bulkAssign: true, revision: 1 }
  const assignment = { scope: 'business', scope_id: 0, group_id: id, revision: 1 }
  const set = Object.assign
  // Each tail completes "Business configuration …". The duplicates are disguised: " DRINKS" for
  // Drinks under a new id would still clash by name, and scope_id '0' counts as the same scope as
  // 0. The copied currency has isBase false, so that its repeated code is what gets refused.
  const cases: [tail: string, change: (document: Json) => unknown][] = [
    ['schema is invalid', ({ profile }) => set(profile, { 'id = 2; --': 1 })],
    ['schema is invalid', ({ tenderPolicy }) => delete tenderPolicy.salesperson.price],
    ['is too large', ({ expensePolicy }) => set(expensePolicy, { methods_json: 'x'.repeat(1_800_000) })],
    ['profile field is invalid', ({ profile }) => set(profile, { debts_enabled: true })],
    ['profile field is too large', ({ profile }) => set(profile, { address: 'x'.repeat(2001) })],
    [
      'logo must be a bounded image',
      ({ profile }) => set(profile, { business_logo_data_url: 'https://example.com/a' }),
    ],
    ['profile mode is invalid', ({ profile }) => set(profile, { language: 'fr' })],
    ['currencies are invalid', ({ currencies }) => currencies.push({ ...currencies[0], code: 'KES', isBase: true })],
    ['duplicate currency codes are invalid', ({ currencies }) => currencies.push({ ...currencies[0], isBase: false })],
    ['currency is invalid', ({ currencies }) => set(currencies[0], { decimalPrecision: 7 })],
    ['expense mode is invalid', ({ expensePolicy }) => set(expensePolicy, { mode: 'free' })],
    ['expense category is invalid', ({ expenseCategories }) => set(expenseCategories[0], { name: ' ' })],
    [
      'duplicate expense category identity or name',
      ({ expenseCategories: list }) => list.push({ id, name: ` ${list[0].name.toUpperCase()}`, is_active: 1 }),
    ],
    ['Tender policy is invalid', ({ tenderPolicy }) => set(tenderPolicy, { enabled: 1 })],
    ['tax delegations are invalid', (document) => set(document, { taxDelegations: null })],
    ['tax delegation is invalid', ({ taxDelegations }) => taxDelegations.push({ ...grant, productAssign: false })],
    ['tax record is invalid', ({ tax }) => tax.v24_tax_assignments.push({ ...assignment, group_id: {} })],
    [
      'duplicate v24_tax_assignments tax identity',
      ({ tax }) => tax.v24_tax_assignments.push(assignment, { ...assignment, scope_id: '0' }),
    ],
  ]
  for (const [tail, change] of cases)
    assert.throws(() => validate(changed(change)), { message: `Business configuration ${tail}` })
  // A missing taxDelegations passes, while null in its place is refused above: the part may be
  // absent but not of a wrong type.
  validate(changed((document) => delete document.taxDelegations))
})
