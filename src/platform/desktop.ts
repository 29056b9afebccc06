import { spawn } from 'node:child_process'
import { dirname } from 'node:path'
import { APP_VERSION } from '../shared/version.ts'
import { choosePath, proposal } from './dialogs.ts'
import { liesWithin, systemFolders } from './folders.ts'
import type { Platform } from './platform.ts'
import { printToPdf } from './printing.ts'
import { protectedStorage, systemKeyring } from './secrets.ts'
import { windowsProgram } from './windows.ts'

/** What the platform needs of the window, which opens later than the platform is there. */
interface DesktopWindow {
  sessionExpired(token: string): void
  /** Ends the application, as when the person closes the window. */
  close(): void
}

function openFolder(path: string): void {
  const programs: Record<string, string> = {
    win32: windowsProgram('explorer.exe'),
    darwin: '/usr/bin/open',
  }
  const child = spawn(programs[process.platform] ?? 'xdg-open', [path], { detached: true, stdio: 'ignore' })
  child.on('error', (error) => console.error('Quillmart open folder:', error.message))
  child.unref()
}

/** The same program with the same arguments once more, as the last thing that this run does. */
function startAgain(): void {
  const args = [...process.execArgv, ...process.argv.slice(1)]
  if (process.platform === 'win32')
    spawn(process.execPath, args, { detached: true, stdio: 'ignore', windowsHide: true }).unref()
  // Elsewhere the new run takes over this process: whoever started it keeps hold of the application.
  else process.execve?.(process.execPath, [process.execPath, ...args])
}

/** The real desktop, of an installation or of a run from the source tree. The window is attached once it is open. */
export function desktop(packaged: boolean): Platform & { attach(window: DesktopWindow): void } {
  let window: DesktopWindow | undefined
  const folders = systemFolders(packaged)
  return {
    version: APP_VERSION,
    packaged,
    folders,
    protectedStorage: protectedStorage(() => systemKeyring(folders.dataRoot)),
    chooseFile: ({ title = 'Open', types, folder }) => choosePath({ kind: 'open', title, types, folder }),
    async chooseSaveFile({ title = 'Save', types, path }) {
      const chosen = await choosePath({ kind: 'save', title, types, ...proposal(path) })
      // Under the database's name, a paper would take the place of the books.
      if (chosen && liesWithin(dirname(chosen), folders.dataRoot))
        throw new Error('Orvanta keeps its own data in this folder. Choose another one.')
      return chosen
    },
    chooseFolder: ({ title = 'Choose a folder', folder }) => choosePath({ kind: 'folder', title, folder }),
    printToPdf,
    openFolder: async (path) => openFolder(path),
    relaunch() {
      process.once('exit', startAgain)
      window?.close()
    },
    sessionExpired: (token) => window?.sessionExpired(token),
    attach(opened) {
      window = opened
    },
  }
}
