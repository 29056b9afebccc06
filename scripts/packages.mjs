// Runs on any Node from 20 on, before anything is installed.
import { spawn, spawnSync } from 'node:child_process'
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { provide } from './provide.mjs'

const project = join(import.meta.dirname, '..')
const needed = 26

/** npm writes it at the end of an installation. */
const installedNote = 'node_modules/.package-lock.json'

function packagesIn(file) {
  try {
    return Object.entries(JSON.parse(readFileSync(join(project, file), 'utf8')).packages)
  } catch {
    return []
  }
}

/** The same versions as the lock asks for, but for those of other systems. */
function isInstalled() {
  const installed = new Map(packagesIn(installedNote))
  return (
    installed.size > 0 &&
    packagesIn('package-lock.json').every(
      ([path, { version, optional }]) =>
        !path || (optional && !installed.has(path)) || installed.get(path)?.version === version,
    )
  )
}

function ownNode() {
  const system = { linux: 'linux', win32: 'win' }[process.platform]
  const file = process.platform === 'win32' ? 'node.exe' : 'node'
  const path = join(project, `node_modules/node-${system}-${process.arch}/bin`, file)
  return existsSync(path) ? path : undefined
}

/**
 * Installs the packages that are missing. Comes back in the Node that the application is written for: this process when
 * it is one, else a new one that runs the same script, whose end is then this process's end.
 */
export async function prepare() {
  const isRecent = Number.parseInt(process.versions.node, 10) >= needed
  // A folder that was copied from another system brings the packages of that one.
  if (!isInstalled() || !(isRecent || ownNode())) {
    console.log('Installing packages')
    // A first installation, also one that was interrupted, starts from nothing. Later Windows could not remove the Node
    // that runs this very script.
    const command = existsSync(join(project, installedNote)) ? 'install --no-save' : 'ci'
    // npm is a script that Windows starts only through a shell; the words are constant.
    const { status } = spawnSync(`npm ${command} --include=dev --no-audit --no-fund`, {
      cwd: project,
      stdio: 'inherit',
      shell: true,
    })
    if (status !== 0) process.exit(status ?? 1)
  }
  if (isRecent) return
  const node = ownNode()
  if (!node) {
    console.error(`This system needs Node.js ${needed} or newer: https://nodejs.org`)
    process.exit(1)
  }
  const isThere = provide({
    name: 'a library that Node.js needs',
    isThere: () => spawnSync(node, ['--version']).status === 0,
    packages: ['libatomic1'],
    missing: 'The Node.js that came with the packages does not start without the library libatomic. Install it',
  })
  if (!isThere) process.exit(1)
  const child = spawn(node, process.argv.slice(1), { stdio: 'inherit' })
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => child.kill(signal))
  await new Promise(() => child.once('close', (code) => process.exit(code ?? 1)))
}
