/*
 * Follows the buying of goods for an order: quantities are assigned to employees, who report
 * progress, and warehouse receipts are then linked until an assignment is covered. Two limits hold
 * at once, as a link may exceed neither what the assignment still lacks nor what the receipt has
 * left. Ids such as assignment 2 follow from the order of the calls before.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { refuses } from '../support/business.ts'
import { from, openOrderingFirm } from '../support/customerOrders.ts'

test('an employee reports on their assignment, which is received when its parts add up', async () => {
  const { shop, ordered, ask, product, paperLine, supplierId, eric, grace } = await openOrderingFirm()
  const rice = await product('Rice', { unit: 'kg', costPrice: 900, sellingPrice: 1200 })
  const po = await ordered({ lines: [{ ...paperLine, productId: rice, quantity: 1 }] })
  const assigned = await po.assign(0.8, { requestId: 'a', supplierId })
  assert.deepEqual(await po.assign(0.8, { requestId: 'a', supplierId }), assigned)
  assert.partialDeepStrictEqual(assigned.assignments, [
    { assignedUserName: 'eric', supplierName: 'Lake Paper', status: 'needed' },
  ])
  await refuses(po.assign(0.2, { requestId: 'a' }), 'Assignment replay differs')
  // Of 1 kg, 0.2 is left to assign. In floating point 1 - 0.8 falls just short of 0.2, which must
  // still pass in the next call.
  await refuses(po.assign(0.200001), 'Sourcing quantity exceeds the PO quantity not yet assigned')
  await po.assign(0.2, { assignedUserId: 1 })

  const progress = { orderId: po.orderId, requestId: 'u', status: 'ordered', reference: 'Q-7', notes: 'By phone' }
  const report = (assignmentId: number) => ask('updateSourcing', { ...progress, assignmentId }, eric)
  await refuses(report(2), 'Only the assigned employee or Owner can report sourcing')
  // The report names no supplier, and the assignment then shows none, though it began with one.
  assert.partialDeepStrictEqual((await report(1)).assignments[0], { status: 'ordered', supplierName: null })

  const items = [rice, paperLine.productId].map((productId) => ({ productId, quantity: 5, unitCost: '900' }))
  await shop.asOwner('control', 'createReceipt', { supplierId, items })
  // Receipt item 2 is the paper, while the order asks for rice.
  await refuses(po.linkReceipt(0.1, { receiptItemId: 2 }), /^Choose a posted warehouse receipt/)
  // In floating point 0.7 + 0.1 is 0.7999999999999999, so the comparison with 0.8 has to allow for
  // rounding, or the assignment would stay part_received.
  assert.equal((await po.linkReceipt(0.7, {}, eric)).assignments[0].status, 'part_received')
  assert.equal((await po.linkReceipt(0.1, {}, eric)).assignments[0].status, 'received')
  await refuses(po.linkReceipt(0.000001), 'Receipt quantity exceeds unreceived assigned quantity')

  const choices = async (token: string) => {
    const { staff, suppliers, receiptItems } = await po.read('sourcing', token)
    return [staff.length, suppliers.length, receiptItems.length]
  }
  assert.deepEqual(await Promise.all([shop.owner, eric, grace].map(choices)), [
    [3, 1, 1],
    [0, 1, 1],
    [0, 0, 0],
  ])
  // The right to source shows Grace the suppliers but not the receipts. Linking, dispatching and
  // taking back still need inventory authority.
  const { policy } = await shop.asOwner('tenderPolicy', 'get')
  const salesperson = { ...policy.salesperson, source: true }
  await shop.asOwner('tenderPolicy', 'save', { ...policy, salesperson, expectedRevision: policy.revision })
  assert.deepEqual(await choices(grace), [0, 1, 0])
  await refuses(po.linkReceipt(0.1, {}, grace), 'Inventory authority is required for receipt allocation')
  await refuses(po.dispatch(0.1, {}, grace), 'Warehouse dispatch requires Inventory authority')
  await refuses(po.takeBack(0.1, {}, grace), 'Inventory or Owner authority is required')
})

test('a tender and its orders share a supplier’s delivery, and no piece is given twice', async () => {
  const { shop, ordered, wonTender, paper, supplierId } = await openOrderingFirm()
  const won = await wonTender({ fulfilmentMode: 'buy_for_tender', quantity: 6, unit: 'Reams' })
  const ofTender = from('tender', won, won.lines[0].id, 10)
  const [first, second, direct] = [await ordered(ofTender), await ordered(ofTender), await ordered()]
  for (const { assign } of [first, second, direct]) await assign(10)
  // Six of the ten are bound to the tender's requirement, so four are free. The direct order
  // cannot have five, while the tender's own order gets eight: the six and two of the free ones.
  const item = { productId: paper, quantity: 10, unitCost: '3000', tenderRequirementId: won.requirements[0].id }
  await shop.asOwner('control', 'createReceipt', { supplierId, items: [item] })

  const taken = 'Receipt quantity is already allocated to another PO or Tender'
  await refuses(direct.linkReceipt(5, { assignmentId: 3 }), taken)
  const linked = await first.linkReceipt(8, { requestId: 'l' })
  assert.deepEqual(await first.linkReceipt(8, { requestId: 'l' }), linked)
  assert.partialDeepStrictEqual(linked.assignments[0].receipts, [
    { allocationKind: 'tender_trace', quantity: 6 },
    { allocationKind: 'independent', quantity: 2 },
  ])
  // Assignment ids run across orders, and the one used by default belongs to the first. Two of the
  // ten papers are left, so three fail and two pass.
  await refuses(second.linkReceipt(1), 'Assignment does not belong to this PO')
  await refuses(second.linkReceipt(3, { assignmentId: 2 }), taken)
  await second.linkReceipt(2, { assignmentId: 2 })
})
