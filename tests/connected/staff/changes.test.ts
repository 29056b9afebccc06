/*
 * Tests how a change of staff on one desktop reaches the cloud and the other desktops of the
 * business, and who gives way when the two sides disagree. The tests change people on a desktop or
 * straight in cloud.staff, then move the clock with later and run the sync job where a desktop has
 * to learn of it. A fault given to cloud.failNext waits for a request to its path, so it is set
 * before the call that should meet it. A publication ends either as done or with a review, whose
 * id has to be sent back to approve it.
 */
import assert from 'node:assert/strict'
import { randomUUID } from 'node:crypto'
import { test } from 'node:test'
import { SESSION_EXPIRED } from '../../../src/shared/session.ts'
import { startApp } from '../../support/app.ts'
import { password, refuses } from '../../support/business.ts'
import { joinCloud } from '../../support/cloud/desktops.ts'
import {
  joinSharedShop,
  openEnrolledShop,
  openSharedShop,
  renewPackages,
  signInAt,
} from '../../support/cloud/sharedShop.ts'
import { faults } from '../../support/cloud.ts'

/**
 * These words answer an old password, somebody disabled by a publication and a username that was
 * replaced, so the message doesn't tell these cases apart.
 */
const WRONG = 'Invalid username or password'

test('a new password holds on every desktop, and somebody disabled stays so', async () => {
  const shared = await openSharedShop()
  const { cloud, desktop, account, userId, later } = shared
  const second = await joinSharedShop(shared)
  const reset = (username: string, password: string) =>
    desktop.asOwner('users', 'resetPassword', {
      userId: userId(username),
      password,
      email: account.email,
      ownerPassword: account.password,
    })
  await refuses(reset('till', 'short'), 'Password must contain 8 to 256 characters')
  // The answer is lost, so the desktop can't know whether the cloud took the password. It holds
  // out for the same password again, because another one could leave the two sides apart.
  cloud.failNext('/owner/staff-auth/reset-password', faults.lostAnswer)
  await assert.rejects(reset('till', 'a new secret'))
  await refuses(
    reset('till', 'another secret'),
    'A password change is awaiting confirmation. Retry that password first.',
  )
  assert.deepEqual(await reset('till', 'a new secret'), { ok: true, credentialRevision: 2, pendingRefresh: false })
  later(2)
  await second.runJob('sync')
  for (const computer of [desktop, second]) {
    await refuses(signInAt(computer, 'till'), WRONG)
    await signInAt(computer, 'till', 'a new secret')
  }

  // An attempt that never arrived is overtaken by another change, and must not stay in the way for ever.
  cloud.failNext('/owner/staff-auth/reset-password', faults.noConnection)
  await assert.rejects(reset('stock', 'a late secret'))
  // Here the cloud does change the password, and fetching the new package is what fails. The
  // owner's session is refused until the next sign-in fetches it.
  cloud.failNext('/staff-provisioning', faults.noConnection)
  assert.equal((await reset('till', password)).pendingRefresh, true)
  await refuses(desktop.asOwner('users', 'list'), 'Offline staff authority requires connected refresh')
  await signInAt(desktop, 'till')
  // The waiting attempt belongs to the credential revision before till's change, so the cloud
  // turns it down. That refusal clears it, and the same call then passes as a new attempt.
  await refuses(reset('stock', 'a late secret'), 'Shared password change failed: staff_credential_revision_conflict')
  await reset('stock', 'a late secret')
  assert.equal(cloud.account.tokens.size, 0)

  // A second app on the same folder: disabling till in one ends the session opened in the other,
  // with no publication in between.
  const window = await startApp({ folder: desktop.folder, now: cloud.staff.clock })
  const till = await signInAt(window, 'till')
  await desktop.asOwner('users', 'setActive', { userId: userId('till'), isActive: false })
  await refuses(window.call('settings', 'get', till), SESSION_EXPIRED)
  await window.stop()
  // Nothing was published, so the cloud doesn't know that till is disabled. Neither the same
  // package again (replay true) nor the renewed one (replay false) may undo it.
  for (const replay of [true, false]) {
    assert.deepEqual(await desktop.asOwner('users', 'refreshSharedAccess'), { ready: true, count: 3, replay })
    await refuses(signInAt(desktop, 'till'), 'Shared staff identity is disabled or inconsistent')
    renewPackages(cloud)
  }
  await shared.stop()
})

test('a publication brings the staff of today, and one that would write over another is reviewed first', async () => {
  const shared = await openSharedShop()
  const { cloud, desktop, account, userId, later } = shared
  const second = await joinSharedShop(shared)
  const publish = (input = {}) => desktop.asOwner('users', 'publishDirectory', { ...account, ...input })
  await refuses(publish({ enableStaffAuthentication: true }), /^Managed devices cannot forward staff verifiers/)
  await refuses(publish({ email: '', password: '' }), /Owner of the primary Desktop is required/)
  await desktop.asOwner('users', 'create', { fullName: 'Nadia', username: 'nadia', role: 'salesperson', password })
  await refuses(publish({ password: 'mistyped' }), 'Invalid Orvanta account email or password')
  await desktop.asOwner('users', 'setActive', { userId: userId('till'), isActive: false })
  await desktop.asOwner('users', 'update', { userId: userId('nadia'), fullName: 'Nadia K.', role: 'housekeeper' })
  assert.deepEqual(await publish(), { ok: true, revision: 3, count: 4, provisionedDeviceId: null })
  later(2)
  await second.runJob('sync')
  for (const computer of [desktop, second]) {
    await refuses(signInAt(computer, 'till'), WRONG)
    const { user } = await computer.call('auth', 'login', { username: 'nadia', password })
    assert.partialDeepStrictEqual(user, { fullName: 'Nadia K.', role: 'housekeeper' })
  }

  // The copies differ from the first member in id and username alone, and the review has to count
  // all 413 as unchanged. The map is edited directly, so the revision is raised by hand, from 3 to
  // 4.
  const [first = {}] = cloud.staff.members.values()
  for (let number = 0; number < 413; number++) {
    const staff_id = randomUUID()
    cloud.staff.members.set(staff_id, { ...first, staff_id, username: `elsewhere${number}` })
  }
  cloud.staff.revision++
  await desktop.asOwner('users', 'update', { userId: userId('stock'), fullName: 'Eric', role: 'housekeeper' })
  // Faults on one path are used up in order. The empty one lets the first request through, and the
  // second moves the revision from 4 to 5 in the middle of the publication, which then gives up.
  cloud.failNext('/owner/staff-directory', {})
  cloud.failNext(
    '/owner/staff-directory',
    faults.meanwhile(() => cloud.staff.revision++),
  )
  await refuses(publish(), 'Staff directory changed during review; retry')
  // Asking again makes the first review stale, though nothing changed in between. Refusing its id
  // leaves the newer review usable, and approving that moves the revision from 5 to 6.
  const stale = (await publish()).review
  const { review, ...answer } = await publish()
  assert.deepEqual(answer, { ok: false, revision: 5, count: 4 })
  assert.deepEqual([review.changes.length, review.unchangedRemote], [1, 413])
  assert.partialDeepStrictEqual(review.changes[0], { current: { full_name: 'stock' }, proposed: { full_name: 'Eric' } })
  await refuses(publish({ reviewId: stale.reviewId }), 'Staff review expired or changed; review again')
  assert.partialDeepStrictEqual(await publish({ reviewId: review.reviewId }), { ok: true, revision: 6 })
  await shared.stop()
})

test('a publication takes nobody out of another branch', async () => {
  const { cloud, desktop, account, userId, later, stop } = await openSharedShop()
  const publish = (input = {}) => desktop.asOwner('users', 'publishDirectory', { ...account, ...input })
  const branches = () => [...cloud.staff.members.values()].map(({ branch_ids }) => branch_ids)
  await desktop.asOwner('users', 'create', { fullName: 'Nadia', username: 'nadia', role: 'salesperson', password })
  // The publication stops before nadia is in the cloud, and waits. Meanwhile the other three get a
  // second branch there, which finishing it must not take away; nadia gets this branch alone.
  cloud.failNext('/owner/staff-auth/directory', faults.noConnection)
  await assert.rejects(publish())
  const { branchId } = cloud.business
  const both = [branchId, randomUUID()]
  for (const member of cloud.staff.members.values()) member.branch_ids = both
  cloud.staff.revision++
  later(2)
  await desktop.runJob('sync')

  const approve = async () => {
    const { review } = await publish()
    await publish({ reviewId: review.reviewId })
    return review.changes.map(({ proposed }: { proposed: { username: string } }) => proposed.username)
  }
  assert.deepEqual(await approve(), ['nadia'])
  assert.deepEqual(branches(), [both, both, both, [branchId]])

  // The publication that waits doesn't name Claude yet, whom another desktop has hired.
  const rename = (fullName: string) =>
    desktop.asOwner('users', 'update', { userId: userId('stock'), fullName, role: 'housekeeper' })
  await rename('Eric')
  cloud.failNext('/owner/staff-directory', faults.noConnection)
  await assert.rejects(publish())
  const { members, passwords } = cloud.staff
  const claude = { ...members.values().next().value, staff_id: randomUUID(), username: 'claude', role: 'salesperson' }
  members.set(claude.staff_id, claude)
  passwords.set(claude.staff_id, { salt: 'a'.repeat(32), hash: 'a'.repeat(128) })
  cloud.staff.revision++
  later(2)
  await desktop.runJob('sync')

  // Here no pass brings the package that knows the third branch.
  const three = [...both, randomUUID()]
  for (const member of members.values()) member.branch_ids = three
  cloud.staff.revision++
  // With stock alone up for review, claude and the third branch are left as the cloud has them.
  // The desktop is then level with the cloud, so the next rename needs no review.
  assert.deepEqual(await approve(), ['stock'])
  await rename('Eric M.')
  assert.equal((await publish()).ok, true)
  assert.deepEqual(branches(), Array(5).fill(three))
  await stop()
})

test('whoever knows the password of another branch’s account is told so, and counts as a failed attempt', async () => {
  const { cloud, desktop, later, stop } = await openSharedShop()
  // Only till stays active in the other branch. The right password therefore tells till about the
  // branch, while stock gets the general refusal.
  for (const member of cloud.staff.members.values())
    if (member.role !== 'owner')
      Object.assign(member, { branch_ids: [randomUUID()], is_active: member.username === 'till' })
  cloud.staff.revision++
  later(2)
  await desktop.runJob('sync')
  await refuses(signInAt(desktop, 'stock'), WRONG)
  await refuses(signInAt(desktop, 'till', 'a guess'), WRONG)
  // The guess and these four make five failed attempts, so the next is held back. The refusal of
  // stock isn't counted here, or the fourth round would be held back already.
  for (let attempt = 0; attempt < 4; attempt++)
    await refuses(signInAt(desktop, 'till'), 'This account is for another branch')
  await refuses(signInAt(desktop, 'till'), /^Offline staff too many attempts/)
  await stop()
})

test('a username that was given twice holds nobody up, and is the business’s own', async () => {
  const shared = await openSharedShop()
  const { cloud, desktop, account, userId, later } = shared
  const second = await joinSharedShop(shared)
  const asOwner = async (method: string, input?: object) =>
    second.call('users', method, await signInAt(second, 'owner'), input)
  const nadia = { fullName: 'Nadia', username: 'nadia', role: 'salesperson', password }
  // Both desktops hire the same username, with different case and passwords. This one isn't
  // published in time, so the sync has to put the other desktop's Nadia in its place.
  await asOwner('create', { ...nadia, password: 'never published' })
  cloud.failNext('/owner/staff-auth/directory', faults.noConnection)
  await assert.rejects(asOwner('publishDirectory', account))
  await desktop.asOwner('users', 'create', { ...nadia, username: 'Nadia' })
  await desktop.asOwner('users', 'setActive', { userId: userId('till'), isActive: false })
  await desktop.asOwner('users', 'publishDirectory', account)
  later(2)
  await second.runJob('sync')
  await refuses(signInAt(second, 'till'), WRONG)
  await refuses(signInAt(second, 'nadia', 'never published'), WRONG)
  await signInAt(second, 'nadia')

  // Somebody of another branch, of whom no package tells here.
  const [first = {}] = cloud.staff.members.values()
  const eric = { ...first, staff_id: randomUUID(), username: 'Eric', branch_ids: [randomUUID()] }
  cloud.staff.members.set(eric.staff_id, eric)
  const { id } = await asOwner('create', { ...nadia, username: 'eric' })
  const publish = (input = {}) => asOwner('publishDirectory', { ...account, ...input })
  // The clash shows at the cloud, and repeating the call doesn't help. Once the local eric is
  // disabled, the publication leaves him out: no changes, and a count of 4.
  for (let attempt = 0; attempt < 2; attempt++) await refuses(publish(), /^Staff identity conflict/)
  await asOwner('setActive', { userId: id, isActive: false })
  const { review, count } = await publish()
  assert.deepEqual([review.changes.length, count], [0, 4])
  assert.partialDeepStrictEqual(await publish({ reviewId: review.reviewId }), { ok: true, count: 4 })
  const accounts: { username: string }[] = await asOwner('list')
  assert.deepEqual(accounts.map(({ username }) => username).sort(), ['Nadia', 'owner', 'stock', 'till'])
  await shared.stop()
})

test('staff sealed for another desktop never take over an account that it has of its own', async () => {
  const { cloud, desktop, account, stop } = await openEnrolledShop()
  const other = await joinCloud(cloud, { now: cloud.staff.clock })
  const refresh = () => other.asOwner('users', 'refreshSharedAccess')
  // The target must have run prepareSharedAccess before anything can be sealed for it. Its own
  // refresh tells the stages apart: not prepared, waiting for the owner's publication, ready.
  const provision = (targetDeviceId: string) =>
    desktop.asOwner('users', 'publishDirectory', { ...account, targetDeviceId })
  assert.deepEqual(await refresh(), { ready: false, prepared: false })
  await refuses(provision('../devices'), 'Invalid target device')
  await refuses(provision(other.deviceId), 'Target device must prepare its protected staff access first')
  await other.asOwner('users', 'prepareSharedAccess')
  assert.deepEqual(await refresh(), { ready: false, pendingOwnerPublication: true })
  assert.equal((await provision(other.deviceId)).provisionedDeviceId, other.deviceId)

  // The one account on this desktop shares its username with somebody in the package. It is still
  // alone in the list afterwards, so a refused package isn't installed in part either.
  await refuses(refresh(), /^Staff username belongs to another local identity/)
  await refuses(other.asOwner('users', 'publishDirectory', account), /^Staff identity conflict/)
  assert.equal((await other.asOwner('users', 'list')).length, 1)
  // Renaming the local account removes the clash. The package goes in, and the renamed account
  // can't sign in any more.
  other.sql("UPDATE users SET username = 'former'")
  assert.deepEqual(await refresh(), { ready: true, count: 3, replay: false })
  await signInAt(other, 'till')
  await refuses(signInAt(other, 'former'), WRONG)
  await Promise.all([stop(), other.stop()])
})
