/*
 * Runs sign-in, sessions, staff accounts and owner approvals through the app's own calls and
 * checks which refusal comes back. A test opens a shop or a counter, moves its clock with shop.at
 * instead of waiting, and restarts it where something has to survive. The order of steps matters,
 * because a failure count, a lock or a session left by one step decides the next answer. SQL goes
 * straight to the shop's database where a state has to be read or forced. The last test needs no
 * shop and checks password hashing alone.
 */
import assert from 'node:assert/strict'
import { generateKeyPairSync, sign } from 'node:crypto'
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { hashPassword, verifyPassword } from '../../src/auth/passwords.ts'
import { startApp } from '../support/app.ts'
import { openShop, password, refuses } from '../support/business.ts'
import { openCounter } from '../support/counter.ts'

const start = new Date('2026-03-02T08:00:00Z')
const later = (seconds: number) => new Date(start.getTime() + seconds * 1000)
const minutes = (count: number) => later(count * 60)
const expired = 'Session expired. Please sign in again.'

test('wrong passwords lock a name, also across a restart, and a success forgets them', async () => {
  const shop = await openShop({ now: start })
  const attempt = (username: string, typed: string) => shop.call('auth', 'login', { username, password: typed })
  const refused = async (message: string, username = 'owner', typed = 'wrong') =>
    refuses(attempt(username, typed), message)

  // The spellings add up in one count, so the next failure is the fifth. It sets the lock and
  // already names the wait.
  for (const name of ['owner', 'OWNER', 'Owner', 'owner']) await refused('Invalid username or password', name)
  await refused('Too many sign-in attempts. Try again in 30 seconds.')
  // The lock has to outlast what the app holds in memory, and while it runs even the right
  // password is refused.
  await shop.restart()
  await refused('Too many sign-in attempts. Try again in 30 seconds.', 'owner', password)
  // Half a second is left of the 30, and the wait is rounded up to 1 rather than down to 0.
  shop.at(later(29.5))
  await refused('Too many sign-in attempts. Try again in 1 seconds.', 'owner', password)
  // The first lock is over but its count isn't: one more failure locks again at once, now for 60
  // seconds. That runs from 31 to 91, hence the 92 below.
  shop.at(later(31))
  await refused('Too many sign-in attempts. Try again in 60 seconds.')
  shop.at(later(92))
  assert.equal((await attempt('owner', password)).user.role, 'owner')
  // Had the success left the old count standing, this failure would bring another lock instead of
  // the plain message.
  await refused('Invalid username or password')

  // A name without an account is counted just the same, and a new window starts from one.
  for (let failure = 0; failure < 4; failure++) await refused('Invalid username or password', 'nobody')
  // Four failures were made at 92 seconds. Added to those, this one would be the fifth and lock
  // the name; 18 minutes later it starts again at one.
  shop.at(minutes(20))
  await refused('Invalid username or password', 'nobody')
  assert.deepEqual(shop.sql("SELECT failure_count FROM auth_login_throttle WHERE login_key = 'nobody'"), [
    { failure_count: 1 },
  ])
  // Read now and compared further down, because later steps may add newer audit rows.
  const [audited] = shop.sql('SELECT user_id, entity_id, details FROM audit_logs ORDER BY id DESC LIMIT 1')

  // The computer's clock fell back by years: no lock may last as long.
  for (let failure = 0; failure < 5; failure++) await assert.rejects(attempt('owner', 'wrong'))
  await refused('Too many sign-in attempts. Try again in 30 seconds.', 'owner', password)
  // The lock was set to end in March 2026, which this clock would reach only after eleven years.
  shop.at(new Date('2015-01-01T08:00:00Z'))
  await attempt('owner', password)
  assert.deepEqual(audited, {
    user_id: null,
    entity_id: null,
    details: '{"username":"nobody","failures":1,"temporarilyLocked":false}',
  })
  await shop.stop()
})

test('wrong approvals at the till wait as wrong sign-ins do, and lock nobody out of the business', async () => {
  const { shop, bread, sell, setRules, ...counter } = await openCounter(start)
  const { back } = await sell(bread, 10)
  setRules("salesperson_price_override_policy = 'owner_approval', refund_approval_threshold = 100")
  // The restart below calls for a new token. Both helpers read this variable when they are called,
  // so assigning to it is enough.
  let { grace } = counter
  const sellCheaper = (ownerApproval: object) => {
    const item = { productId: bread, quantity: 1, actualUnitPrice: 800, priceOverrideReason: 'Regular customer' }
    return shop.call('sales', 'complete', grace, { items: [item], ownerApproval })
  }
  const takeBack = (ownerApproval: object) => shop.call('control', 'returnSale', grace, back(1, { ownerApproval }))
  const wait = (seconds: number) => `Too many sign-in attempts. Try again in ${seconds} seconds.`

  // Whether the name is an owner's, a colleague's or nobody's: the answers don't tell.
  for (const names of [['owner', 'OWNER', 'Owner'], ['grace'], ['nobody']])
    for (let guess = 0; guess < 5; guess++) {
      // For the owner this gives owner, OWNER, Owner, owner, OWNER, which must count as one name.
      const approval = { username: names[guess % names.length], password: 'a guess' }
      const message = guess < 4 ? 'Owner approval credentials are invalid' : wait(30)
      // Even guesses go through a sale and odd ones through a return. The lock comes after three
      // of one and two of the other, so both share a count.
      await refuses((guess % 2 ? takeBack : sellCheaper)(approval), message, `${names[0]} ${guess}`)
    }

  const owner = { username: 'owner', password }
  await refuses(sellCheaper(owner), wait(30))
  await shop.restart()
  // Signing in isn't held back by the lock on approvals, and its success doesn't lift that lock
  // either, as the return after it shows.
  await shop.call('auth', 'login', owner)
  grace = (await shop.call('auth', 'login', { username: 'grace', password })).token
  await refuses(takeBack(owner), wait(30))
  shop.at(later(31))
  await refuses(takeBack({ ...owner, password: 'a guess' }), wait(60))
  shop.at(later(92))
  await takeBack(owner)
  // A count that can't be written doesn't take the till away from its cashier.
  shop.sql("CREATE TRIGGER full BEFORE INSERT ON auth_login_throttle BEGIN SELECT RAISE(ABORT, 'No room'); END")
  // The trigger makes inserts into the throttle table fail. The cashier must still get the
  // ordinary refusal, and the right password must still pass afterwards.
  await refuses(sellCheaper({ ...owner, password: 'a slip' }), 'Owner approval credentials are invalid')
  await sellCheaper(owner)
  await shop.stop()
})

test('a new password, or an account that is enabled again, may be used at once', async () => {
  const { shop, bread, grace, sell, setRules } = await openCounter(start)
  const { back } = await sell(bread, 1)
  setRules('refund_approval_threshold = 100')
  await shop.staff('salesperson', 'Élise')
  const userId = (username: string) => shop.sql('SELECT id FROM users WHERE username = ?', username)[0].id
  const signIn = (username: string, typed: string) => shop.call('auth', 'login', { username, password: typed })
  const approve = (typed: string) =>
    shop.call('control', 'returnSale', grace, back(1, { ownerApproval: { username: 'OWNER', password: typed } }))
  // Five failures set the lock, and the right password being refused proves that it holds. The
  // clock isn't moved in this test, so a later success can't come from the 30 seconds having
  // passed.
  const guess = async (attempt: (typed: string) => Promise<unknown>) => {
    for (let guesses = 0; guesses < 5; guesses++) await assert.rejects(attempt('a guess'))
    await refuses(attempt(password), 'Too many sign-in attempts. Try again in 30 seconds.')
  }

  await guess(approve)
  // Approvals are locked by now, and signing in gets a lock of its own, so the reset has two to
  // clear.
  await guess((typed) => signIn('owner', typed))
  await shop.asOwner('users', 'resetPassword', { userId: 1, password: 'another password' })
  await approve('another password')
  await signIn('owner', 'another password')

  await shop.asOwner('users', 'setActive', { userId: userId('Élise'), isActive: false })
  // A disabled account's name is locked like any other here, so enabling the account has to clear
  // that lock too.
  await guess((typed) => signIn('élise', typed))
  await shop.asOwner('users', 'setActive', { userId: userId('Élise'), isActive: true })
  await signIn('élise', password)
  await shop.stop()
})

test('letter case doesn’t count in a name, also beyond A to Z', async () => {
  const { shop, bread, grace, sell, setRules } = await openCounter(start)
  const { back } = await sell(bread, 8)
  setRules('refund_approval_threshold = 100')
  await shop.staff('owner', 'Économat')
  const signedIn = async (username: string) => (await shop.call('auth', 'login', { username, password })).user.fullName
  const approve = (username: string) =>
    shop.call('control', 'returnSale', grace, back(1, { ownerApproval: { username, password } }))
  for (const typed of ['économat', 'ÉCONOMAT']) {
    assert.equal(await signedIn(typed), 'Économat', typed)
    await approve(typed)
  }

  // An earlier version let both stand: each goes on under its own name.
  await shop.staff('salesperson', 'second')
  // Creating a user refuses a name that differs only in case, so the twin is put in place by SQL.
  shop.sql("UPDATE users SET username = 'économat' WHERE username = 'second'")
  // Both spellings differ from 'économat' in A to Z at most, but from 'Économat' in the accented
  // letter as well. They belong to the salesperson, who can't approve.
  for (const typed of ['économat', 'éCONOMAT']) {
    assert.equal(await signedIn(typed), 'second', typed)
    await refuses(approve(typed), 'Owner approval credentials are invalid', typed)
  }
  assert.equal(await signedIn('ÉCONOMAT'), 'Économat')
  await approve('ÉCONOMAT')
  await shop.stop()
})

test('a session ends after 12 hours, after 4 idle ones, and when an owner changes its user', async () => {
  const shop = await openShop({ now: start })
  const uses = (token: string) => shop.call('settings', 'get', token)
  shop.at(minutes(239))
  await uses(shop.owner)
  // Idle time runs from the last use, at minute 239. Exactly 240 minutes later is still in time.
  shop.at(minutes(239 + 240))
  await uses(shop.owner)
  // Minute 719 lies within the 12 hours, so it is the idle limit, passed by one millisecond, that
  // ends this session.
  shop.at(new Date(minutes(239 + 480).getTime() + 1))
  await refuses(uses(shop.owner), expired)
  assert.deepEqual(shop.platform.expiredSessions, [shop.owner])

  shop.at(start)
  const owner = (await shop.call('auth', 'login', { username: 'owner', password })).token
  // A use every three hours keeps the idle limit out of play, and the one at exactly 12 hours is
  // still accepted.
  for (const hour of [3, 6, 9, 12]) {
    shop.at(minutes(hour * 60))
    await uses(owner)
  }
  shop.at(new Date(minutes(720).getTime() + 1))
  await refuses(uses(owner), expired)

  shop.at(start)
  const boss = (await shop.call('auth', 'login', { username: 'owner', password })).token
  const eric = { fullName: 'Eric', username: 'eric', role: 'salesperson', password }
  const { id } = await shop.call('users', 'create', boss, eric)
  const seller = (await shop.call('auth', 'login', eric)).token
  await refuses(shop.call('users', 'list', seller), 'Access denied')
  // Being denied a call doesn't cost the seller the session.
  await uses(seller)
  // Name and role stay as they were, yet the update ends this user's session in the app that makes
  // it.
  await shop.call('users', 'update', boss, { userId: id, fullName: 'Eric', role: 'salesperson' })
  await refuses(uses(seller), expired)

  assert.deepEqual(await shop.call('auth', 'logout', boss), { ok: true })
  // Emptied so that the next check sees only what the second logout adds: it is refused as
  // expired, but not reported to the platform.
  shop.platform.expiredSessions.length = 0
  await refuses(shop.call('auth', 'logout', boss), expired)
  assert.deepEqual(shop.platform.expiredSessions, [])
  await shop.stop()
})

test('who is disabled or gets another role is signed out in every window, and nobody else', async () => {
  const shop = await openShop()
  // A second app on the same folder. The sessions are opened here while the changes go through
  // shop, so this app has to learn of them from the shared data.
  const window = await startApp({ folder: shop.folder })
  const people = { owner: 'owner', paul: 'owner', eric: 'salesperson', grace: 'salesperson' } as const
  const tokens = new Map<string, string>()
  for (const [username, role] of Object.entries(people)) {
    if (username !== 'owner') await shop.staff(role, username)
    tokens.set(username, (await window.call('auth', 'login', { username, password })).token)
  }
  const change = (method: string, username: string, input: object) =>
    shop.asOwner('users', method, {
      userId: shop.sql('SELECT id FROM users WHERE username = ?', username)[0].id,
      ...input,
    })
  await change('setActive', 'eric', { isActive: false })
  await change('update', 'paul', { fullName: 'paul', role: 'salesperson' })
  await change('update', 'grace', { fullName: 'Grace Uwera', role: 'salesperson' })
  await change('update', 'owner', { fullName: 'Aline U.', role: 'owner' })
  await change('resetPassword', 'owner', { password: 'another password' })

  for (const username of ['eric', 'paul'])
    await refuses(window.call('users', 'list', tokens.get(username)), expired, username)
  assert.deepEqual(window.platform.expiredSessions, [tokens.get('eric'), tokens.get('paul')])
  // A new full name or password alone leaves the session in the other window alive.
  for (const username of ['owner', 'grace']) await window.call('settings', 'get', tokens.get(username))
  await Promise.all([shop.stop(), window.stop()])
})

test('staff accounts keep an owner and their rules', async () => {
  const shop = await openShop()
  const { owner } = shop
  await shop.staff('owner', 'éric')
  const user = (username: string) => shop.sql('SELECT id FROM users WHERE username = ?', username)[0].id
  // The defaults are valid, so a case that overrides one field is refused for that field.
  const create = (fields: object) =>
    shop.call('users', 'create', owner, { fullName: 'X', username: 'x', role: 'salesperson', password, ...fields })
  // Functions rather than promises, so that a request starts only when its turn comes. Started
  // together, they could reject before anything awaits them.
  const refusals: [() => Promise<unknown>, string][] = [
    [() => create({ username: 'ÉRIC' }), 'That username already exists'],
    [() => create({ username: '.x' }), 'Username may contain letters, numbers, dot, underscore, @, + or -'],
    [() => create({ fullName: ' \t ' }), 'Full name is required'],
    [() => create({ role: 'boss' }), 'Invalid role'],
    [() => create({ password: 'seven77' }), 'Password must be at least 8 characters'],
    [() => shop.call('users', 'update', owner, { userId: 99, fullName: 'X', role: 'owner' }), 'User not found'],
    [
      () => shop.call('users', 'update', owner, { userId: 1, fullName: 'X', role: 'salesperson' }),
      'You cannot change your own role while signed in',
    ],
    [
      () => shop.call('users', 'setActive', owner, { userId: 1, isActive: false }),
      'You cannot disable your own account',
    ],
  ]
  for (const [request, message] of refusals) await refuses(request(), message)

  await shop.call('users', 'setActive', owner, { userId: user('éric'), isActive: false })
  // The password is right, but the answer is the same as for a wrong one.
  await refuses(shop.call('auth', 'login', { username: 'éric', password }), 'Invalid username or password')
  // An inactive owner doesn't count, so demoting one is allowed.
  await shop.call('users', 'update', owner, { userId: user('éric'), fullName: 'Partner', role: 'salesperson' })
  await shop.call('users', 'resetPassword', owner, { userId: 1, password: 'another password' })
  const listed = await shop.call('users', 'list', owner)
  // The comparison is exact, so a salt or hash slipping into the list would fail here.
  assert.deepEqual(Object.keys(listed[0]), [
    'id',
    'fullName',
    'username',
    'role',
    'isActive',
    'createdAt',
    'lastLoginAt',
    'deactivatedAt',
  ])
  await shop.stop()
})

test('a signed approval gives an owner the access back, once and here only', async () => {
  const maker = generateKeyPairSync('ed25519')
  // The app gets the public half only; the private half stays in the test to sign approvals.
  const key = maker.publicKey.export({ type: 'spki', format: 'der' }).toString('base64')
  const shop = await openShop({ now: start, recoveryPublicKey: key })
  const file = join(shop.folder, 'request.json')
  assert.deepEqual(await shop.call('auth', 'exportAccessRecovery'), { canceled: true })
  shop.platform.chooseFile(file)
  const { request } = await shop.call('auth', 'exportAccessRecovery')
  assert.deepEqual(JSON.parse(readFileSync(file, 'utf8')), request)

  const fresh = hashPassword('given by the maker')
  const approval = {
    schema: 1,
    kind: 'orvanta-owner-access-recovery',
    installationId: request.installationId,
    requestNonce: request.requestNonce,
    targetUserId: request.owners[0].id,
    passwordSalt: fresh.salt,
    passwordHash: fresh.hash,
    issuedAt: start.toISOString(),
    expiresAt: minutes(47 * 60).toISOString(),
  }
  // The tamper text goes in after signing. 'AAAA' is valid base64url, so it decodes and the
  // signature no longer fits; '!' isn't, so decoding already fails.
  const use = (changes: object, tamper = '') => {
    const payload = Buffer.from(JSON.stringify({ ...approval, ...changes }))
    // Ed25519 does its own hashing, so no digest is named.
    const signature = sign(null, payload, maker.privateKey).toString('base64url')
    const text = ` ORVREC1.${payload.toString('base64url')}${tamper}.${signature}\n`
    const path = join(shop.folder, 'approval.orvantaaccess')
    writeFileSync(path, text)
    shop.platform.chooseFile(path)
    return shop.call('auth', 'importAccessRecovery')
  }
  // The cases without tamper text are signed correctly and must be refused for their content. A
  // 49-hour approval is too long, while the 47 hours of the unchanged one pass.
  const refusals: [object, string, string?][] = [
    [{}, 'Orvanta access recovery signature is invalid', 'AAAA'],
    [{}, 'Orvanta access recovery encoding is invalid', '!'],
    [{ schema: 2 }, 'Unsupported Orvanta access recovery format'],
    [{ targetUserId: '1' }, 'Access recovery identity is incomplete'],
    [{ passwordHash: 'ab' }, 'Access recovery credential is invalid'],
    [{ expiresAt: minutes(49 * 60).toISOString() }, 'Access recovery approval has expired'],
    [{ installationId: 'ORVA-0' }, 'This recovery approval belongs to another Orvanta installation'],
    [{ requestNonce: 'x' }, 'This access recovery request is missing or has already been used'],
    [{ targetUserId: 7 }, 'The selected Owner account is not available for recovery'],
  ]
  // No refusal may use up the request, as the unchanged approval still has to work below.
  for (const [changes, message, tamper] of refusals) await refuses(use(changes, tamper), message)

  // Locks the name first. The clock stands still, so the sign-in after the recovery shows that the
  // lock went with it.
  for (let failure = 0; failure < 5; failure++)
    await assert.rejects(shop.call('auth', 'login', { username: 'owner', password: 'forgotten' }))
  assert.equal((await use({})).username, 'owner')
  await refuses(shop.asOwner('settings', 'get'), expired)
  await shop.call('auth', 'login', { username: 'owner', password: 'given by the maker' })
  await refuses(use({}), 'This access recovery request is missing or has already been used')
  await shop.stop()
})

test('passwords match only as they are stored', () => {
  const { salt, hash } = hashPassword('Ikawa n’amata', '00112233445566778899aabbccddeeff')
  assert.equal(verifyPassword('Ikawa n’amata', salt, hash.toUpperCase()), true)
  assert.equal(verifyPassword('Ikawa n’amata ', salt, hash), false)
  // The same salt as 16 raw characters instead of 32 hex digits.
  assert.equal(verifyPassword('Ikawa n’amata', Buffer.from(salt, 'hex').toString('latin1'), hash), false)
  // Too long a password, like the shortened hash below, has to give false and not an exception.
  assert.equal(verifyPassword('x'.repeat(257), salt, hash), false)
  assert.equal(verifyPassword('Ikawa n’amata', salt, hash.slice(2)), false)
})
