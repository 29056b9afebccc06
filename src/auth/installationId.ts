import { createHash } from 'node:crypto'
import { arch, homedir, hostname, platform } from 'node:os'
import { registryValue } from '../platform/windows.ts'

/** Part of every installation's id, so the same in every release. */
const LABEL = 'orvanta-installation'

/** Names this computer towards the maker and the cloud: stable across restarts and businesses. */
export function getInstallationId(): string {
  const source =
    registryValue('HKLM\\SOFTWARE\\Microsoft\\Cryptography', 'MachineGuid') ??
    [hostname(), platform(), arch(), homedir()].join('|')
  const digest = createHash('sha256').update(`${LABEL}|${source}`).digest('hex').toUpperCase()
  return `ORVA-${[0, 4, 8, 12].map((from) => digest.slice(from, from + 4)).join('-')}`
}
