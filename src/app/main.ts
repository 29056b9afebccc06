import { readFile, rm, writeFile } from 'node:fs/promises'
import { flushCompileCache } from 'node:module'
import { join } from 'node:path'
import { desktop } from '../platform/desktop.ts'
import { showMessage } from '../platform/dialogs.ts'
import { hasDisplay } from '../platform/display.ts'
import { closeEngines, despiteBreakdowns } from '../platform/engine.ts'
import { takeLock } from '../platform/lock.ts'
import { isFault, keepLog } from '../platform/log.ts'
import { choosePage, type OwnPage } from '../platform/page.ts'
import { installPlatform } from '../platform/platform.ts'
import { takeProfile } from '../platform/profiles.ts'
import { claimTaskbarButton } from '../platform/taskbar.ts'
import { openWindow, withinPatience } from '../platform/window.ts'
import { messageOf } from '../shared/messageOf.ts'
import { resolveActiveWorkspacePath } from './workspaces.ts'

/** Started by an installation's shortcut, and not from the source tree: the data then lies with the user's own. */
const packaged = process.argv.includes('--installed')

/** Lets go of the lock that keeps further starts of this business from beginning while its window is on the way. */
let letOthersStart: (() => void) | undefined

/** In milliseconds: who presses the shortcut so soon after the window has come had not seen it yet. */
const UNSEEN = 3000

/**
 * The last window came after this start was asked for, or just before: on a slow computer, a press on the shortcut takes
 * seconds to get here. Ages are compared, since the clock may have been set meanwhile.
 */
async function cameMeanwhile(lastWindow: string): Promise<boolean> {
  const age = Date.now() - Number(await readFile(lastWindow, 'utf8').catch(() => 0))
  return age >= 0 && age < performance.now() + UNSEEN
}

async function openBusiness(folder: string, page: OwnPage) {
  const [{ startBackEnd, endBackEnd }, { handleRequest }, { armJobs }, { showPage, tellSessionExpired }] =
    await Promise.all([
      import('./backEnd.ts'),
      import('../gateway/gateway.ts'),
      import('../gateway/scheduler.ts'),
      import('./window.ts'),
    ])
  startBackEnd(folder, page)
  armJobs()
  // From here on a fault in the background must not take the till away from its cashier.
  process.on('uncaughtException', (error) => console.error('Quillmart fault:', error))
  return { endBackEnd, handleRequest, showPage, tellSessionExpired }
}

async function run(): Promise<void> {
  const system = desktop(packaged)
  installPlatform(system)
  if (packaged) keepLog(system.folders.dataRoot, system.version)
  const page = choosePage(packaged, process.env.ORVANTA_PAGE_SERVER)
  const folder = resolveActiveWorkspacePath()
  const windowData = join(folder, 'chromium-session')
  const holdOthers = () => takeLock(join(windowData, 'starting'))
  letOthersStart = holdOthers()
  const profile = letOthersStart && takeProfile(windowData)
  const lastWindow = join(windowData, 'last-window')
  // While nothing seems to happen, people press the shortcut again. Where no other window is open, this one always comes.
  if (!profile || (profile !== windowData && (await cameMeanwhile(lastWindow))))
    return console.log('Another start of Orvanta is under way: this one does nothing.')
  const headless = !hasDisplay()
  if (headless) console.log('There is no display: Orvanta runs without a visible window.')
  let opening: ReturnType<typeof openBusiness> | undefined
  await despiteBreakdowns(async () => {
    // The engine needs most of the start, in a process of its own. Only then, since it holds this one up, the back end is
    // loaded and the business opened.
    const starting = openWindow({ profile, headless, developerTools: page.byOrigin })
    starting.catch(() => {})
    opening ??= openBusiness(folder, page)
    const { handleRequest, showPage, tellSessionExpired } = await opening
    const showing = starting.then(async (window) => {
      system.attach({ close: window.close, sessionExpired: (token) => tellSessionExpired(window, token) })
      await showPage(window, page, handleRequest)
      return window
    })
    // Counted from here: bringing a long history up to date may take longer than any window.
    const window = await withinPatience(showing)
    await writeFile(lastWindow, String(Date.now())).catch(() => {})
    letOthersStart?.()
    void claimTaskbarButton(window.process)
    // Node would keep what it compiled only at a proper end, and many a till is switched off at the wall.
    flushCompileCache()
    try {
      await window.closed
    } catch (error) {
      // Who misses the window may press the shortcut, while it is about to come back.
      letOthersStart = holdOthers()
      throw error
    } finally {
      // Who has closed it may want it back at once, while this process still ends.
      await rm(lastWindow, { force: true }).catch(() => {})
    }
  })
  // The engines still write their data: the next start needs them whole.
  await Promise.all([closeEngines(), opening?.then(({ endBackEnd }) => endBackEnd())])
}

/** A run that fails says why and leaves nothing running. An installation has no console: there only the screen tells. */
async function fail(error: unknown): Promise<never> {
  letOthersStart?.()
  const message = messageOf(error)
  console.error('Orvanta has stopped:', isFault(error) ? error : message)
  await closeEngines()
  if (hasDisplay()) await showMessage('Orvanta', message)
  process.exit(1)
}

run().then(() => process.exit(0), fail)
