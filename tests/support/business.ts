import assert from 'node:assert/strict'
import { startApp, type TestApp } from './app.ts'

type Role = 'owner' | 'salesperson' | 'housekeeper'

/** A business that is set up, with its owner signed in. */
export interface TestShop extends TestApp {
  /** The owner's session token. */
  readonly owner: string
  /** Calls an operation as the owner. */
  asOwner(group: string, method: string, ...input: unknown[]): ReturnType<TestApp['call']>
  /** Makes an account of the role and signs it in; answers its token. */
  staff(role: Role, name?: string): Promise<string>
}

export const password = 'correct horse'

/** Waits for a call to be refused with the message. `about` names the case in a table of them. */
export const refuses = (call: Promise<unknown>, message: string | RegExp, about?: string): Promise<void> =>
  assert.rejects(call, { message }, about)

/** Opens a retail business of the owner "owner"; `setup` changes fields of the first-run setup. */
export async function openShop(
  options: Parameters<typeof startApp>[0] & { setup?: Record<string, unknown> } = {},
): Promise<TestShop> {
  const app = await startApp(options)
  await app.call('setup', 'createOwner', {
    fullName: 'Aline Uwase',
    username: 'owner',
    password,
    shopName: 'Kigali Corner Shop',
    ...options.setup,
  })
  const signIn = async (username: string): Promise<string> =>
    (await app.call('auth', 'login', { username, password })).token
  const owner = await signIn('owner')
  return Object.assign(Object.create(app) as TestApp, {
    owner,
    asOwner: (group: string, method: string, ...input: unknown[]) => app.call(group, method, owner, ...input),
    async staff(role: Role, name: string = role) {
      await app.call('users', 'create', owner, { fullName: name, username: name, role, password })
      return signIn(name)
    },
  })
}
