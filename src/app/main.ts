import { flushCompileCache } from 'node:module'
import { join } from 'node:path'
import { desktop } from '../platform/desktop.ts'
import { showMessage } from '../platform/dialogs.ts'
import { hasDisplay } from '../platform/display.ts'
import { closeEngines } from '../platform/engine.ts'
import { choosePage } from '../platform/page.ts'
import { installPlatform } from '../platform/platform.ts'
import { endPrinting } from '../platform/printing.ts'
import { claimTaskbarButton } from '../platform/taskbar.ts'
import { openWindow, takeProfile, withinPatience } from '../platform/window.ts'
import { messageOf } from '../shared/messageOf.ts'
import { resolveActiveWorkspacePath } from './workspaces.ts'

/** Started by an installation's shortcut, and not from the source tree: the data then lies with the user's own. */
const packaged = process.argv.includes('--installed')

async function run(): Promise<void> {
  const system = desktop(packaged)
  installPlatform(system)
  const page = choosePage(packaged, process.env.ORVANTA_PAGE_SERVER)
  const folder = resolveActiveWorkspacePath()
  const headless = !hasDisplay()
  if (headless) console.log('There is no display: Orvanta runs without a visible window.')
  // The engine needs most of the start, in a process of its own. Meanwhile this one loads the back end and opens the
  // business.
  const profile = takeProfile(join(folder, 'chromium-session'))
  const opening = openWindow({ profile, headless, developerTools: page.byOrigin })
  opening.catch(() => {})
  const [{ startBackEnd, endBackEnd }, { handleRequest }, { armJobs }, { showPage, tellSessionExpired }] =
    await Promise.all([
      import('./backEnd.ts'),
      import('../gateway/gateway.ts'),
      import('../gateway/scheduler.ts'),
      import('./window.ts'),
    ])
  startBackEnd(folder, page)
  armJobs()
  const showing = opening.then(async (window) => {
    system.attach({ close: window.close, sessionExpired: (token) => tellSessionExpired(window, token) })
    await showPage(window, page, handleRequest)
    return window
  })
  // Counted from here: bringing a long history up to date may take longer than any window.
  const window = await withinPatience(showing)
  // From here on a fault in the background must not take the till away from its cashier.
  process.on('uncaughtException', (error) => console.error('Quillmart fault:', error))
  void claimTaskbarButton(window.process)
  // Node would keep what it compiled only at a proper end, and many a till is switched off at the wall.
  flushCompileCache()
  const { crashed } = await window.closed
  if (crashed)
    throw new Error('The window’s browser ended unexpectedly. Everything that was saved is safe. Start Orvanta again.')
  // The engines still write their data: the next start needs them whole.
  await Promise.all([window.close(), endPrinting(), endBackEnd()])
}

/** A run that fails says why and leaves nothing running. An installation has no console: there only the screen tells. */
async function fail(error: unknown): Promise<never> {
  const message = messageOf(error)
  console.error(`Orvanta has stopped: ${message}`)
  await Promise.all([closeEngines(), endPrinting()])
  if (hasDisplay()) await showMessage('Orvanta', message)
  process.exit(1)
}

run().then(() => process.exit(0), fail)
