import { execFileSync } from 'node:child_process'

/** A program and its arguments as they are: no shell ever reads them. */
export interface Command {
  readonly program: string
  readonly args: readonly string[]
  readonly env?: Readonly<Record<string, string>>
}

/** A program of Windows by its own path: one of that name elsewhere on the path is not asked. */
export function windowsProgram(place: string): string {
  return `${process.env.SystemRoot ?? 'C:\\Windows'}\\${place}`
}

/**
 * Runs a constant script; what comes from outside reaches it as data in its environment. The script can be read by
 * everyone: virus scanners take an encoded one for an attack.
 */
export function powerShell(script: string, env: Readonly<Record<string, string>>) {
  return {
    program: windowsProgram('System32\\WindowsPowerShell\\v1.0\\powershell.exe'),
    args: ['-NoProfile', '-STA', '-Command', script],
    env,
  }
}

export function registryQuery(key: string, name: string) {
  return { program: windowsProgram('System32\\reg.exe'), args: ['query', key, '/v', name] }
}

export function readRegistryValue(output: string, name: string): string | undefined {
  return new RegExp(`^\\s*${name}\\s+REG_(?:EXPAND_)?SZ\\s+(.*)$`, 'im').exec(output)?.[1]?.trim() || undefined
}

const registryScript = `
$ErrorActionPreference = 'Stop'
[Console]::OutputEncoding = New-Object Text.UTF8Encoding $false
[Console]::Write((Get-ItemPropertyValue -LiteralPath ('Registry::' + $env:ORVANTA_KEY) -Name $env:ORVANTA_NAME))
`

/** What the program prints; nothing where it fails. */
function outputOf({ program, args, env }: Command, timeout: number): string {
  try {
    return execFileSync(program, args, {
      env: { ...process.env, ...env },
      encoding: 'utf8',
      timeout,
      windowsHide: true,
      stdio: ['ignore', 'pipe', 'ignore'],
    })
  } catch {
    return ''
  }
}

/** PowerShell's answers, by what the quick tool made of them: it takes seconds to start. */
const spelled = new Map<string, string>()

/** The quick tool prints in the console's old code page: an "é" arrives broken, a letter that the page lacks as "?". */
export function askRegistry(key: string, name: string, ask: typeof outputOf): string | undefined {
  const output = ask(registryQuery(key, name), 3000)
  const value = readRegistryValue(output, name)
  if (!value || !/[\uFFFD?]/.test(value)) return value
  if (!spelled.has(output))
    spelled.set(output, ask(powerShell(registryScript, { ORVANTA_KEY: key, ORVANTA_NAME: name }), 15_000))
  return spelled.get(output) || undefined
}

/** A text of the Windows registry; nothing where it can't be read, and on every other system. */
export function registryValue(key: string, name: string): string | undefined {
  return process.platform === 'win32' ? askRegistry(key, name, outputOf) : undefined
}
