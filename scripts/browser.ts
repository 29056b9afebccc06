import { spawnSync } from 'node:child_process'
import { existsSync } from 'node:fs'
import { findBrowser } from '../src/platform/browsers.ts'
import { hasDisplay } from '../src/platform/display.ts'

const apt = '/usr/bin/apt-get'

/** The window needs a browser. Where the system's packages may be installed without a question, it is. */
export function provideBrowser(): void {
  if (findBrowser()) return
  const packages = ['chromium', 'chromium-sandbox', 'fonts-liberation', ...(hasDisplay() ? ['zenity'] : [])]
  if (existsSync(apt)) {
    console.log('Installing a browser for the window')
    const asRoot = process.getuid?.() === 0 ? [] : ['sudo', '--non-interactive']
    const run = (...args: string[]) => {
      // A computer that has just started may be busy with its updates.
      const [program = apt, ...rest] = [...asRoot, apt, '-o', 'DPkg::Lock::Timeout=120', ...args]
      const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' }
      return spawnSync(program, rest, { stdio: ['ignore', 'ignore', 'inherit'], env }).status === 0
    }
    // One source of packages that does not answer says nothing of the others.
    run('update')
    if (run('install', '--yes', '--no-install-recommends', ...packages) && findBrowser()) return
  }
  const command = existsSync(apt) ? `: sudo apt-get install ${packages.join(' ')}` : '.'
  console.error(`The window needs Microsoft Edge, Google Chrome or Chromium. Install one of them${command}`)
  process.exit(1)
}
