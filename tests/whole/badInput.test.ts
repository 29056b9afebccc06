/*
 * Lives through a fortnight and the extra errands with firm.app.call wrapped, so that each sound
 * request is first probed with one member spoiled at a time. What is wrong with an answer goes
 * into one shared list of faults, which assertNoFaults empties and checks at the end of a test.
 * The tests share one firm and must run in this order: the first fills the lists of taken requests
 * and booked barcodes that the next two work from. The last one needs no sound request and goes
 * through the whole access table instead.
 */
import assert from 'node:assert/strict'
import { after, before, test } from 'node:test'
import type { Probe } from '../support/protocol.ts'
import { accessTable } from './accessTable.ts'
import { lists, runErrands } from './badInput/errands.ts'
import { BARCODE, badValues, faultOf, memberAt, pathsIn, replaced } from './badInput/spoiling.ts'
import { runTradeErrands } from './badInput/tradeErrands.ts'
import { type Firm, openFirm } from './fortnight/firm.ts'
import { liveAFortnight } from './fortnight.ts'

/**
 * The arguments are kept whole, token first and input second, so that a request can be made again
 * later with another token.
 */
interface Sent {
  readonly about: string
  readonly group: string
  readonly method: string
  readonly args: readonly unknown[]
}

let firm: Firm
let faults: string[] = []
/** Spoiled requests that were taken all the same. */
const taken: Sent[] = []
/**
 * Operation and path of each figure for which the barcode was accepted and changed a table.
 */
const bookedBarcodes: string[] = []

/**
 * Notes a fault instead of throwing, so that one run brings all of them to light, each with the
 * label of its request.
 */
async function send(probe: Probe, { about, group, method, args }: Sent) {
  const outcome = await firm.app.probe(probe, group, method, ...args)
  const fault = faultOf(outcome)
  if (fault) faults.push(`${about}: ${fault}`)
  return outcome
}

/**
 * The list is replaced before the assertion, so that the faults of one test don't fail the next
 * one too.
 */
function assertNoFaults(): void {
  const found = faults
  faults = []
  assert.deepEqual(found, [])
}

/**
 * The path is joined with commas and the pattern is tied to its end, so the last key decides:
 * "lines,0,quantity" and "unitPriceMinor" are figures. A member whose sound value is true or false
 * is not one, whatever its name.
 */
const isFigure = (input: unknown, path: readonly string[]) =>
  /(amount\w*|price|cost|quantity|qty|stock|cash|float|factor\w*|minor|base|remaining)$/i.test(path.join()) &&
  typeof memberAt(input, path) !== 'boolean'

/**
 * Names such as "customerOrders.create lines.0.quantity". A member is spoiled once in the whole
 * run, however often its operation is called.
 */
const spoiled = new Set<string>()

/** Just before a sound request is made, everything but the one spoiled member fits: the deepest checks are reached. */
async function spoil(group: string, method: string, token: unknown, input: unknown): Promise<void> {
  const nameOf = (path: readonly string[]) => `${group}.${method} ${path.join('.')}`
  const paths = pathsIn(input).filter((path) => !spoiled.has(nameOf(path)))
  // The sound request has to pass first, or a refusal would say nothing about the spoiled member.
  // If it is refused, its paths stay unmarked and get their turn at a later call.
  if (paths.length === 0 || (await firm.app.probe('undo', group, method, token, input)).refusal) return
  for (const path of paths) {
    spoiled.add(nameOf(path))
    for (const [name, value] of Object.entries(badValues)) {
      const sent = { about: `${nameOf(path)} as ${name}`, group, method, args: [token, replaced(input, path, value)] }
      const { refusal, changedTables } = await send('undo', sent)
      // A refusal, or an answer that changed no table, leaves nothing to write again later.
      if (refusal || changedTables.length === 0) continue
      taken.push(sent)
      if (value === BARCODE && isFigure(input, path)) bookedBarcodes.push(nameOf(path))
    }
  }
}

before(async () => {
  // Nothing listens there: no request may leave the computer.
  firm = await openFirm({ cloudOrigin: 'https://127.0.0.1:1' })
})
after(() => firm.app.stop())

test('a request with one bad member is answered, or refused in plain words with nothing written', async () => {
  const { call } = firm.app
  // Requests without an input go straight through. For the others the probes come first, while the
  // state still fits the sound request, and then the real call moves the business on.
  firm.app.call = async (group, method, ...args) => {
    if (args[1] !== undefined) await spoil(group, method, args[0], args[1])
    return call(group, method, ...args)
  }
  await liveAFortnight(firm)
  await runErrands(firm)
  await runTradeErrands(firm)
  // Put back before the assertion, so that the later tests have the plain call even if this one
  // fails.
  firm.app.call = call
  assertNoFaults()
})

test('a barcode is not booked as an amount or a quantity', () => {
  assert.deepEqual(bookedBarcodes, [])
})

test('after all that was taken has been written, every list can be read', async () => {
  const owner = await firm.signIn('owner')
  // Made again with a fresh token of the owner, whoever asked at first. A plain refusal is no
  // fault here, but one that leaves changes is.
  for (const sent of taken) await send('keep', { ...sent, args: [owner, sent.args[1]] })
  // An error is turned into a fault, so that the remaining lists are still read.
  for (const list of lists)
    await firm.ask('owner', list, { from: firm.firstDay }).catch(({ message }) => faults.push(`${list}: ${message}`))
  assertNoFaults()
})

test('every operation stands nonsense', async () => {
  const fields = `id name date from to search page email password serverUrl format reason items lines rows amount kind
    productId saleId tenderId orderId quotationId userId transferId reviewId content html base64 fileName`.split(/\s+/)
  // The owner's token serves every rule but "SH", which leaves the owner out; there a salesperson
  // has to ask.
  const tokens = { owner: await firm.signIn('owner'), staff: await firm.signIn('grace') }
  for (const { group, method, name, needs } of accessTable) {
    // These take any input, and would end the session or the process.
    if (name === 'auth.logout' || name === 'workspace.create') continue
    // Operations for anybody get no token, so their input moves up to the first place.
    const token = needs[0] === 'anybody' ? [] : [needs[0] === 'SH' ? tokens.staff : tokens.owner]
    for (const [about, value] of Object.entries(badValues)) {
      // One bad value stands in all the fields at once, so that whichever of them an operation
      // reads, it meets the value.
      const input = Object.fromEntries(fields.map((field) => [field, value]))
      await send('keep', { about: `${name} with ${about}`, group, method, args: [...token, input] })
    }
    // Here the input is no record at all. The word is also the name of a member that plain objects
    // inherit, so a careless lookup by it would find something.
    await send('keep', { about: `${name} with a bare text`, group, method, args: [...token, 'constructor'] })
  }
  assertNoFaults()
})
