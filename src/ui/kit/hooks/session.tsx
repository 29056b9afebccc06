import { createContext, type ReactNode, useContext, useLayoutEffect, useMemo, useRef } from 'react'
import type { BridgeApi } from '../../../app/operations.ts'
import { formatMoney } from '../../../shared/format/numbers.ts'
import { type LoginResult, quillMart } from '../../bridge.ts'
import { type Text, TextProvider, useText } from './text.tsx'

export interface Session extends LoginResult, Text {
  /** An amount in the business's own currency. */
  readonly money: (amount: number | null | undefined) => string
}

const SessionContext = createContext<LoginResult | undefined>(undefined)
const ApiContext = createContext<SignedApi | undefined>(undefined)

export function SessionProvider({ session, children }: { session: LoginResult; children: ReactNode }) {
  const { token, settings } = session
  /** Fulfilled as long as this person is here. */
  const presence = useRef(Promise.withResolvers<void>())
  useLayoutEffect(() => {
    presence.current.resolve()
    return () => {
      presence.current = Promise.withResolvers()
    }
  }, [])
  const api = useMemo(() => signedApi(token, () => presence.current.promise), [token])
  return (
    <SessionContext value={session}>
      <ApiContext value={api}>
        <TextProvider lang={settings.language}>{children}</TextProvider>
      </ApiContext>
    </SessionContext>
  )
}

/** Who is signed in, the business's settings and its language. */
export function useSession(): Session {
  const session = useContext(SessionContext)
  const text = useText()
  if (!session) throw new Error('No session')
  return useMemo(
    () => ({
      ...session,
      ...text,
      money: (amount) => formatMoney(amount, session.settings.currency),
    }),
    [session, text],
  )
}

type Signed<Group> = {
  readonly [Method in keyof Group as Group[Method] extends (...args: infer Arguments) => unknown
    ? Arguments extends [string, ...unknown[]]
      ? Method
      : never
    : never]: Group[Method] extends (token: string, ...rest: infer Rest) => infer Answer
    ? (...rest: Rest) => Answer
    : never
}
type SignedApi = { readonly [Group in keyof BridgeApi]: Signed<BridgeApi[Group]> }

type Method = (...args: unknown[]) => Promise<unknown>

/**
 * What is answered while the sign-in screen stands there waits for the same person to come back. The next one at the
 * computer never hears of it, be it a success or a question.
 */
function signedApi(token: string, presence: () => Promise<void>): SignedApi {
  const groups = quillMart as unknown as Record<string, Record<string, Method>>
  const group = (name: string) =>
    new Proxy(
      {},
      {
        get:
          (_, method: string) =>
          async (...args: unknown[]) => {
            try {
              return await groups[name]?.[method]?.(token, ...args)
            } finally {
              await presence()
            }
          },
      },
    )
  return new Proxy({}, { get: (_, name: string) => group(name) }) as SignedApi
}

/** The back end, asked as the signed-in user: `api.sales.get(id)`. */
export function useApi(): SignedApi {
  const api = useContext(ApiContext)
  if (!api) throw new Error('No session')
  return api
}
