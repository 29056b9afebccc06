import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync } from 'node:fs'
import { join } from 'node:path'

/** What the shortcuts start. Only an installation on Windows has it. */
const launcher = join(import.meta.dirname, '../../Orvanta.exe')

/**
 * The window belongs to the browser, whose own button in the taskbar would start the browser when someone pins it. The
 * launcher gives it our name. The window works without this, so a failure is only logged.
 */
export async function claimTaskbarButton(browser: number): Promise<void> {
  if (!existsSync(launcher)) return
  try {
    // Where Windows blocks the program, this itself throws.
    const child = spawn(launcher, [String(browser)], { stdio: 'ignore' })
    child.unref()
    await once(child, 'spawn')
  } catch (error) {
    console.error('Quillmart taskbar:', error)
  }
}
