import { spawnSync } from 'node:child_process'
import { existsSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { findBrowser } from '../src/platform/browsers.ts'
import { hasDisplay } from '../src/platform/display.ts'

/** A program of the system that npm can't bring. */
interface Tool {
  readonly name: string
  readonly isThere: () => boolean
  /** Debian's. */
  readonly packages: readonly string[]
  /** What is said where it can't be installed. */
  readonly missing: string
}

const apt = '/usr/bin/apt-get'

function isOnPath(program: string): boolean {
  return (process.env.PATH ?? '').split(delimiter).some((folder) => existsSync(join(folder, program)))
}

function runApt(...args: string[]): boolean {
  const asRoot = process.getuid?.() === 0 ? [] : ['sudo', '--non-interactive']
  // A computer that has just started may be busy with its updates.
  const [program = apt, ...rest] = [...asRoot, apt, '-o', 'DPkg::Lock::Timeout=120', ...args]
  const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' }
  return spawnSync(program, rest, { stdio: ['ignore', 'ignore', 'inherit'], env }).status === 0
}

/** Where the system's packages may be installed without a question, the tool is. Answers whether it is there. */
function provide({ name, isThere, packages, missing }: Tool): boolean {
  if (isThere()) return true
  if (existsSync(apt)) {
    console.log(`Installing ${name}`)
    // One source of packages that does not answer says nothing of the others.
    runApt('update')
    if (runApt('install', '--yes', '--no-install-recommends', ...packages) && isThere()) return true
  }
  console.error(missing + (existsSync(apt) ? `: sudo apt-get install ${packages.join(' ')}` : '.'))
  return false
}

export function provideBrowser(): void {
  const isThere = provide({
    name: 'a browser for the window',
    isThere: () => Boolean(findBrowser()),
    packages: ['chromium', 'chromium-sandbox', 'fonts-liberation'],
    missing: 'The window needs Microsoft Edge, Google Chrome or Chromium. Install one of them',
  })
  if (!isThere) process.exit(1)
}

/** The till sells without them, so the start goes on. */
export function provideFileDialogs(): void {
  if (process.platform !== 'linux' || !hasDisplay()) return
  provide({
    name: 'a program for file dialogs',
    isThere: () => isOnPath('zenity') || isOnPath('kdialog'),
    packages: ['zenity'],
    missing: 'Choosing and saving files needs zenity or kdialog. Install one of them',
  })
}

export function provideInstallerMaker(): void {
  const isThere = provide({
    name: 'the maker of installers',
    isThere: () => isOnPath('makensis'),
    packages: ['nsis'],
    missing: 'The installer is made on Linux, by NSIS. Install it',
  })
  if (!isThere) process.exit(1)
}
