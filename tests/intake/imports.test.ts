/*
 * Sends whole requirement imports to a shop opened once for all tests here, and checks the
 * answers, the refusals and what stays in the database and on disk. A request starts in newImport,
 * which makes a tender for it, and goes out through send as the owner or as another member of
 * staff. Tenders, stored files and the tender policy outlive the test that made them, so the order
 * of the tests matters, and refusals are checked against a snapshot from everything instead of
 * fixed totals.
 */
import assert from 'node:assert/strict'
import { globSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { after, before, test } from 'node:test'
import { parseTenderImportTextV24 } from '../../src/shared/intake/parse.ts'
import { tenderImportPayloadV24 } from '../../src/shared/intake/rows.ts'
import { openShop, refuses, type TestShop } from '../support/business.ts'
import { temporaryFolder } from '../support/folder.ts'
import { fixture, fixturePath, upload } from '../support/intake.ts'

let shop: TestShop
let seller: string

before(async () => {
  shop = await openShop({ setup: { businessSubcategory: 'Tenders' } })
  seller = await shop.staff('salesperson', 'eric')
})
after(() => shop.stop())

const rows = tenderImportPayloadV24(parseTenderImportTextV24(readFileSync(fixturePath('table.csv'), 'utf8')).rows, 0)

/** An import of the five rows into a new tender. */
async function newImport(changes: object = {}) {
  const { id } = await shop.asOwner('tenders', 'create', { title: 'Office supplies', procuringEntity: 'District' })
  // A new tender is at revision 1, which the request must name. The id of the import comes from
  // the tender's, so imports into two tenders never share one.
  return { tenderId: id, expectedRevision: 1, importId: `import-of-${id}`, rows, ...changes }
}
const send = (request: object, token = shop.owner) => shop.call('tenders', 'importRequirements', token, request)
const storedFiles = () => globSync(join(shop.folder, '**/tender-originals/*/*'))
const tables = ['tender_lines', 'v24_tender_intake_rows', 'v24_tender_originals', 'audit_logs', 'v2_sync_outbox']
/**
 * The revisions are read along with the counts, because a change to a tender that adds no row
 * would leave every count as it was.
 */
const everything = () => [
  storedFiles(),
  shop.sql('SELECT revision FROM tenders'),
  ...tables.map((table) => shop.sql(`SELECT COUNT(*) FROM ${table}`)),
]

test('five rows become five lines to buy, in one event, and only once', async () => {
  const request = await newImport({ sourceDocument: fixture('table.csv') })
  const tender = await send(request)
  assert.deepEqual(
    [tender.quotedGrossMinor, tender.revision, tender.requirements.length, tender.intakeReplayed],
    [2_719_750, 7, 5, false],
  )
  assert.deepEqual(tender.intakeEvidence[4], {
    lineId: tender.lines[4].id,
    sourceRow: 6,
    sourcePage: null,
    sourceTable: null,
    priceUnreviewed: false,
    sourceColumns: [],
    description: 'Cleaning liquid',
    specification: '',
  })
  const published = "SELECT payload_json ->> 'revision' AS n FROM v2_sync_outbox WHERE event_type = 'tender.snapshot'"
  // The import takes the tender from 1 to 7, and no snapshot of 2 to 6 goes out. The query reads
  // the whole outbox, so this test must come before any other that makes a tender.
  assert.deepEqual(shop.sql(`${published} ORDER BY rowid`), [{ n: 1 }, { n: 7 }])

  const before = everything()
  // The request still expects revision 1 while the tender is at 7. It passes as a replay because
  // of its import id; under another id the same revision is refused below.
  assert.deepEqual(await send(request), { ...tender, intakeReplayed: true })
  for (const [changes, token] of [[{ rows: rows.slice(1) }], [{ sourceDocument: undefined }], [{}, seller]] as const)
    await refuses(send({ ...request, ...changes }, token), 'Import replay content or actor mismatch')
  await refuses(send({ ...request, importId: 'another-one' }), 'Tender revision conflict; reload before importing')
  assert.deepEqual(everything(), before)
})

test('an import that fails leaves no line, row or file, and takes no earlier file away', async () => {
  const kept = upload('kept.txt', 'Kept before')
  // Stores the kept file through an import of its own. The second case below then fails with the
  // same content attached, and undoing it must not take this file.
  await send(await newImport({ rows: [], sourceDocument: kept }))
  const request = await newImport({ sourceDocument: upload('new.txt', 'Never kept') })
  // The odd row goes behind five good ones. In tooLarge, a quantity of a billion and the largest
  // exact integer as a price each pass alone, but their product is about 9 × 10^24.
  const withRow = (changes: object) => ({ rows: [...rows, { ...rows[0], ...changes }] })
  // This one passes every check of the import, and fails only when its line is priced.
  const tooLarge = withRow({ quantity: 1_000_000_000, quotedUnitPriceMinor: Number.MAX_SAFE_INTEGER })
  const cases: [changes: object, message: string | RegExp][] = [
    [tooLarge, /large|safe|range/],
    [{ ...tooLarge, sourceDocument: kept }, /large|safe|range/],
    [{ rows: Array(501).fill(rows[0]) }, 'Import at most 500 reviewed requirements'],
    [{ importId: 'short' }, 'Invalid import identity or revision'],
    [{ rows: [], sourceDocument: null }, 'Add reviewed requirements or an original document'],
    [{ sourceDocument: { ...kept, sha256: '' } }, 'Attachment hash mismatch'],
    [withRow({ unit: ' ' }), 'Requirement description, specification and unit must be reviewed'],
    [withRow({ quantity: 0.0000001 }), 'Requirement quantity must be positive with at most six decimals'],
    [withRow({ quotedUnitPriceMinor: undefined }), 'Invalid reviewed price'],
    [withRow({ sourceRow: 0 }), 'Invalid source row'],
    [withRow({ fulfilmentMode: 'from_stock' }), 'Choose physical item or service fulfilment'],
  ]
  const before = everything()
  // One tender, import id and revision serve for all cases, which works only as long as no failure
  // is recorded as an import.
  for (const [changes, message] of cases) await refuses(send({ ...request, ...changes }), message)
  assert.deepEqual(everything(), before)

  // Passing on the new revision leaves the status as the only reason to refuse.
  const { revision } = await shop.asOwner('tenders', 'setStatus', { tenderId: request.tenderId, status: 'cancelled' })
  await refuses(send({ ...request, expectedRevision: revision }), /only be imported into a draft tender/)
})

test('the original comes back byte for byte, to its importer and the owner alone, and never altered', async () => {
  const sourceDocument = fixture('table.pdf')
  const { id: tenderId, originalDocuments } = await send(await newImport({ sourceDocument }), seller)
  const save = (token: string) =>
    shop.call('tenders', 'exportOriginal', token, { tenderId, attachmentId: originalDocuments[0].id })
  const path = join(temporaryFolder(), 'copy')
  shop.platform.chooseFile(path)
  for (const token of [seller, shop.owner]) assert.deepEqual(await save(token), { canceled: false, path })
  assert.equal(readFileSync(path, 'base64'), sourceDocument.contentBase64)
  if (process.platform !== 'win32') assert.equal(statSync(path).mode & 0o777, 0o600)

  const colleague = await shop.staff('salesperson', 'diane')
  const seen = await shop.call('tenders', 'get', colleague, { tenderId })
  assert.deepEqual(
    [seen.originalDocuments, Object.keys(seen.intakeEvidence[0])],
    [[], ['lineId', 'sourceRow', 'sourcePage', 'sourceTable', 'priceUnreviewed']],
  )
  await refuses(save(colleague), 'Original attachment not found for this tender or actor')

  const file = storedFiles().find((name) => name.endsWith('.pdf')) ?? assert.fail('Not stored')
  // Only the first byte changes and the length stays, so it takes the hash to notice.
  writeFileSync(file, readFileSync(file).fill('X', 0, 1))
  await refuses(save(shop.owner), 'Original attachment hash integrity check failed')
})

test('who may not price imports unpriced rows only', async () => {
  const { policy } = await shop.asOwner('tenderPolicy', 'get')
  const salesperson = { ...policy.salesperson, price: false }
  // The policy stays changed in the shared shop. The seller's priced import in the test above
  // would be refused after it.
  await shop.asOwner('tenderPolicy', 'save', { ...policy, expectedRevision: policy.revision, salesperson })
  const request = await newImport()
  await refuses(send(request, seller), 'Owner Tender permission required: price')
  const service = { ...rows[0], quotedUnitPriceMinor: null, fulfilmentMode: 'service_non_stock' }
  // The unpriced line is stored with 0, so priceUnreviewed is what tells it from a line priced at
  // nothing.
  const { lines, requirements, intakeEvidence } = await send({ ...request, rows: [service] }, seller)
  assert.deepEqual(
    [lines[0].lineKind, lines[0].quotedUnitPriceMinor, requirements, intakeEvidence[0].priceUnreviewed],
    ['service', 0, [], true],
  )
})
