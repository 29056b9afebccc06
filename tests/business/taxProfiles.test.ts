/*
 * The first test drives tax profiles through the calls of a shop: what a new shop has, how saving
 * one moves the default, and which input is refused. The second puts rows straight into a database
 * in memory and asks which profile applies on a date, so the choice is tested apart from saving.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { chain } from '../../src/app/migrations.ts'
import { resolveCommercialTaxProfileV24 } from '../../src/business/tax/taxProfiles.ts'
import { openDatabase } from '../../src/db/open.ts'
import { run } from '../../src/db/sql.ts'
import { openShop, refuses } from '../support/business.ts'

// The first profile is dated by the local day, a saved one by the UTC day: at this zone's noon they are the same.
process.env.TZ = 'Africa/Kigali'

test('a business always has a flat tax to fall back on', async () => {
  const shop = await openShop({ now: new Date('2026-05-15T12:00:00Z') })
  after(() => shop.stop())
  const seller = await shop.staff('salesperson')
  const save = (profile: object) => shop.asOwner('tenders', 'saveTaxProfile', profile)
  // A row reads name, rate in hundredths of a percent, then the default and active flags run
  // together: 'VAT 1650 11' is 16.5 %, default and active.
  const list = async () =>
    (await shop.call('tenders', 'taxProfiles', seller)).map(
      (profile: { name: string; rateBps: number; isDefault: number; isActive: number }) =>
        `${profile.name} ${profile.rateBps} ${profile.isDefault}${profile.isActive}`,
    )
  assert.deepEqual(await list(), ['No tax 0 11'])
  const vat = await save({ name: ' VAT ', ratePercent: '16.5', isDefault: true })
  assert.deepEqual([vat.name, vat.rateBps, vat.priceMode, vat.effectiveFrom], ['VAT', 1650, 'exclusive', '2026-05-15'])
  assert.deepEqual(await list(), ['VAT 1650 11', 'No tax 0 01'])
  // This save leaves out isDefault, so VAT loses the flag and a further 'No tax' row appears
  // beside the old one. The rate of 0.005 % is half a basis point and becomes 1.
  await save({ id: vat.id, name: 'VAT', ratePercent: 0.005 })
  assert.deepEqual(await list(), ['No tax 0 11', 'VAT 1 01', 'No tax 0 01'])

  const cases: [changes: object, message: string][] = [
    [{ name: 'x'.repeat(101) }, 'Tax profile name is required'],
    [{ ratePercent: undefined }, 'Tax rate must be between 0 and 100'],
    [{ ratePercent: 100.01 }, 'Tax rate must be between 0 and 100'],
    [{ priceMode: 'both' }, 'Invalid tax price mode'],
    [{ effectiveFrom: '1.5.2026' }, 'Date must use YYYY-MM-DD'],
    [{ effectiveFrom: '2026-05-02', effectiveTo: '2026-05-01' }, 'Tax end date cannot be before start date'],
    [{ id: 99, isDefault: true }, 'Tax profile not found'],
  ]
  for (const [changes, message] of cases) await refuses(save({ name: 'VAT', ratePercent: 18, ...changes }), message)
  // The last refused case asked for the default under an unknown id; the flag must not have moved
  // before the refusal.
  assert.equal((await list())[0], 'No tax 0 11')
  // The empty input would fail as well, so this message shows that the role is checked first.
  await refuses(shop.call('tenders', 'saveTaxProfile', seller, {}), 'Access denied')
})

test('a sale is taxed by the chosen profile, else by the newest default in force', () => {
  const db = openDatabase(':memory:', chain)
  run(db, 'DELETE FROM tender_tax_profiles')
  // 'New' and 'Same day' start together, and the higher id wins. NULL and '' both mean no end.
  run(
    db,
    `INSERT INTO tender_tax_profiles (id, name, effective_from, effective_to, is_default, is_active) VALUES
       (1, 'Old', '2026-01-01', '2026-05-31', 1, 1), (2, 'New', '2026-05-01', NULL, 1, 1), (3, 'Same day', '2026-05-01', '', 1, 1),
       (4, 'Other', '2026-01-01', NULL, 0, 1), (5, 'Off', '2026-01-01', NULL, 1, 0)`,
  )
  const inactive = 'Selected tax profile is inactive or outside its effective period'
  // The end date still counts as inside: 'Old' holds on 31 May and not on 1 June. A missing or
  // blank id asks for the default, while 0 asks for no profile.
  const cases: [taxProfileId: unknown, atDate: string, answer: string | undefined][] = [
    [undefined, '2026-05-31', 'Same day'],
    ['  ', '2026-04-30', 'Old'],
    [undefined, '2025-12-31', undefined],
    [0, '2026-05-31', undefined],
    ['4', '2026-05-31', 'Other'],
    [1, '2026-05-31', 'Old'],
    [1, '2026-06-01', inactive],
    [2, '2026-04-30', inactive],
    [5, '2026-05-31', inactive],
    [1.5, '2026-05-31', 'Invalid tax profile'],
    [-1, '2026-05-31', 'Invalid tax profile'],
  ]
  // A name and an error message land in the same variable, so one column of the table covers both
  // outcomes.
  for (const [taxProfileId, atDate, answer] of cases) {
    let found: string | undefined
    try {
      found = resolveCommercialTaxProfileV24(db, { taxProfileId, atDate })?.name
    } catch (error) {
      found = (error as Error).message
    }
    assert.equal(found, answer, `${taxProfileId} at ${atDate}`)
  }
  // 'Same day' is in force on this date, but the caller has declined the default.
  const withoutDefault = { atDate: '2026-05-31', useDefaultWhenMissing: false }
  assert.equal(resolveCommercialTaxProfileV24(db, withoutDefault), undefined)
})
