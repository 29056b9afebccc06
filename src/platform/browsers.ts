import { accessSync, constants } from 'node:fs'
import { delimiter, join } from 'node:path'

/** Where each system keeps a browser whose engine can show the window; the first that exists serves. */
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

export function findBrowser(): string | undefined {
  return browserPlaces(process.platform, process.env).find((path) => {
    try {
      accessSync(path, constants.X_OK)
      return true
    } catch {
      return false
    }
  })
}
