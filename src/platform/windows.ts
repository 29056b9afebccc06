import { execFileSync } from 'node:child_process'

/** A program of Windows by its own path: one of that name elsewhere on the path is not asked. */
export function windowsProgram(place: string): string {
  return `${process.env.SystemRoot ?? 'C:\\Windows'}\\${place}`
}

/** Runs a constant script; what comes from outside reaches it as data in its environment. */
export function powerShell(script: string, env: Readonly<Record<string, string>>) {
  return {
    program: windowsProgram('System32\\WindowsPowerShell\\v1.0\\powershell.exe'),
    args: ['-NoProfile', '-STA', '-EncodedCommand', Buffer.from(script, 'utf16le').toString('base64')],
    env,
  }
}

export function registryQuery(key: string, name: string) {
  return { program: windowsProgram('System32\\reg.exe'), args: ['query', key, '/v', name] }
}

export function readRegistryValue(output: string, name: string): string | undefined {
  return new RegExp(`^\\s*${name}\\s+REG_(?:EXPAND_)?SZ\\s+(.*)$`, 'im').exec(output)?.[1]?.trim() || undefined
}

/** A text of the Windows registry; nothing where it can't be read, and on every other system. */
export function registryValue(key: string, name: string): string | undefined {
  if (process.platform !== 'win32') return undefined
  try {
    const { program, args } = registryQuery(key, name)
    const output = execFileSync(program, args, {
      encoding: 'utf8',
      timeout: 3000,
      windowsHide: true,
      stdio: ['ignore', 'pipe', 'ignore'],
    })
    return readRegistryValue(output, name)
  } catch {
    return undefined
  }
}
