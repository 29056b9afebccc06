import { createContext, type ReactNode, useContext, useMemo } from 'react'
import type { BridgeApi } from '../../../app/operations.ts'
import { formatMoney } from '../../../shared/format/numbers.ts'
import { type BusinessSettings, type LoginResult, quillMart } from '../../bridge.ts'
import { type Text, TextProvider, useText } from './text.tsx'

export interface Session extends LoginResult, Text {
  /** An amount in the business's own currency. */
  readonly money: (amount: number | null | undefined) => string
}

const SessionContext = createContext<LoginResult | undefined>(undefined)

export function SessionProvider({ session, children }: { session: LoginResult; children: ReactNode }) {
  return (
    <SessionContext value={session}>
      <TextProvider lang={session.settings.language}>{children}</TextProvider>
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

type Method = (...args: unknown[]) => unknown

function signedApi(token: string): SignedApi {
  const groups = quillMart as unknown as Record<string, Record<string, Method>>
  const group = (name: string) =>
    new Proxy(
      {},
      {
        get:
          (_, method: string) =>
          (...args: unknown[]) =>
            groups[name]?.[method]?.(token, ...args),
      },
    )
  return new Proxy({}, { get: (_, name: string) => group(name) }) as SignedApi
}

/** The back end, asked as the signed-in user: `api.sales.get(id)`. */
export function useApi(): SignedApi {
  const { token } = useSession()
  return useMemo(() => signedApi(token), [token])
}

export type { BusinessSettings, LoginResult }
