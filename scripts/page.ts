import { spawnSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { mkdirSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'

const project = join(import.meta.dirname, '..')
/** All that the page may be made of. */
const sources = ['src/ui', 'src/shared', 'vite.config.ts', 'package.json', 'package-lock.json']
/** Stands beside the built page and holds the state of its sources. */
const note = join(project, 'dist/made-from')

/** Differs also where an older version was laid over a newer one. */
function stateOfSources(): string {
  const hash = createHash('sha256')
  const add = (path: string) => {
    const stat = statSync(path)
    if (stat.isDirectory()) for (const name of readdirSync(path)) add(join(path, name))
    else hash.update(`${path} ${stat.size} ${stat.mtimeMs}\n`)
  }
  for (const source of sources) add(join(project, source))
  return hash.digest('hex')
}

function isMadeFrom(state: string): boolean {
  try {
    return readFileSync(note, 'utf8') === state
  } catch {
    return false
  }
}

/** Builds the page when something that it is made of has changed. Several processes may ask at once: one builds. */
export function buildPage(): void {
  if (isMadeFrom(stateOfSources())) return
  const cache = join(project, 'node_modules/.cache')
  mkdirSync(cache, { recursive: true })
  // The system frees this lock by itself when its holder dies.
  const lock = new DatabaseSync(join(cache, 'page.lock'), { timeout: 120_000 })
  try {
    lock.exec('BEGIN EXCLUSIVE')
    // Before the build: what is edited meanwhile counts as changed.
    const state = stateOfSources()
    if (isMadeFrom(state)) return
    const vite = join(project, 'node_modules/vite/bin/vite.js')
    const { status, stdout, stderr } = spawnSync(process.execPath, [vite, 'build', '--logLevel', 'warn'], {
      cwd: project,
      encoding: 'utf8',
    })
    if (status !== 0) throw new Error(`The page could not be built\n${stdout}${stderr}`)
    writeFileSync(note, state)
  } finally {
    lock.close()
  }
}
