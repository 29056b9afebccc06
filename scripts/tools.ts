/*
 * Describes outside programs as records for provide(), which calls isThere, may install the
 * packages, calls isThere again and prints missing for what is still absent. So isThere has to
 * look afresh at each call.
 */
import { existsSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { findBrowser } from '../src/platform/browsers.ts'
import { hasDisplay } from '../src/platform/display.ts'

function isOnPath(program: string): boolean {
  return (process.env.PATH ?? '').split(delimiter).some((folder) => existsSync(join(folder, program)))
}

export const browser = {
  name: 'a browser for the window',
  isThere: () => Boolean(findBrowser()),
  packages: ['chromium', 'chromium-sandbox', 'fonts-liberation'],
  missing: 'The window needs Microsoft Edge, Google Chrome or Chromium.',
}

/** The till sells without them. */
export const fileDialogs = {
  name: 'a program for file dialogs',
  // False only on Linux with a display and neither program on the path: in every other case
  // provide() has nothing to install or say.
  isThere: () => process.platform !== 'linux' || !hasDisplay() || isOnPath('zenity') || isOnPath('kdialog'),
  packages: ['zenity'],
  missing: 'Choosing and saving files needs zenity or kdialog.',
  isOptional: true,
}

export const installerMaker = {
  name: 'the maker of installers',
  isThere: () => isOnPath('makensis'),
  packages: ['nsis'],
  missing: 'The installer is made on Linux, by NSIS.',
}
