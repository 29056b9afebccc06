import { existsSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { findBrowser } from '../src/platform/browsers.ts'
import { hasDisplay } from '../src/platform/display.ts'
import { provide } from './provide.mjs'

function isOnPath(program: string): boolean {
  return (process.env.PATH ?? '').split(delimiter).some((folder) => existsSync(join(folder, program)))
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
