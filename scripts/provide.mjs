// Runs on any Node from 20 on, like packages.mjs.
import { spawnSync } from 'node:child_process'
import { existsSync } from 'node:fs'

const apt = '/usr/bin/apt-get'

function runApt(...args) {
  const asRoot = process.getuid?.() === 0 ? [] : ['sudo', '--non-interactive']
  // A computer that has just started may be busy with its updates.
  const [program, ...rest] = [...asRoot, apt, '-o', 'DPkg::Lock::Timeout=120', ...args]
  const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' }
  return spawnSync(program, rest, { stdio: ['ignore', 'ignore', 'inherit'], env }).status === 0
}

/**
 * For a tool that npm can't bring: answers whether it is there. Where Debian's packages may be installed without a
 * question they are, and elsewhere `missing` is said, with the command that does.
 */
export function provide({ name, isThere, packages, missing }) {
  if (isThere()) return true
  if (existsSync(apt)) {
    console.log(`Installing ${name}`)
    // One source of packages that does not answer says nothing of the others.
    runApt('update')
    if (runApt('install', '--yes', '--no-install-recommends', ...packages) && isThere()) return true
  }
  console.error(missing + (existsSync(apt) ? `: sudo apt-get install ${packages.join(' ')}` : '.'))
  return false
}
