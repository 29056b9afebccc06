import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { pathToFileURL } from 'node:url'
import { type Engine, type EngineEvent, type Fields, startEngine } from './engine.ts'
import { isOwnAddress, type OwnPage, type Sender } from './page.ts'

export interface WindowOptions {
  readonly profile: string
  /** Without a display the same window runs unseen. */
  readonly headless: boolean
  readonly width?: number
  readonly height?: number
  readonly args?: readonly string[]
}

export interface PageOptions {
  readonly page: OwnPage
  /**
   * Runs in the page before the page's own scripts. It finds the function `sendToHost(text)` in the global scope, and
   * hears the host's texts as `detail` of the window's event "hostmessage".
   */
  readonly script: string
  receive(text: string, sender: Sender): void
}

export interface AppWindow {
  /** The process that the system sees behind the window. */
  readonly process: number
  show(options: PageOptions): Promise<void>
  post(text: string): void
  close(): Promise<void>
  /** The person closed the window, or its browser ended. */
  readonly closed: Promise<void>
}

const minimum = { width: 1100, height: 700 }
const starting = pathToFileURL(join(import.meta.dirname, 'starting.html')).href

/**
 * The first folder that no running application holds: an engine would hand its window over to the other one. The lock
 * lasts as long as this process, however it ends.
 */
export function takeProfile(folder: string): string {
  for (let number = 1; ; number++) {
    const profile = number === 1 ? folder : `${folder}-${number}`
    mkdirSync(profile, { recursive: true })
    const lock = new DatabaseSync(join(profile, 'in-use'))
    try {
      lock.exec('BEGIN EXCLUSIVE')
      held.push(lock)
      return profile
    } catch {
      lock.close()
    }
  }
}

const held: DatabaseSync[] = []

/** The window belongs to everyone at the till: the browser must not offer to keep what is typed into it. */
function prepareProfile(profile: string): void {
  const file = join(profile, 'Default', 'Preferences')
  if (existsSync(file)) return
  mkdirSync(join(profile, 'Default'), { recursive: true })
  const preferences = {
    credentials_enable_service: false,
    profile: { password_manager_enabled: false },
    autofill: { profile_enabled: false, credit_card_enabled: false },
    translate: { enabled: false },
  }
  writeFileSync(file, JSON.stringify(preferences))
}

/**
 * Runs in the page. The window has no menu and so none of a browser's commands: F5 or Ctrl+W must not lose a till its
 * cart. Search, zoom and editing stay.
 */
function withoutBrowserCommands(): void {
  const keys = new Set(['f1', 'f5', 'f7', 'f12'])
  const withControl = new Set('dghjnoprstuw')
  addEventListener(
    'keydown',
    (event) => {
      const key = event.key.toLowerCase()
      if (keys.has(key) || ((event.ctrlKey || event.metaKey) && withControl.has(key))) event.preventDefault()
    },
    true,
  )
  addEventListener('contextmenu', (event) => {
    // Cut, copy and paste by mouse are for who writes.
    if (!(event.target as Element).closest?.('input, textarea')) event.preventDefault()
  })
}

/**
 * Opens the application's one window, at first in the page's plain background colour; `show` brings the page. Further
 * windows are closed before they show anything, and the window stays on its own page.
 */
export async function openWindow(options: WindowOptions): Promise<AppWindow> {
  const { width = 1440, height = 900 } = options
  prepareProfile(options.profile)
  const engine = startEngine({
    profile: options.profile,
    headless: options.headless,
    args: [`--app=${starting}`, '--class=Orvanta', `--window-size=${width},${height}`, ...(options.args ?? [])],
  })
  const session = await attachFirstPage(engine)
  const closed = new Promise<void>((resolve) => {
    engine.listen(({ method, params }) => {
      if (method === 'Target.detachedFromTarget' && params.sessionId === session.id) resolve()
    })
    void engine.ended.then(resolve)
  })
  void closed.then(() => engine.close())
  return {
    process: engine.process,
    show: (page) => showPage(engine, session, page),
    post(text) {
      const expression = `dispatchEvent(new CustomEvent('hostmessage', { detail: ${JSON.stringify(text)} }))`
      void engine.tell('Runtime.evaluate', { expression }, session.id)
    },
    close: () => engine.close(),
    closed,
  }
}

interface PageSession {
  readonly id: string
  readonly target: string
}

async function attachFirstPage(engine: Engine): Promise<PageSession> {
  const first = new Promise<PageSession>((resolve, reject) => {
    let found = false
    engine.listen(({ method, params }) => {
      if (method !== 'Target.attachedToTarget') return
      const { sessionId, targetInfo, waitingForDebugger } = params
      if (targetInfo.type === 'page' && found) return void engine.tell('Target.closeTarget', targetInfo)
      if (targetInfo.type === 'page') {
        found = true
        resolve({ id: sessionId, target: targetInfo.targetId })
      }
      if (waitingForDebugger) void engine.tell('Runtime.runIfWaitingForDebugger', {}, sessionId)
    })
    void engine.ended.then(() => reject(new Error('The window closed before it opened')))
  })
  const follow = { autoAttach: true, waitForDebuggerOnStart: true, flatten: true }
  const [page] = await Promise.all([first, engine.send('Target.setAutoAttach', follow)])
  return page
}

async function showPage(engine: Engine, session: PageSession, options: PageOptions): Promise<void> {
  const { id, target } = session
  const send = (method: string, params?: Fields) => engine.send(method, params, id)
  const frames = new Map<number, string>()
  const addresses = new Map<string, string>()
  const pageAddress = () => addresses.get(target) ?? ''

  const on: Record<string, (params: Fields) => void> = {
    'Runtime.executionContextCreated': ({ context }) => frames.set(context.id, context.auxData.frameId),
    'Runtime.executionContextDestroyed': ({ executionContextId }) => frames.delete(executionContextId),
    'Runtime.executionContextsCleared': () => frames.clear(),
    'Page.frameNavigated': ({ frame }) => addresses.set(frame.id, frame.url + (frame.urlFragment ?? '')),
    'Page.navigatedWithinDocument': ({ frameId, url }) => addresses.set(frameId, url),
    'Runtime.bindingCalled': ({ payload, executionContextId }) => {
      const frame = frames.get(executionContextId) ?? ''
      const address = addresses.get(frame) ?? ''
      options.receive(payload, { window: true, mainFrame: frame === target, address, pageAddress: pageAddress() })
    },
    'Fetch.requestPaused': ({ requestId, request }) => {
      if (isOwnAddress(options.page, request.url) || request.url === starting)
        void engine.tell('Fetch.continueRequest', { requestId }, id)
      else void engine.tell('Fetch.failRequest', { requestId, errorReason: 'Aborted' }, id)
    },
    'Page.frameResized': () => void keepMinimum(engine, session).catch(() => {}),
  }
  engine.listen((event: EngineEvent) => {
    if (event.sessionId === id) on[event.method]?.(event.params)
  })

  // Replaced, not followed: nothing lies behind the page to go back to. The starting page may not be there yet, or
  // already; an address given before it is there would be lost.
  const goOn = `if (location.href === ${JSON.stringify(starting)}) location.replace(${JSON.stringify(options.page.address)})\n`
  const commands = options.page.byOrigin ? '' : `(${withoutBrowserCommands})();`
  const loaded = new Promise<void>((resolve) => {
    on['Page.loadEventFired'] = () => isOwnAddress(options.page, pageAddress()) && resolve()
  })
  await Promise.all([
    send('Page.enable'),
    send('Runtime.enable'),
    send('Runtime.addBinding', { name: 'sendToHost' }),
    send('Page.addScriptToEvaluateOnNewDocument', { source: `${goOn}else { ${commands} ${options.script} }` }),
    send('Fetch.enable', { patterns: [{ resourceType: 'Document' }] }),
  ])
  await engine.tell('Runtime.evaluate', { expression: goOn }, id)
  await Promise.race([loaded, engine.ended])
}

/** A screen smaller than the least size is the limit itself: the system would shrink the window again at once. */
async function keepMinimum(engine: Engine, { id, target }: PageSession): Promise<void> {
  const { windowId, bounds } = await engine.send('Browser.getWindowForTarget', { targetId: target })
  const question = { expression: '({ width: screen.availWidth, height: screen.availHeight })', returnByValue: true }
  const screen = (await engine.send('Runtime.evaluate', question, id)).result.value
  const width = Math.max(bounds.width, Math.min(minimum.width, screen.width))
  const height = Math.max(bounds.height, Math.min(minimum.height, screen.height))
  if (bounds.windowState !== 'normal' || (width === bounds.width && height === bounds.height)) return
  await engine.send('Browser.setWindowBounds', { windowId, bounds: { width, height } })
}
