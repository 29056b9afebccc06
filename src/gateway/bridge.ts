import { SESSION_EXPIRED } from '../shared/session.ts'
import { listOf } from './table.ts'
import { type Answer, type PageRequest, PLAIN_LIMIT } from './wire.ts'

/**
 * The script that the window runs in the page before the page's own: it puts `quillMart` into the global scope, with one
 * method for every operation that the groups name.
 */
export function bridgeScript(groups: Readonly<Record<string, object>>): string {
  const names = Object.entries(groups).map(([group, methods]) => [group, Object.keys(methods)])
  const data = JSON.stringify({ names, sessionExpired: SESSION_EXPIRED, plainLimit: PLAIN_LIMIT })
  return `(${installBridge})(${data}, ${listOf})`
}

interface BridgeData {
  readonly names: [group: string, methods: string[]][]
  readonly sessionExpired: string
  readonly plainLimit: number
}

/** Runs in the page, which gets only this function's own text: it uses nothing that it isn't given. */
function installBridge({ names, sessionExpired, plainLimit }: BridgeData, toList: typeof listOf): void {
  const scope = globalThis as typeof globalThis & { sendToHost?(text: string): void }
  const send = scope.sendToHost
  // From here on only the bridge reaches the back end.
  delete scope.sendToHost
  if (!send || window !== window.top) return

  const waiting = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>()
  const listeners = new Set<(token: string) => void>()
  let last = 0

  async function pack(message: PageRequest): Promise<string> {
    // JSON would make null, which counts as 0, of a figure that is none; as text it stays none for every reader.
    const text = JSON.stringify(message, (_key, value) =>
      typeof value === 'number' && !Number.isFinite(value) ? String(value) : value,
    )
    if (text.length <= plainLimit) return text
    const zipped = convert(new TextEncoder().encode(text), new CompressionStream('gzip'))
    const bytes = new Uint8Array(await zipped.arrayBuffer())
    let characters = ''
    for (let from = 0; from < bytes.length; from += 32768)
      characters += String.fromCharCode(...bytes.subarray(from, from + 32768))
    return btoa(characters)
  }

  async function unpack(text: string): Promise<Answer> {
    if (text.startsWith('{')) return JSON.parse(text)
    const characters = atob(text)
    const bytes = new Uint8Array(characters.length)
    // Uint8Array.from does the same in twenty times as long: a third of a second for a large catalogue.
    for (let place = 0; place < bytes.length; place++) bytes[place] = characters.charCodeAt(place)
    // Read while it is unpacked: bytes and text of a year's report never lie in memory together.
    return convert(bytes, new DecompressionStream('gzip')).json()
  }

  function convert(bytes: Uint8Array<ArrayBuffer>, stream: ReadableWritablePair): Response {
    return new Response(new Blob([bytes]).stream().pipeThrough(stream))
  }

  function signal(token: unknown): void {
    if (typeof token !== 'string') return
    for (const listener of listeners) {
      try {
        listener(token)
      } catch {
        // A fault in the page must not break the request that told of the ended session.
      }
    }
  }

  async function request(group: string, method: string, args: unknown[]): Promise<unknown> {
    const id = ++last
    try {
      return await new Promise((resolve, reject) => {
        waiting.set(id, { resolve, reject })
        pack({ id, group, method, args }).then(send, reject)
      })
    } catch (error) {
      const expired = error instanceof Error && error.message.includes(sessionExpired)
      if (expired && `${group}.${method}` !== 'auth.logout') signal(args[0])
      throw error
    } finally {
      waiting.delete(id)
    }
  }

  addEventListener('hostmessage', async (event) => {
    const { id, value, table, record, error, expired } = await unpack((event as CustomEvent<string>).detail)
    if (id === undefined) return signal(expired)
    if (error !== undefined) waiting.get(id)?.reject(new Error(error))
    else waiting.get(id)?.resolve(record ? toList(record)[0] : table ? toList(table) : value)
  })

  function onSessionExpired(listener: unknown): () => void {
    if (typeof listener !== 'function') throw new Error('Invalid session listener')
    const call = listener as (token: string) => void
    listeners.add(call)
    return () => void listeners.delete(call)
  }

  const groups = names.map(([group, methods]) => [
    group,
    Object.freeze({
      ...Object.fromEntries(methods.map((method) => [method, (...args: unknown[]) => request(group, method, args)])),
      ...(group === 'auth' ? { onSessionExpired } : {}),
    }),
  ])
  Object.defineProperty(globalThis, 'quillMart', { value: Object.freeze(Object.fromEntries(groups)), enumerable: true })
}
