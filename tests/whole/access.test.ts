/*
 * Calls the operations of a test shop as owner, salesperson and housekeeper, and checks that each
 * is turned away for the reason the access table predicts. The prediction takes the first unmet
 * need of an entry; the actual reason is recognised by the beginning of the error message. Each
 * test first brings the shop into a state, by SQL or through the owner, and then names the
 * switches and rights that should hold in it. Those lists are written by hand and have to change
 * together with the setup.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { registry } from '../../src/app/operations.ts'
import { tenderStaffRights } from '../../src/shared/tenders/access.ts'
import { openShop, type TestShop } from '../support/business.ts'
import { accessTable } from './accessTable.ts'

/** What a caller is told who lacks a need of the table. */
const refusals: Record<string, string> = {
  role: 'Access denied',
  menu: 'Menu is not enabled for the current business mode',
  debts: 'Debts / Amadeni are disabled by the Owner in Settings',
  quotations: 'Quotations are not enabled for this business profile',
  newQuotations: 'New quotations are not enabled for this business profile',
  tenders: 'Tenders are not enabled for this business profile',
  newTenders: 'New tenders are not enabled for this business profile',
  tenderModule: 'Tender module is disabled by Owner Settings',
  intake: 'Quotation access denied',
  password: 'Owner password is incorrect',
  localTax: 'Structured product tax policies are local-only',
  taxOfProducts: 'Owner product-tax delegation required',
  taxInBulk: 'Owner bulk-tax delegation required',
}
const ownersRights = ['view', 'draft', 'source', 'price', 'captureCustomerPo', 'financial', 'cost']
// Without these entries a refusal for a missing right would go unrecognised and count as passed.
// Messages are matched by their beginning, so no text here may be the beginning of another.
for (const right of ownersRights) refusals[right] = `Owner Tender permission required: ${right}`

const switches = ['menu', 'debts', 'quotations', 'newQuotations', 'tenders', 'newTenders', 'tenderModule', 'localTax']
/**
 * Takes the switches that are off and gives those that are on, as compare expects them.
 */
const allBut = (...off: string[]) => switches.filter((name) => !off.includes(name))

/** The first need that the caller doesn't meet. */
function firstLack(needs: readonly string[], role: string, has: readonly string[]): string | undefined {
  // The order of the needs matters, since only the first one unmet is reported.
  for (const need of needs) {
    // A need made of these letters lists the roles let in: OS admits owner and salesperson, and H
    // lacks the role.
    if (/^[OSH]+$/.test(need)) {
      if (!need.includes(role)) return 'role'
    } else if (need === 'intake') {
      // Intake is open by either of two ways. Tenders with one of these rights suffice; otherwise
      // quotations must be on, and even then the housekeeper is refused.
      const forTenders = has.includes('tenders') && (has.includes('draft') || has.includes('captureCustomerPo'))
      if (!forTenders) return firstLack(['quotations'], role, has) ?? (role === 'H' ? need : undefined)
    } else if (ownersRights.includes(need) && !has.includes('tenderModule')) return 'tenderModule'
    else if (!has.includes(need)) return need
  }
  return undefined
}

/** Sound as far as anything is read before the checks; the password is wrong. */
const input = {
  format: 'xlsx',
  scope: 'product',
  password: 'not the one',
  reason: 'A mistake',
  name: 'Quillmart_Backup_1.db',
}

async function openFirm(setup: Record<string, unknown>) {
  const shop = await openShop({ setup })
  // The order of these calls matters: the housekeeper is created last and is the user 3 to whom
  // taxes are delegated below.
  const tokens = { O: shop.owner, S: await shop.staff('salesperson'), H: await shop.staff('housekeeper') }

  /** Calls everything as each role, and compares why it was turned away. Refusals of the input itself don't count. */
  async function compare(about: string, on: string[], rights: { S: string[]; H: string[] }) {
    // Mismatches are collected, so one run shows them all.
    const wrong: string[] = []
    for (const [role, token] of Object.entries(tokens)) {
      // The owner holds all rights whatever the policy says, so callers pass them for the staff
      // only.
      const own = role === 'O' ? [...ownersRights, 'taxOfProducts', 'taxInBulk'] : rights[role as 'S' | 'H']
      for (const { group, method, name, needs } of accessTable) {
        // These two would end the caller's session and the state under test.
        if (needs[0] === 'anybody' || name === 'auth.logout' || (name === 'syncV201.forgetLocal' && role === 'O'))
          continue
        const said = await shop.call(group, method, token, input).then(
          () => '',
          (error: Error) => error.message,
        )
        // An error that matches no refusal comes from the input or the state. It leaves this
        // undefined, which equals the expectation of a caller who may pass.
        const lack = Object.entries(refusals).find(([, text]) => said.startsWith(text))?.[0]
        const expected = firstLack(needs, role, [...on, ...own])
        if (lack !== expected || said.startsWith('Session expired'))
          wrong.push(`${name} as ${role}: expected ${expected ?? 'to pass'}, got "${said}"`)
      }
    }
    assert.deepEqual(wrong, [], about)
  }
  return { shop, compare }
}

async function savePolicy(shop: TestShop, changes: object) {
  // Read afresh before each save, because the save has to name the revision it builds on.
  const { policy } = await shop.asOwner('tenderPolicy', 'get')
  await shop.asOwner('tenderPolicy', 'save', { ...policy, expectedRevision: policy.revision, ...changes })
}

/**
 * Names all the rights, the others as false, so a save also withdraws what was granted before.
 */
const only = (...granted: string[]) =>
  Object.fromEntries(tenderStaffRights.map((right) => [right, granted.includes(right)]))

/**
 * What the staff may do before any policy has been saved.
 */
const usualRights = { S: ['view', 'draft', 'price', 'captureCustomerPo', 'financial'], H: ['view', 'source'] }

test('the bridge offers the operations of the table and no others', () => {
  // Sorted lists are compared in full, so an operation missing on either side fails, as does one
  // open to anybody on one side only.
  const offered = Object.entries(registry).flatMap(([group, methods]) =>
    Object.entries(methods).map(([method, { access }]) => `${group}.${method}${access ? '' : ' (anybody)'}`),
  )
  const listed = accessTable.map(({ name, needs }) => `${name}${needs[0] === 'anybody' ? ' (anybody)' : ''}`)
  assert.deepEqual(offered.sort(), listed.sort())
})

test('with every switch on, roles and granted rights decide', async () => {
  const { shop, compare } = await openFirm({ businessType: 'hybrid', businessSubcategory: 'Tenders and quotations' })
  shop.sql('UPDATE business_settings SET debts_enabled = 1')
  await compare('as set up', switches, usualRights)

  // Price and financial have no effect without view, so the salesperson ends with nothing. Manage
  // alone brings the housekeeper view and draft.
  await savePolicy(shop, { salesperson: only('price', 'financial'), inventoryManager: only('manage') })
  await shop.asOwner('taxPolicy', 'delegate', { userId: 3, productAssign: true, bulkAssign: false })
  await compare('rights that need another', switches, { S: [], H: ['view', 'draft', 'taxOfProducts'] })

  // Source and captureCustomerPo each bring view with them. The second delegation changes an
  // existing one and so has to name its revision.
  await savePolicy(shop, { salesperson: only('source'), inventoryManager: only('captureCustomerPo') })
  await shop.asOwner('taxPolicy', 'delegate', { userId: 3, productAssign: true, bulkAssign: true, expectedRevision: 1 })
  const H = ['view', 'captureCustomerPo', 'taxOfProducts', 'taxInBulk']
  await compare('rights that stand alone', switches, { S: ['view', 'source'], H })
  await shop.stop()
})

test('a switch that is off turns away the owner too', async () => {
  const { shop, compare } = await openFirm({})
  await compare('a plain shop', ['tenderModule', 'localTax'], usualRights)

  // Tenders and quotations must be on while the records are created. After the change to Furniture
  // those records keep both open, but new ones are refused.
  shop.sql("UPDATE business_settings SET business_subcategory = 'Tenders and quotations'")
  await shop.asOwner('tenders', 'create', { title: 'Desks', procuringEntity: 'School' })
  const { id: customerId } = await shop.asOwner('customers', 'create', { name: 'School' })
  const { id: productId } = await shop.asOwner('products', 'create', { name: 'Desk', sellingPrice: 9000 })
  await shop.asOwner('quotations', 'create', { customerId, lines: [{ productId, quantity: 1 }] })
  shop.sql("UPDATE business_settings SET business_subcategory = 'Furniture', debts_enabled = 1")
  await compare('a firm that only keeps its records', allBut('menu', 'newQuotations', 'newTenders'), usualRights)

  // The disabled policy closes tenders although a record exists, and the enrolment row ends the
  // local-only tax policies.
  await savePolicy(shop, { enabled: false })
  shop.sql("INSERT OR REPLACE INTO v2_sync_enrollment (id, enrolled_at) VALUES (1, '2026-01-01')")
  await compare('tenders switched off, on a connected desktop', ['debts', 'quotations'], usualRights)
  await shop.stop()
})
