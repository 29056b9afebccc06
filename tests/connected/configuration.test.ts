/*
 * Runs two desktops of one shared shop against a test cloud and follows settings, categories,
 * taxes and the business name from one to the other. A save on the first desktop publishes a new
 * revision, and a pass on the second fetches and applies it. `cloud.configurations` holds the
 * published texts, oldest first, and some tests count, forge or cut them. The order of saves and
 * passes is what is being tested: an owner's edit that is still unpublished on the second desktop
 * makes an arriving revision wait instead of being overwritten.
 */
import assert from 'node:assert/strict'
import { type TestContext, test } from 'node:test'
import { refuses } from '../support/business.ts'
import { asDesktop, type Desktop } from '../support/cloud/desktops.ts'
import { joinSharedShop, openSharedShop, signInAt } from '../support/cloud/sharedShop.ts'
import { faults } from '../support/cloud.ts'
import { allowStaffExpenses } from '../support/finance.ts'

const PUBLISH = '/owner/business-configuration'

async function twoDesktops(context: TestContext) {
  const shared = await openSharedShop()
  // Registered before the second desktop joins, so the shop is stopped even when joining or the
  // test itself fails.
  context.after(shared.stop)
  const joined = await joinSharedShop(shared)
  // The new object inherits from the joined desktop and only puts its own owner token in front.
  // The joined one keeps the token it had.
  const second = asDesktop(Object.assign(Object.create(joined), { owner: await signInAt(joined, 'owner') }))
  return { ...shared, first: shared.desktop, second }
}

const settingsOf = (desktop: Desktop) => desktop.asOwner('settings', 'get')
const tolerance = async (desktop: Desktop) => (await settingsOf(desktop)).cashVarianceTolerance
/**
 * The update is given the full settings with the changes laid over them, so a test names only what
 * it alters. The result is the notice for the owner, and null when there is nothing to tell.
 */
const save = async (desktop: Desktop, changes: object) =>
  (await desktop.asOwner('settings', 'update', { ...(await settingsOf(desktop)), ...changes })).cloudSettingsNotice
const review = (desktop: Desktop) => desktop.asOwner('syncV201', 'reviewConfiguration')
const publish = (desktop: Desktop, input = {}) => desktop.asOwner('syncV201', 'publishConfiguration', input)
const lastAction = (desktop: Desktop) => desktop.sql('SELECT action FROM audit_logs ORDER BY id DESC LIMIT 1')[0].action

test('a setting reaches the other desktop, but never writes over an edit made there', async (context) => {
  const { cloud, first, second } = await twoDesktops(context)
  assert.equal(await save(first, { cashVarianceTolerance: 300 }), null)
  // The shared shop starts with one revision, and this save adds the second. It reaches the other
  // desktop only with that desktop's next pass.
  assert.equal(cloud.configurations.length, 2)
  assert.equal(await tolerance(second), 500)
  assert.partialDeepStrictEqual((await second.sync()).businessConfiguration, { revision: 2, last_error: null })
  assert.equal(await tolerance(second), 300)

  // The second desktop doesn't publish this by saving or by a pass; it takes `publish`. Its 700 is
  // therefore a local draft when the 900 arrives as revision 3.
  assert.match(await save(second, { cashVarianceTolerance: 700 }), /on this Desktop only/)
  await save(first, { cashVarianceTolerance: 900 })
  // The pass as a whole still succeeds. Only the configuration stays behind, at revision 2 and
  // with the conflict as its error.
  assert.partialDeepStrictEqual(await second.sync(), {
    status: 'up_to_date',
    businessConfiguration: { revision: 2, last_error: 'Business configuration conflict with local Owner draft' },
  })
  assert.equal(await tolerance(second), 700)

  const stale = await review(second)
  // A review holds only for the values it was made from. Going from 700 to 701 makes it stale, so
  // the owner cannot accept something other than what was shown.
  await save(second, { cashVarianceTolerance: 701 })
  await refuses(second.asOwner('syncV201', 'acceptConfiguration', stale), /review changed or is stale/)
  await save(second, { cashVarianceTolerance: 700 })
  const { reviewId, changedSections, profileChanges } = await review(second)
  assert.deepEqual(changedSections, ['profile'])
  assert.deepEqual(profileChanges, [{ key: 'cash_variance_tolerance', local: 700, cloud: 900 }])
  await second.asOwner('syncV201', 'acceptConfiguration', { reviewId })
  assert.equal(lastAction(second), 'BUSINESS_CONFIGURATION_ACCEPTED')
  assert.equal(await tolerance(second), 900)
  assert.partialDeepStrictEqual((await second.sync()).businessConfiguration, { revision: 3, last_error: null })

  // The other way round: the second's version is to hold, and the first has published meanwhile.
  await save(second, { cashVarianceTolerance: 100 })
  await save(first, { cashVarianceTolerance: 200 })
  await refuses(publish(second), 'Configuration changed in Cloud. Review both versions before choosing.')
  // The 900 was revision 3 and the first desktop's 200 was revision 4, so the reviewed 100 becomes
  // 5. Without the review id the same call was refused, because the cloud had moved on since.
  assert.equal((await publish(second, { reviewId: (await review(second)).reviewId })).revision, 5)
  await first.sync()
  assert.equal(await tolerance(first), 100)
})

test('settings with a logo are not downloaded by every pass, unless somebody asks for them', async (context) => {
  const { cloud, first, second, later } = await twoDesktops(context)
  await save(first, { businessLogoDataUrl: `data:image/png;base64,${'A'.repeat(100_000)}` })
  // These passes let the second desktop take the logo in before the calls are counted from zero.
  for (let pass = 0; pass < 2; pass++) await second.runJob('sync')
  cloud.calls.length = 0
  await save(first, { cashVarianceTolerance: 300 })
  // The passes skip the download, and the new tolerance waits with it. It comes once enough time
  // has gone by on the clock.
  for (let pass = 0; pass < 3; pass++) await second.runJob('sync')
  assert.ok(!cloud.calls.some(({ method, path }) => method === 'GET' && path === '/business-configuration'))
  assert.equal(await tolerance(second), 500)
  later(3)
  await second.runJob('sync')
  assert.equal(await tolerance(second), 300)

  await save(first, { cashVarianceTolerance: 400 })
  // Here the clock is not moved: asking for a sync by hand fetches the settings at once.
  await second.asOwner('syncV201', 'syncNow')
  assert.equal(await tolerance(second), 400)
})

test('settings that arrive while the clock stands back wait until it is right, and lock nobody out', async (context) => {
  const { cloud, first, second } = await twoDesktops(context)
  const time = cloud.staff.clock ?? new Date()
  await save(first, { cashVarianceTolerance: 300 })
  // The clock stands ten minutes back (600,000 ms) while the revision arrives, and is right again
  // before the settings are read.
  second.at(new Date(time.getTime() - 600_000))
  await second.runJob('sync')
  second.at(time)
  // Cut off from the cloud, the desktop has to answer from what it holds. That the owner still
  // gets the settings, with the old 500, shows that the early revision neither took effect nor
  // shut him out.
  cloud.cutOff.add(second.deviceId)
  assert.equal(await tolerance(second), 500)
  cloud.cutOff.clear()
  await second.sync()
  assert.equal(await tolerance(second), 300)
})

test('after a failed publication the next one ends with the settings as they are now', async (context) => {
  const { cloud, first, second, account } = await twoDesktops(context)
  // The publication fails in three ways: there is no connection, the answer is lost, or the answer
  // speaks of another text. The last has status 200, so the desktop must compare what it gets back
  // and not go by the status.
  for (const [fault, amount] of [
    [faults.noConnection, 10],
    [faults.lostAnswer, 20],
    [faults.answer(200, { revision: 9, digest: 'of another text' }), 30],
  ] as const) {
    const before = cloud.configurations.length
    cloud.failNext(PUBLISH, fault)
    assert.match(await save(first, { cashVarianceTolerance: amount }), /^Saved locally, but/)
    assert.equal(lastAction(first), 'BUSINESS_CONFIGURATION_SHARE_PENDING')
    assert.equal(await save(first, { cashVarianceTolerance: amount + 1 }), null)
    // A round adds two revisions, one for the save that failed and one for the save after it. A
    // text that had already arrived before its answer was lost is not stored twice.
    assert.equal(cloud.configurations.length, before + 2)
    await second.sync()
    assert.equal(await tolerance(second), amount + 1)
  }
  await refuses(publish(first, { ...account, password: 'guess' }), 'Invalid Orvanta account email or password')
  assert.equal((await publish(first, account)).published, true)
  // Publishing with the account's password opens a session for the purpose, and none is left
  // afterwards.
  assert.equal(cloud.account.tokens.size, 0)

  const logo = `data:image/png;base64,${'A'.repeat(500_000)}`
  // The logo is kept on the desktop although it is too large to be published.
  assert.match(await save(first, { businessLogoDataUrl: logo }), /profile field is too large$/)
  cloud.sharing.domains.settings = false
  // The desktop learns only by a pass that settings are no longer shared. After that a save is
  // purely local: it calls nothing and has no notice to give.
  await first.sync()
  cloud.calls.length = 0
  assert.equal(await save(first, { businessLogoDataUrl: null }), null)
  assert.deepEqual(cloud.calls, [])
})

test('what the first desktop has not shared goes out by itself, but never over newer settings', async (context) => {
  const { cloud, first, second, later } = await twoDesktops(context)
  // Failed attempts count as well, since the call is recorded before its answer is known to be
  // bad.
  const sent = () => cloud.calls.filter(({ method, path }) => method === 'POST' && path === PUBLISH).length
  // Gives the last error and the number of publications still waiting, so [null, 1] is a quiet
  // delay and [null, 0] means all is shared.
  const standing = async (desktop: Desktop) => {
    const { last_error, publicationPending } = (await desktop.status()).businessConfiguration
    return [last_error, publicationPending]
  }
  await allowStaffExpenses(first, { mode: 'unrestricted' })
  cloud.failNext(PUBLISH, faults.answer(503))
  let before = sent()
  // Only the first of the three passes tries. After the 503 the others hold back until time has
  // passed, and the owner is shown no error meanwhile.
  for (let pass = 0; pass < 3; pass++) await first.sync()
  assert.deepEqual([sent() - before, await standing(first)], [1, [null, 1]])
  later(11)
  await first.sync()
  await second.sync()
  assert.equal((await second.asOwner('staffOperating', 'policy')).enabled, true)

  // A pass leaves a save alone that is on its way, and a save comes in the middle of a pass's own publication.
  before = sent()
  // A whole pass runs while the save's own request is under way. It must not send the same change
  // again, so there is exactly one request.
  cloud.failNext(PUBLISH, faults.meanwhile(first.sync))
  assert.deepEqual([await save(first, { cashVarianceTolerance: 10 }), sent() - before], [null, 1])
  await first.asOwner('finance', 'updateCategory', { id: 1, name: 'Shop rent' })
  let notice: unknown
  const saveMore = async () => (notice = await save(first, { cashVarianceTolerance: 20 }))
  // The other way round, the save of 20 lands while the pass is publishing the renamed category.
  // The pass must not mark the newer change as shared along with its own: the 20 has to reach the
  // second desktop and nothing may be left waiting.
  cloud.failNext(PUBLISH, faults.meanwhile(saveMore))
  await first.sync()
  await second.sync()
  assert.deepEqual([notice, await tolerance(second), await standing(first)], [null, 20, [null, 0]])

  await save(second, { cashVarianceTolerance: 700 })
  before = sent()
  // A pass of the second desktop does not send its draft; the owner publishes it after a review.
  await second.sync()
  assert.equal(sent(), before)
  await publish(second, { reviewId: (await review(second)).reviewId })
  // The first desktop is cut off before it has seen the revision that the second just published.
  // Its 30 is thus based on older settings.
  cloud.cutOff.add(first.deviceId)
  await save(first, { cashVarianceTolerance: 30 })
  cloud.cutOff.clear()
  before = sent()
  // One attempt is made and refused, and further passes don't repeat it, as only the owner can
  // decide. The first desktop keeps its 30 and the publication stays waiting.
  for (let pass = 0; pass < 3; pass++) await first.sync()
  const asks = 'Configuration changed in Cloud. Review both versions before choosing.'
  assert.deepEqual([sent() - before, await standing(first), await tolerance(first)], [1, [asks, 1], 30])
})

test('categories, taxes, rights and the tender policy arrive under this desktop’s own ids', async (context) => {
  const { cloud, first, second, soda, userId } = await twoDesktops(context)
  const named = (desktop: Desktop, id: number) =>
    desktop.sql('SELECT name, is_active FROM expense_categories WHERE id = ?', id)[0]
  const [one, two] = [named(first, 1).name, named(first, 2).name]
  const rename = (id: number, name: string) => first.asOwner('finance', 'updateCategory', { id, name })
  // Two categories swap names by way of a third name, so they never bear the same one at once. The
  // second desktop sees only the outcome and must apply both renames together under the ids 1 and
  // 2.
  await rename(1, 'for a moment')
  await rename(2, one)
  await rename(1, two)
  await first.asOwner('finance', 'deleteCategory', { id: 3 })
  await first.asOwner('finance', 'createCategory', { name: 'Generator fuel' })
  const home = [cloud.business.businessId, cloud.business.branchId]
  // The tax rows are written straight into the tables, from the component up to the group and its
  // assignments, so that a row refers only to rows already there. The placeholders follow the
  // number of values: five values give five question marks.
  const add = (table: string, columns: string, ...row: unknown[]) =>
    first.sql(`INSERT INTO v24_tax_${table} (${columns}) VALUES (${row.map(() => '?')})`, ...row)
  add('components', 'business_id, branch_id, id, code', ...home, 'vat', 'VAT')
  // The rate is in basis points, so 1800 is 18 percent.
  add('component_revisions', 'component_id, revision, name, rate_bps', 'vat', 1, 'VAT', 1800)
  add('groups', 'business_id, branch_id, id, name, is_default', ...home, 'b', 'Standard', 1)
  const revision = ['b', 1, 'STANDARD_RATED', 'inclusive', '2026-01-01']
  add('group_revisions', 'group_id, revision, treatment, price_mode, effective_from', ...revision)
  const member = 'group_id, group_revision, position, component_id, component_revision, calculation_base'
  add('group_revision_components', member, 'b', 1, 1, 'vat', 1, 'NET')
  const { id: water } = await first.asOwner('products', 'create', { name: 'Water', costPrice: 1, sellingPrice: 2 })
  for (const id of [soda, water])
    add('assignments', 'business_id, branch_id, scope, scope_id, group_id', ...home, 'product', id, 'b')
  add('delegations', 'business_id, branch_id, user_id, approved_by, product_assign', ...home, userId('stock'), 1, 1)
  const { policy } = await first.asOwner('tenderPolicy', 'get')
  // Nothing has been published since the shop was opened, so this save makes revision 2, and that
  // one revision carries the categories, taxes and rights from above too.
  const saved = await first.asOwner('tenderPolicy', 'save', { ...policy, enabled: true, expectedRevision: 0 })
  assert.deepEqual([saved.publishedRevision, saved.publicationWarning], [2, null])

  // The new product is still in the first desktop's outbox: nothing of the revision may stay.
  const early = (await second.sync()).businessConfiguration
  assert.equal(early.last_error, 'Business configuration requires downloaded product records')
  // The renamed category would not have needed the product, but it has kept its old name as well:
  // a revision is applied whole or not at all.
  assert.deepEqual([named(second, 1).name, second.sql('SELECT * FROM v24_tax_groups')], [one, []])

  // The first desktop must upload the product before the second can download it. The revision then
  // goes through without being published anew.
  await first.sync()
  await second.sync()
  assert.partialDeepStrictEqual((await second.sync()).businessConfiguration, { revision: 2, last_error: null })
  assert.deepEqual([named(second, 1).name, named(second, 2).name, named(second, 3).is_active], [two, one, 0])
  // Only the category that the first has deleted is left to tell the two apart.
  const { sectionChanges } = await review(second)
  // The deleted category remains on the second desktop as a disabled row, while the published list
  // no longer has it. Without the disabled rows both lists are equal.
  const [{ key, local, cloud: published }, ...others] = sectionChanges
  assert.deepEqual([key, others], ['expenseCategories', []])
  assert.deepEqual(
    local.filter(({ is_active }: { is_active: number }) => is_active),
    published,
  )
})

test('a category that nobody made here holds no settings up, but one that the owner made does', async (context) => {
  const { first, second } = await twoDesktops(context)
  // Tells whether a revision gets through to the second desktop. The amount must be a new one at
  // each call, or an old value would pass for an arrival.
  const arrives = async (amount: number) => {
    await save(first, { cashVarianceTolerance: amount })
    await second.sync()
    return (await tolerance(second)) === amount
  }
  const { id } = await first.asOwner('finance', 'createCategory', { name: 'Generator fuel' })
  // The expense carries the category to the second desktop. When the settings name it too, it must
  // be found again and not added a second time.
  await first.asOwner('finance', 'createExpense', { categoryId: id, amount: 900, paymentMethod: 'cash' })
  await first.sync()
  assert.equal((await second.sync()).businessConfiguration.last_error, null)
  assert.equal(second.sql("SELECT 1 FROM expense_categories WHERE name = 'Generator fuel'").length, 1)
  await first.asOwner('finance', 'updateCategory', { id: 1, name: 'Under a new name' })
  assert.ok(await arrives(1))
  // The default comes back under its old name.
  await second.restart()
  assert.ok(await arrives(2))

  // An employee's stays in use until the owner's settings name it. In another letter case it is still the same.
  await allowStaffExpenses(first, { mode: 'unrestricted', staffCanCreateCategory: true })
  assert.ok(await arrives(3))
  const cashier = await signInAt(second, 'till')
  const ice = (await second.call('staffOperating', 'createCategory', cashier, { name: 'Glaçons' })).id
  const isInUse = () => second.sql('SELECT is_active FROM expense_categories WHERE id = ?', ice)[0].is_active === 1
  assert.ok((await arrives(4)) && isInUse())
  // Letter case is ignored beyond plain ASCII too, as Ç has to match ç. From here on the owner's
  // settings know the employee's category, so deleting it on the first desktop also disables it on
  // the second.
  const named = await first.asOwner('finance', 'createCategory', { name: 'GLAÇONS' })
  assert.ok((await arrives(5)) && isInUse())
  await first.asOwner('finance', 'deleteCategory', named)
  assert.ok((await arrives(6)) && !isInUse())
  await second.call('staffOperating', 'createCategory', cashier, { name: 'Water' })
  // The renamed default now has the same name as a category that an employee made on the second
  // desktop. Only id 2 may stay in use, and the pattern would also catch a row kept under 'Water'
  // with something added.
  await first.asOwner('finance', 'updateCategory', { id: 2, name: 'Water' })
  assert.ok(await arrives(7))
  const inUse = "SELECT id FROM expense_categories WHERE is_active = 1 AND name LIKE 'Water%'"
  assert.deepEqual(second.sql(inUse), [{ id: 2 }])

  // One that came to the first with an expense, and that the owner disables there.
  const fees = await second.call('staffOperating', 'createCategory', cashier, { name: 'Parking' })
  await second.asOwner('finance', 'createExpense', { categoryId: fees.id, amount: 900, paymentMethod: 'cash' })
  await second.sync()
  await first.sync()
  // Looked up by name, because the category may have another id on this desktop than where it was
  // made.
  const [{ id: arrived }] = first.sql("SELECT id FROM expense_categories WHERE name = 'Parking'")
  await first.asOwner('finance', 'setCategoryActive', { id: arrived, isActive: false })
  await first.sync()
  await second.sync()
  assert.equal(second.sql('SELECT is_active FROM expense_categories WHERE id = ?', fees.id)[0].is_active, 0)

  // One that an employee made and the owner disabled on the second holds nothing up.
  const tips = await second.call('staffOperating', 'createCategory', cashier, { name: 'Tips' })
  await second.asOwner('finance', 'setCategoryActive', { id: tips.id, isActive: false })
  assert.ok(await arrives(8))

  // This one the owner made on the second desktop, which is an unpublished edit of the settings.
  // Sending an expense with it does not change that, so the next revision is held up.
  const own = await second.asOwner('finance', 'createCategory', { name: 'Night guard' })
  await second.asOwner('finance', 'createExpense', { categoryId: own.id, amount: 900, paymentMethod: 'cash' })
  assert.ok(!(await arrives(9)))
})

test('a snapshot that is forged, older, or would rebase the books changes nothing', async (context) => {
  const { cloud, first, second, sellSoda } = await twoDesktops(context)
  // The sale puts entries into the books, so that a change of currency further down would affect
  // amounts already recorded.
  await sellSoda(await signInAt(first, 'till'))
  await save(first, { cashVarianceTolerance: 300 })
  await first.sync()
  await second.sync()
  const held = cloud.configurations.at(-1) ?? ''
  const failure = async () => (await second.sync()).businessConfiguration.last_error

  // The forged text goes behind the real one and is served with a signature that cannot match, so
  // the altered tolerance of 1 must never show.
  cloud.configurations.push(held.replace('"cash_variance_tolerance":300', '"cash_variance_tolerance":1'))
  cloud.failNext('/business-configuration', { after: ({ signed }) => Object.assign(signed, { signature: 'AAAA' }) })
  assert.equal(await failure(), 'Offline staff configuration signature is invalid')
  // No fault is planted this time, so the signature is no longer the obstacle. The change of
  // currency has to be refused for its own sake.
  cloud.configurations[2] = cloud.configurations[2]?.replaceAll('"RWF"', '"KES"') ?? ''
  assert.equal(await failure(), 'Business configuration base currency change requires ledger review')
  // With one text left the cloud offers an older revision than the desktop holds. Putting the held
  // text back clears the error, as nothing differs any more.
  cloud.configurations.length = 1
  assert.equal(await failure(), 'Business configuration revision rollback or conflict')
  assert.equal(await tolerance(second), 300)
  cloud.configurations.push(held)
  assert.equal(await failure(), null)
})

test('the name follows whichever desktop changes it, and two changes at once wait for the owner', async (context) => {
  const { cloud, first, second } = await twoDesktops(context)
  const nameAfterPass = async (desktop: Desktop) => (await desktop.sync()).businessDisplayName
  const resolve = (desktop: Desktop, input: object) => desktop.asOwner('syncV201', 'resolveBusinessName', input)
  await second.sync()
  await save(second, { shopName: 'A typing mistake' })
  await save(second, { shopName: 'Remera Shop' })
  // The empty fault changes nothing and only uses up the first call to this path, so that the lost
  // answer strikes the second.
  cloud.failNext('/business-display-name', {})
  cloud.failNext('/business-display-name', faults.lostAnswer)
  assert.equal((await nameAfterPass(second)).pending, true)
  // The cloud had stored the name although its answer was lost. The next pass recognises this and
  // stays at revision 1, which also shows that the typing mistake before it was never sent.
  assert.partialDeepStrictEqual(await nameAfterPass(second), { pending: false, cloudRevision: 1, lastError: null })
  // The new name is no edit of the settings, and the old one in the next revision doesn't come back.
  await save(first, { cashVarianceTolerance: 300 })
  for (const desktop of [second, first])
    assert.partialDeepStrictEqual(await desktop.sync(), {
      businessDisplayName: { localName: 'Remera Shop' },
      businessConfiguration: { revision: 2, last_error: null },
    })

  for (const [choice, winner] of [
    ['local', 'Second local'],
    ['cloud', 'First cloud'],
  ]) {
    await save(first, { shopName: `First ${choice}` })
    // Both names start from the same earlier one. The first desktop's pass gets its name in, so
    // the second finds a change it didn't know of and keeps its own until the owner chooses.
    await save(second, { shopName: `Second ${choice}` })
    await first.sync()
    const shown = await nameAfterPass(second)
    assert.partialDeepStrictEqual(shown, { reviewReason: 'concurrent_change', localName: `Second ${choice}` })
    // The choice must name the cloud revision that was shown, or it might decide about a name the
    // owner has not seen. Once resolved the review is closed, and the same choice is refused.
    await refuses(resolve(second, { ...shown, choice, cloudRevision: 0 }), 'BUSINESS_NAME_REVIEW_STALE')
    await resolve(second, { ...shown, choice })
    await refuses(resolve(second, { ...shown, choice }), 'BUSINESS_NAME_REVIEW_NOT_REQUIRED')
    // The second desktop goes first: where its local name won, the first can get it only after
    // that pass.
    for (const desktop of [second, first])
      assert.partialDeepStrictEqual(await nameAfterPass(desktop), {
        localName: winner,
        pending: false,
        lastError: null,
      })
  }

  cloud.displayName.name = 'Line\nbreak'
  assert.partialDeepStrictEqual(await nameAfterPass(first), {
    localName: 'First cloud',
    lastError: 'INVALID_BUSINESS_NAME_RESPONSE',
  })
  cloud.displayName.name = 'First cloud'
  // Written past the settings call, the name has no recorded change behind it. The desktop then
  // neither sends it nor replaces it, but asks for a review.
  first.sql("UPDATE business_settings SET shop_name = 'From a backup'")
  assert.partialDeepStrictEqual(await nameAfterPass(first), {
    localName: 'From a backup',
    reviewReason: 'untracked_local_change',
  })
})
