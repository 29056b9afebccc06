import { execFileSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { arch, homedir, hostname, platform } from 'node:os'
import { join } from 'node:path'

/** Part of every installation's id, so the same in every release. */
const LABEL = 'orvanta-installation'

/** The registry's query tool by its own path: a program of that name elsewhere on the path is not asked. */
export function machineGuidQuery(systemRoot: string): { file: string; args: string[] } {
  return {
    file: join(systemRoot, 'System32', 'reg.exe'),
    args: ['query', 'HKLM\\SOFTWARE\\Microsoft\\Cryptography', '/v', 'MachineGuid'],
  }
}

export function readMachineGuid(output: string): string | undefined {
  return /MachineGuid\s+REG_SZ\s+(.*)/i.exec(output)?.[1]?.trim() || undefined
}

function machineGuid(): string | undefined {
  if (process.platform !== 'win32') return undefined
  try {
    const { file, args } = machineGuidQuery(process.env.SystemRoot ?? 'C:\\Windows')
    const output = execFileSync(file, args, {
      encoding: 'utf8',
      timeout: 3000,
      windowsHide: true,
      stdio: ['ignore', 'pipe', 'ignore'],
    })
    return readMachineGuid(output)
  } catch {
    return undefined
  }
}

/** Names this computer towards the maker and the cloud: stable across restarts and businesses. */
export function getInstallationId(): string {
  const source = machineGuid() ?? [hostname(), platform(), arch(), homedir()].join('|')
  const digest = createHash('sha256').update(`${LABEL}|${source}`).digest('hex').toUpperCase()
  return `ORVA-${[0, 4, 8, 12].map((from) => digest.slice(from, from + 4)).join('-')}`
}
