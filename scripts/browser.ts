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
    const asRoot = process.getuid?.() === 0 ? [apt] : ['sudo', '--non-interactive', apt]
    const run = (...args: string[]) => {
      const [program = apt, ...first] = asRoot
      const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' }
      return spawnSync(program, [...first, ...args], { stdio: ['ignore', 'ignore', 'inherit'], env }).status === 0
    }
    if (run('update') && run('install', '--yes', '--no-install-recommends', ...packages) && findBrowser()) return
  }
  const command = existsSync(apt) ? `: sudo apt-get install ${packages.join(' ')}` : '.'
  console.error(`The window needs Microsoft Edge, Google Chrome or Chromium. Install one of them${command}`)
  process.exit(1)
}
