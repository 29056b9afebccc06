import { join } from 'node:path'
import { handleRequest, trustPage } from '../gateway/gateway.ts'
import { desktop, hasDisplay } from '../platform/desktop.ts'
import { showMessage } from '../platform/dialogs.ts'
import { choosePage } from '../platform/page.ts'
import { installPlatform } from '../platform/platform.ts'
import { type AppWindow, openWindow, takeProfile } from '../platform/window.ts'
import { openBusiness } from './backEnd.ts'
import { showPage, tellSessionExpired } from './window.ts'
import { resolveActiveWorkspacePath } from './workspaces.ts'

/** Started by an installation's shortcut, and not from the source tree: the data then lies with the user's own. */
const packaged = process.argv.includes('--installed')

let window: AppWindow | undefined
installPlatform(
  desktop(packaged, () => {
    const open = window
    return open && { close: open.close, sessionExpired: (token) => tellSessionExpired(open, token) }
  }),
)

async function start(): Promise<void> {
  const page = choosePage(packaged, process.env.ORVANTA_PAGE_SERVER)
  const headless = !hasDisplay()
  if (headless) console.log('There is no display: Orvanta runs without a visible window.')
  // The engine takes most of the start. It works in a process of its own while this one opens the business.
  const profile = takeProfile(join(resolveActiveWorkspacePath(), 'chromium-session'))
  const opening = openWindow({ profile, headless })
  openBusiness()
  trustPage(page)
  window = await opening
  await showPage(window, page, handleRequest)
  await window.closed
  // The engine still writes its data: the next start needs them whole.
  await window.close()
}

/** A start that fails says why, on the screen too, and leaves nothing running. */
async function fail(error: unknown): Promise<never> {
  const message = error instanceof Error ? error.message : String(error)
  console.error(`Orvanta could not start: ${message}`)
  if (hasDisplay()) await showMessage('Orvanta', message)
  process.exit(1)
}

start().then(() => process.exit(0), fail)
