import { existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { glob, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { takeLock } from './lock.ts'

/**
 * Where the window keeps its data: the first folder that no running application holds, since a browser would hand its
 * window over to the other one.
 */
export function takeProfile(folder: string): string {
  for (let number = 1; ; number++) {
    const profile = number === 1 ? folder : `${folder}-${number}`
    if (takeLock(join(profile, 'in-use'))) return profile
  }
}

/** The window belongs to everyone at the till: the browser must not offer to keep what is typed into it. */
export function prepareProfile(profile: string): void {
  // Left by a browser that was killed; after the computer got another name the next one would refuse to start.
  for (const name of ['SingletonLock', 'SingletonCookie', 'SingletonSocket'])
    rmSync(join(profile, name), { force: true })
  const file = join(profile, 'Default', 'Preferences')
  if (existsSync(file)) return
  mkdirSync(join(profile, 'Default'), { recursive: true })
  const preferences = {
    credentials_enable_service: false,
    profile: { password_manager_enabled: false },
    autofill: { profile_enabled: false, credit_card_enabled: false },
    translate: { enabled: false },
  }
  writeFileSync(file, JSON.stringify(preferences))
}

/** The number of the process that uses such a folder follows in its name. */
const FRESH = 'orvanta-browser-'

/** For one browser alone, which `removeProfile` follows. */
export function freshProfile(): string {
  return mkdtempSync(join(tmpdir(), `${FRESH}${process.pid}-`))
}

function isRunning(id: number): boolean {
  try {
    return process.kill(id, 0)
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EPERM'
  }
}

/** Also what a computer left behind that was switched off at the wall. Windows may hold files for longer than we wait. */
export async function removeProfile(profile: string): Promise<void> {
  const remove = (path: string) => rm(path, { recursive: true, force: true, maxRetries: 3 }).catch(() => {})
  await remove(profile)
  for await (const name of glob(`${FRESH}*`, { cwd: tmpdir() }))
    if (!isRunning(Number.parseInt(name.slice(FRESH.length), 10))) await remove(join(tmpdir(), name))
}
