// Runs on any Node from 18.18 on, like packages.mjs.
import { spawnSync } from 'node:child_process'
import { existsSync } from 'node:fs'

const apt = '/usr/bin/apt-get'

function install(packages) {
  // One source of packages that does not answer says nothing of the others. A computer that has just started may be busy
  // with its updates.
  const steps = `export DEBIAN_FRONTEND=noninteractive; ${apt} update
    ${apt} install --yes --no-install-recommends -o DPkg::Lock::Timeout=120 ${packages}`
  const [program, ...rest] = [...(process.getuid?.() === 0 ? [] : ['sudo', '--non-interactive']), 'sh', '-c', steps]
  spawnSync(program, rest, { stdio: ['ignore', 'inherit', 'inherit'] })
}

/**
 * For tools that npm can't bring. Where Debian's packages may be installed without a question they are, and elsewhere one
 * command is said that installs all of them. Where one is still missing that is not optional, this ends the process.
 */
export function provide(...tools) {
  const findMissing = () => tools.filter(({ isThere }) => !isThere())
  const packagesOf = (missing) => missing.flatMap(({ packages }) => packages).join(' ')
  let missing = findMissing()
  if (missing.length > 0 && existsSync(apt)) {
    console.log(`Installing ${missing.map(({ name }) => name).join(' and ')}`)
    install(packagesOf(missing))
    missing = findMissing()
  }
  if (missing.length === 0) return
  for (const tool of missing) console.error(tool.missing)
  if (existsSync(apt)) console.error(`On Debian, this installs it: sudo apt-get install ${packagesOf(missing)}`)
  if (missing.some(({ isOptional }) => !isOptional)) process.exit(1)
}
