/*
 * Checks that money events carry a proof of who caused them once the cloud's staff packages demand
 * it, and that such events are refused when no proof can be made. One desktop sells, voids,
 * corrects and takes payments; the MACs in the cloud's journal are then recomputed from the
 * cloud's own keys. After that the desktop goes offline for long and gets packages with other
 * policies. The steps build on each other: sale ids, stock and the proof count all depend on their
 * order.
 */
import assert from 'node:assert/strict'
import { createHmac } from 'node:crypto'
import { test } from 'node:test'
import { password, refuses } from '../../support/business.ts'
import { openSharedShop, renewPackages, signInAt } from '../../support/cloud/sharedShop.ts'

test('money moves only under the proof of who moved it, once the cloud asks for that', async () => {
  const { cloud, desktop, soda, sellSoda, later, stop } = await openSharedShop()
  // The policy must be set before the packages are renewed, and the desktop learns of it only
  // through the sync at the end.
  async function renewWith(proofs: typeof cloud.staff.proofs): Promise<void> {
    cloud.staff.proofs = proofs
    renewPackages(cloud)
    later(2)
    await desktop.runJob('sync')
  }
  const proofCount = () => desktop.sql('SELECT COUNT(*) AS n FROM financial_actor_proofs_v24')[0].n
  await renewWith({ policy: true, material: true })
  await sellSoda(await signInAt(desktop, 'till'), 2)
  // One sale makes two proofs, one for the sale and one for its payment.
  assert.equal(proofCount(), 2)
  // Voiding asks for the owner's password again. A wrong one must leave the sale standing, or the
  // second call would have nothing to void.
  const voidSale = (password: string) =>
    desktop.asOwner('control', 'voidSale', { saleId: 1, reason: 'Rung twice', password })
  await refuses(voidSale('a guess'), 'Invalid username or password')
  await voidSale(password)
  const rent = { categoryId: 1, amount: 900, paymentMethod: 'cash' }
  const { id: twice } = await desktop.asOwner('finance', 'createExpense', rent)
  const voidExpense = (password: string) =>
    desktop.asOwner('finance', 'voidExpense', { id: twice, reason: 'Entered twice', password })
  await refuses(voidExpense('a guess'), 'Invalid username or password')
  await voidExpense(password)
  const { id } = await desktop.asOwner('finance', 'createExpense', rent)
  // Changing a posted expense reverses the old entry, so it reaches the journal as
  // expense.reversed with 'Correction · ' before the reason.
  await desktop.asOwner('finance', 'updateExpense', { ...rent, id, amount: 800, reason: 'Mistyped' })
  desktop.sql('UPDATE business_settings SET debts_enabled = 1')
  const items = [{ productId: soda, quantity: 1 }]
  await desktop.asOwner('sales', 'complete', { items, customerCredit: true, creditCustomerName: 'Jean', payments: [] })
  await desktop.call('credit', 'recordPayment', await signInAt(desktop, 'till'), { saleId: 2, amount: 200 })
  await desktop.call('control', 'createReceipt', await signInAt(desktop, 'stock'), {
    supplierId: (await desktop.asOwner('suppliers', 'create', { name: 'Lake Farms' })).id,
    items: [{ productId: soda, quantity: 1, unitCost: '300' }],
    paymentMode: 'debt',
    initialPaymentAmount: '100',
  })

  // Restarting before the sync shows that proofs are stored with their events and do not depend on
  // the running process.
  await desktop.restart()
  await desktop.runJob('sync')
  const proven = cloud.journal.filter(({ actor_proof }) => actor_proof)
  for (const { actor_proof: proof, ...event } of proven) {
    // The signed text must equal the event's JSON exactly, key order included, once the proof
    // itself is taken off.
    assert.equal(proof.body, JSON.stringify(event))
    // The separator is a backslash and an n, two characters, not a line break. Without an approval
    // the MAC covers the body alone.
    const signed = [proof.body, proof.approval_body].filter(Boolean).join(String.raw`\n`)
    const key = cloud.staff.eventKeys.get(event.actor_id) ?? ''
    assert.equal(proof.mac, createHmac('sha256', key).update(signed).digest('base64url'))
  }
  const approved = proven.map((event) => [event.event_type, JSON.parse(event.actor_proof.approval_body ?? '{}').reason])
  // fromEntries keeps the last event of a type, so the voided expense is hidden behind the later
  // correction and is checked separately below.
  assert.deepEqual(Object.fromEntries(approved), {
    'sale.posted': undefined,
    'sale_payment.posted': undefined,
    'receivable.payment_posted': undefined,
    'payable.payment_posted': undefined,
    'sale.void_posted': 'Rung twice',
    'expense.reversed': 'Correction · Mistyped',
  })
  assert.ok(approved.some(([type, reason]) => type === 'expense.reversed' && reason === 'Entered twice'))
  // The database itself guards the status: even direct SQL fails outside a signed-in request.
  const byNobody = () => desktop.sql("UPDATE expenses SET status = 'voided' WHERE status = 'posted'")
  assert.throws(byNobody, { message: 'Financial event requires authenticated request authority' })

  later(25 * 60)
  cloud.cutOff.add(desktop.deviceId)
  await refuses(sellSoda(await signInAt(desktop, 'till')), 'Financial event actor authority mismatch')
  // The refused sale took nothing: 24 - 2 + 2 - 1 + 1 is still 24 after the sale, its void, the
  // credit sale and the receipt.
  assert.deepEqual(desktop.sql('SELECT stock_quantity AS stock FROM products'), [{ stock: 24 }])
  cloud.cutOff.clear()

  // A missing policy is not read as "no proofs needed". After proofs have been demanded, only an
  // explicit false lets sales go on without them.
  for (const [policy, refusal] of [
    [true, 'Financial actor authority requires protected credentials'],
    [undefined, 'Financial actor authority requires an explicit signed transition'],
  ] as const) {
    await renewWith({ policy, material: false })
    await refuses(sellSoda(await signInAt(desktop, 'till')), refusal)
  }
  await renewWith({ policy: false, material: false })
  await sellSoda(await signInAt(desktop, 'till'))
  // Neither the refused sales nor the last one added a proof, and the proofs stored here are as
  // many as those in the journal.
  assert.equal(proofCount(), proven.length)
  await stop()
})
