import { readFileSync, realpathSync } from 'node:fs'
import { homedir } from 'node:os'
import { join, resolve, sep } from 'node:path'
import type { Platform } from './platform.ts'
import { registryValue } from './windows.ts'

/** People move their documents, to a cloud folder or another drive: the system knows where they are. */
function documents(home: string): string {
  if (process.platform === 'win32') {
    const shellFolders = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Explorer\\User Shell Folders'
    const path = registryValue(shellFolders, 'Personal')
    if (path) return path.replace(/%([^%]+)%/g, (whole, name) => process.env[name] ?? whole)
  } else if (process.platform === 'linux') {
    try {
      const config = process.env.XDG_CONFIG_HOME || join(home, '.config')
      const path = readFileSync(join(config, 'user-dirs.dirs'), 'utf8').match(/^XDG_DOCUMENTS_DIR="(.+)"$/m)?.[1]
      if (path) return path.replace('$HOME', home)
    } catch {
      // Most systems without a desktop have no such list.
    }
  }
  return join(home, 'Documents')
}

function applicationData(home: string): string {
  if (process.platform === 'win32') return process.env.APPDATA ?? join(home, 'AppData', 'Roaming')
  if (process.platform === 'darwin') return join(home, 'Library', 'Application Support')
  return process.env.XDG_CONFIG_HOME || join(home, '.config')
}

export function systemFolders(packaged: boolean): Platform['folders'] {
  const home = homedir()
  return {
    get documents() {
      return documents(home)
    },
    dataRoot: packaged ? join(applicationData(home), 'Quillmart') : join(process.cwd(), '.uat', 'desktop'),
  }
}

/** Letter case doesn't tell folders apart on Windows. */
export function comparable(path: string): string {
  return process.platform === 'win32' ? path.toLowerCase() : path
}

export function isWithin(path: string, root: string): boolean {
  return path === root || path.startsWith(root.endsWith(sep) ? root : root + sep)
}

/** With every link followed. What the system can't resolve, as a folder on some virtual disks, is taken as written. */
function physical(folder: string): string {
  try {
    return comparable(realpathSync.native(folder))
  } catch {
    return comparable(resolve(folder))
  }
}

export const liesWithin = (folder: string, root: string) => isWithin(physical(folder), physical(root))
