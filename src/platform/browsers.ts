import { accessSync, constants, readdirSync } from 'node:fs'
import { delimiter, dirname, join } from 'node:path'

/** Where each system keeps a browser whose engine can show the window, the first choice first. */
export function browserPlaces(system: string, env: Readonly<Record<string, string | undefined>>): string[] {
  if (system === 'win32') {
    const programs = [env['ProgramFiles(x86)'], env.ProgramFiles, env.LOCALAPPDATA].filter((folder) => folder)
    return ['Microsoft\\Edge\\Application\\msedge.exe', 'Google\\Chrome\\Application\\chrome.exe'].flatMap((program) =>
      programs.map((folder) => `${folder}\\${program}`),
    )
  }
  if (system === 'darwin')
    return ['Google Chrome', 'Microsoft Edge', 'Chromium'].map(
      (name) => `/Applications/${name}.app/Contents/MacOS/${name}`,
    )
  // Debian's own start script in /usr/bin does nothing that the window needs and costs a tenth of a second.
  const names = ['google-chrome-stable', 'google-chrome', 'chromium', 'chromium-browser', 'microsoft-edge-stable']
  const folders = (env.PATH || '/usr/local/bin:/usr/bin:/bin').split(delimiter)
  return ['/usr/lib/chromium/chromium', ...names.flatMap((name) => folders.map((folder) => join(folder, name)))]
}

/** The first of late 2023: older ones lack what the page is made of, and would show a blank window or a broken till. */
export const OLDEST_BROWSER = 119

/** On Windows a folder beside the program bears the version's name; two do while an update waits for the next start. */
function isNewEnough(browser: string): boolean {
  const versions = readdirSync(dirname(browser)).filter((name) => /^\d+(\.\d+){3}$/.test(name))
  return versions.length === 0 || versions.some((name) => Number.parseInt(name, 10) >= OLDEST_BROWSER)
}

/**
 * The first choice, or after so many `turns` the next one. One that is known to be too old serves only where there is no
 * other: its start then says what to do.
 */
export function findBrowser(turns = 0, places = browserPlaces(process.platform, process.env)): string | undefined {
  const found = places.filter((path) => {
    try {
      accessSync(path, constants.X_OK)
      return true
    } catch {
      return false
    }
  })
  const fit = found.filter(isNewEnough)
  const choice = fit.length > 0 ? fit : found
  return choice[turns % choice.length]
}
