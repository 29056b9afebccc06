import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { messageOf } from '../shared/messageOf.ts'
import { OLDEST_BROWSER } from './browsers.ts'
import { type Engine, type Fields, PLAIN_TEXT, startEngine } from './engine.ts'
import { fileAddress, isOwnAddress, type OwnPage, type Sender } from './page.ts'

interface WindowOptions {
  readonly profile: string
  /** Without a display the same window runs unseen. */
  readonly headless: boolean
  /** For who works on the page. Their console could call the bridge, and record the next password that is typed. */
  readonly developerTools?: boolean
  readonly width?: number
  readonly height?: number
  readonly args?: readonly string[]
}

interface PageOptions {
  readonly page: OwnPage
  /**
   * Runs in the page before the page's own scripts. It finds the function `sendToHost(text)` in the global scope, and
   * hears the host's texts as `detail` of the window's event "hostmessage".
   */
  readonly script: string
  /** Its answer goes to the document that spoke, and to no later one in the same window. */
  receive(text: string, sender: Sender): Promise<string>
}

export interface AppWindow {
  /** The process that the system sees behind the window. */
  readonly process: number
  show(options: PageOptions): Promise<void>
  post(text: string): void
  close(): Promise<void>
  /** Somebody has closed the window. Fails with an `EngineEnded` where its browser broke down. */
  readonly closed: Promise<void>
}

const minimum = { width: 1100, height: 700 }
const starting = fileAddress(pathToFileURL(join(import.meta.dirname, 'starting.html')))

/**
 * Runs in the page. The window has no menu and so none of a browser's commands: F5 or Ctrl+W must not lose a till its
 * cart. Zoom and editing stay. The search goes too: keys typed into its box never pass this filter.
 */
function withoutBrowserCommands(): void {
  const commands = [
    /^(ctrl )?(shift )?(f1|f3|f5|f7|f12|browserrefresh)$/,
    /^(ctrl f4|shift escape)$/,
    /^ctrl [dfghjnoprstuw]$/,
    /^ctrl shift ([a-uwxy]|delete)$/,
  ]
  addEventListener(
    'keydown',
    (event) => {
      // Whoever chooses one of a field's suggestions sends an event without a key, and nobody here expects that.
      if (event.key === undefined) return event.stopImmediatePropagation()
      const held = (event.ctrlKey || event.metaKey ? 'ctrl ' : '') + (event.shiftKey ? 'shift ' : '')
      if (commands.some((command) => command.test(held + event.key.toLowerCase()))) event.preventDefault()
    },
    true,
  )
  addEventListener('contextmenu', (event) => {
    // Cut, copy and paste by mouse are for who writes.
    if (!(event.target as Element).closest?.('input, textarea')) event.preventDefault()
  })
}

/** An older browser would show a blank window for ever, or a page that fails at the first sale. */
async function refuseOldBrowser(engine: Engine): Promise<void> {
  const { userAgent } = await engine.send('Browser.getVersion')
  const version = Number(/Chrome\/(\d+)/.exec(userAgent)?.[1])
  if (!(version < OLDEST_BROWSER)) return
  void engine.close()
  throw new Error(
    `This computer’s browser is too old: Orvanta needs version ${OLDEST_BROWSER} or newer, and found ${version}. Connect the ` +
      'computer to the internet once, open Microsoft Edge, and type edge://settings/help where addresses go: Edge then ' +
      'updates itself. Or install the newest Google Chrome from a USB stick, with its offline installer. Then restart ' +
      'the computer, and start Orvanta again.',
  )
}

/**
 * Opens the application's one window, at first in the page's plain background colour; `show` brings the page. Further
 * windows are closed before they show anything, and the window stays on its own page.
 */
export async function openWindow(options: WindowOptions): Promise<AppWindow> {
  const { width = 1440, height = 900, developerTools = false } = options
  const engine = startEngine({
    profile: options.profile,
    headless: options.headless,
    args: [
      `--app=${starting}`,
      '--class=Orvanta',
      `--window-size=${width},${height}`,
      // The page of a development server is all that the window may reach; its browser's maker is not.
      '--host-resolver-rules=MAP * ~NOTFOUND, EXCLUDE localhost, EXCLUDE 127.0.0.1, EXCLUDE ::1',
      // While this process is busy, nobody closes the developer tools. They come from this folder, which holds none.
      ...(developerTools ? [] : [`--custom-devtools-frontend=${pathToFileURL(import.meta.dirname)}`]),
      ...(options.args ?? []),
    ],
  })
  const first = Promise.withResolvers<PageSession>()
  const closed = Promise.withResolvers<void>()
  void engine.ended.then((reason) => {
    first.reject(reason)
    if (engine.crashed) closed.reject(reason)
    else closed.resolve()
  })
  closed.promise.then(engine.close, () => {})
  const closeDeveloperTools = ({ targetInfo: { url, targetId } }: Fields) => {
    if (url.startsWith('devtools://')) void engine.tell('Target.closeTarget', { targetId })
  }
  let own: string | undefined
  engine.listen({
    'Target.targetCreated': closeDeveloperTools,
    'Target.targetInfoChanged': closeDeveloperTools,
    'Target.attachedToTarget': ({ sessionId, targetInfo: { type, targetId }, waitingForDebugger }) => {
      if (type === 'page' && own) return void engine.tell('Target.closeTarget', { targetId })
      if (type === 'page') {
        own = sessionId
        first.resolve({ id: sessionId, target: targetId })
      }
      if (waitingForDebugger) void engine.tell('Runtime.runIfWaitingForDebugger', {}, sessionId)
    },
    'Target.detachedFromTarget': ({ sessionId }) => sessionId === own && closed.resolve(),
  })
  const follow = { autoAttach: true, waitForDebuggerOnStart: true, flatten: true }
  const [session] = await Promise.all([
    first.promise,
    refuseOldBrowser(engine),
    engine.send('Target.setAutoAttach', follow),
    // Only the targets that are discovered are closed.
    engine.send('Target.setDiscoverTargets', { discover: !developerTools }),
  ])
  return {
    process: engine.process,
    async show(page) {
      try {
        // Who closes the window while it is still blank ends the program, too.
        await Promise.race([showPage(engine, session, page), closed.promise])
      } catch (error) {
        if (messageOf(error) !== PAGE_CRASHED) throw error
        // A browser whose page breaks before it was ever there would go on so for ever.
        process.kill(engine.process, 'SIGKILL')
        throw await engine.ended
      }
      // Without a display there is no screen to fit.
      if (!options.headless) void fillSmallScreen(engine, session).catch(() => {})
    },
    post: (text) => post(engine, session, text),
    close: () => engine.close(),
    closed: closed.promise,
  }
}

/** What the engine itself answers for such a page. */
const PAGE_CRASHED = 'Target crashed'
const PAGE_PATIENCE = 60_000

/** A browser that is forbidden to obey us says nothing of it: its window would stay blank for ever. */
export async function withinPatience<T>(showing: Promise<T>): Promise<T> {
  const late = Promise.withResolvers<never>()
  const message =
    'The window stayed blank for a minute. Ask whoever looks after this computer whether its browser has the policy ' +
    'RemoteDebuggingAllowed set to false, or DeveloperToolsAvailability set to 2: Orvanta cannot run under either.'
  const timer = setTimeout(() => late.reject(new Error(message)), PAGE_PATIENCE)
  try {
    return await Promise.race([showing, late.promise])
  } finally {
    clearTimeout(timer)
  }
}

interface PageSession {
  readonly id: string
  readonly target: string
}

/** To the named document, or else to the one that the window shows now. */
function post(engine: Engine, session: PageSession, text: string, uniqueContextId?: string): void {
  // A long text is base64, which needs no escape, neither in a script nor in JSON.
  const plain = /^[\w+/=]*$/.test(text) ? text : undefined
  const detail = plain === undefined ? JSON.stringify(text) : `'${PLAIN_TEXT}'`
  const expression = `dispatchEvent(new CustomEvent('hostmessage', { detail: ${detail} }))`
  void engine.tell('Runtime.evaluate', { expression, uniqueContextId }, session.id, plain)
}

/** What the page itself fails at. A refusal is a plain error, and a SyntaxError quotes what was typed. */
function logPageFault({ description }: Fields): void {
  const isFault = /^(?!SyntaxError|Error: (?!Minified React))\w*Error\b/.test(description)
  if (isFault) console.error(`Quillmart page: ${description}`)
}

async function showPage(engine: Engine, session: PageSession, { page, script, receive }: PageOptions): Promise<void> {
  const { id, target } = session
  const send = (method: string, params?: Fields) => engine.send(method, params, id)
  const documents = new Map<number, { unique: string; isPage: boolean }>()
  const loaded = Promise.withResolvers<void>()
  loaded.promise.catch(() => {})
  let pageAddress = ''
  const prepared = Promise.withResolvers<void>()
  // A slow browser may tell of the starting page before it has taken up the script, which the page can't do without.
  const goHome = () => void prepared.promise.then(() => engine.tell('Page.navigate', { url: page.address }, id))

  engine.listen(
    {
      'Runtime.executionContextCreated': ({ context }) =>
        documents.set(context.id, { unique: context.uniqueId, isPage: context.auxData.frameId === target }),
      'Runtime.executionContextDestroyed': ({ executionContextId }) => documents.delete(executionContextId),
      'Runtime.executionContextsCleared': () => documents.clear(),
      'Page.frameNavigated': ({ frame }) => {
        if (frame.id !== target) return
        pageAddress = frame.url + (frame.urlFragment ?? '')
        // The plain starting page, or what needs no request and so can't be refused, such as "about:blank".
        if (!isOwnAddress(page, frame.unreachableUrl ?? frame.url)) goHome()
      },
      'Page.navigatedWithinDocument': ({ frameId, url }) => {
        if (frameId === target) pageAddress = url
      },
      'Runtime.bindingCalled': async ({ payload, executionContextId }) => {
        const from = documents.get(executionContextId)
        if (!from) return
        const address = from.isPage ? pageAddress : ''
        try {
          const answer = await receive(payload, { window: true, mainFrame: from.isPage, address, pageAddress })
          post(engine, session, answer, from.unique)
        } catch (error) {
          console.error('Quillmart window:', error)
        }
      },
      'Fetch.requestPaused': ({ requestId, request }) => {
        if (isOwnAddress(page, request.url) || request.url === starting)
          void engine.tell('Fetch.continueRequest', { requestId }, id)
        else void engine.tell('Fetch.failRequest', { requestId, errorReason: 'Aborted' }, id)
      },
      'Page.loadEventFired': () => {
        if (!isOwnAddress(page, pageAddress)) return
        // Nothing lies behind the page that a key or a mouse could go back to.
        void engine.tell('Page.resetNavigationHistory', {}, id)
        loaded.resolve()
      },
      'Runtime.exceptionThrown': ({ exceptionDetails }) => logPageFault(exceptionDetails.exception ?? {}),
      // What took down a part of the page only was caught, and is told here.
      'Runtime.consoleAPICalled': ({ type, args }) => type === 'error' && args.forEach(logPageFault),
      'Inspector.targetCrashed': () => {
        console.error('Quillmart window: the page broke down')
        loaded.reject(new Error(PAGE_CRASHED))
        goHome()
      },
      'Page.frameResized': () => void keepMinimum(engine, session).catch(() => {}),
    },
    id,
  )

  const commands = page.byOrigin ? '' : `(${withoutBrowserCommands})();`
  await Promise.all([
    send('Page.enable'),
    send('Runtime.enable'),
    send('Runtime.addBinding', { name: 'sendToHost' }),
    send('Page.addScriptToEvaluateOnNewDocument', { source: `${commands} ${script}` }),
    send('Fetch.enable', { patterns: [{ resourceType: 'Document' }] }),
  ])
  prepared.resolve()
  const { frame } = (await send('Page.getFrameTree')).frameTree
  if (!pageAddress && frame.url === starting) goHome()
  await loaded.promise
}

/** `screen` is what the taskbar leaves free, which may begin beside or below it. */
async function measure(engine: Engine, { id, target }: PageSession): Promise<Fields> {
  const expression =
    '({ left: screen.availLeft, top: screen.availTop, width: screen.availWidth, height: screen.availHeight })'
  const [{ windowId, bounds }, { result }] = await Promise.all([
    engine.send('Browser.getWindowForTarget', { targetId: target }),
    engine.send('Runtime.evaluate', { expression, returnByValue: true }, id),
  ])
  return { windowId, bounds, screen: result.value }
}

/** A window that is larger than its screen would hide the buttons at its edges, also once it is no longer maximised. */
async function fillSmallScreen(engine: Engine, session: PageSession): Promise<void> {
  const { windowId, bounds, screen } = await measure(engine, session)
  if (bounds.width <= screen.width && bounds.height <= screen.height) return
  await engine.send('Browser.setWindowBounds', { windowId, bounds: screen })
  await engine.send('Browser.setWindowBounds', { windowId, bounds: { windowState: 'maximized' } })
}

/** A screen smaller than the least size is the limit itself: the system would shrink the window again at once. */
async function keepMinimum(engine: Engine, session: PageSession): Promise<void> {
  const { windowId, bounds, screen } = await measure(engine, session)
  const width = Math.max(bounds.width, Math.min(minimum.width, screen.width))
  const height = Math.max(bounds.height, Math.min(minimum.height, screen.height))
  if (bounds.windowState !== 'normal' || (width === bounds.width && height === bounds.height)) return
  // Put on one half of the screen, it would grow beyond the edge.
  const left = Math.max(screen.left, Math.min(bounds.left, screen.left + screen.width - width))
  const top = Math.max(screen.top, Math.min(bounds.top, screen.top + screen.height - height))
  await engine.send('Browser.setWindowBounds', { windowId, bounds: { left, top, width, height } })
}
