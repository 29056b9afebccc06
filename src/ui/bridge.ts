import type { BridgeApi } from '../app/operations.ts'

type Groups = { [Group in keyof BridgeApi]: BridgeApi[Group] }

/** The page's only way to the back end. */
interface QuillMart extends Groups {
  readonly auth: Groups['auth'] & {
    /** Calls the listener with the token of every session that ends; answers the way to stop. */
    onSessionExpired(listener: (token: string) => void): () => void
  }
}

declare global {
  interface Window {
    readonly quillMart: QuillMart
  }
}

export const quillMart: QuillMart = window.quillMart

/** What an operation answers: `Answer<'products', 'list'>`. */
export type Answer<
  Group extends keyof BridgeApi,
  Method extends keyof BridgeApi[Group],
> = BridgeApi[Group][Method] extends (...args: never[]) => Promise<infer Result> ? Result : never

export type StartUpState = Answer<'bootstrap', 'get'>
export type BusinessSettings = NonNullable<StartUpState['settings']>
/** Who is signed in. Nobody can be before the business has its settings. */
export type LoginResult = Answer<'auth', 'login'> & { readonly settings: BusinessSettings }
