import { execFileSync } from 'node:child_process'

/** The query tool by its own path: a program of that name elsewhere on the path is not asked. */
export function registryQuery(systemRoot: string, key: string, name: string): { file: string; args: string[] } {
  return { file: `${systemRoot}\\System32\\reg.exe`, args: ['query', key, '/v', name] }
}

export function readRegistryValue(output: string, name: string): string | undefined {
  return new RegExp(`^\\s*${name}\\s+REG_(?:EXPAND_)?SZ\\s+(.*)$`, 'im').exec(output)?.[1]?.trim() || undefined
}

/** A text of the Windows registry; nothing where it can't be read, and on every other system. */
export function registryValue(key: string, name: string): string | undefined {
  if (process.platform !== 'win32') return undefined
  try {
    const { file, args } = registryQuery(process.env.SystemRoot ?? 'C:\\Windows', key, name)
    const stdio = ['ignore', 'pipe', 'ignore'] as const
    return readRegistryValue(
      execFileSync(file, args, { encoding: 'utf8', timeout: 3000, windowsHide: true, stdio: [...stdio] }),
      name,
    )
  } catch {
    return undefined
  }
}
