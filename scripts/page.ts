import { spawnSync } from 'node:child_process'
import { mkdirSync, readdirSync, statSync, utimesSync } from 'node:fs'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'

const project = join(import.meta.dirname, '..')
/** Its time is when its build began: what was edited meanwhile counts as newer. */
const page = join(project, 'dist/index.html')
/** All that the page may be made of; a folder's own time tells of files that came or went. */
const sources = ['src/ui', 'src/shared', 'vite.config.ts', 'package-lock.json']

function isCurrent(): boolean {
  const built = statSync(page, { throwIfNoEntry: false })?.mtimeMs
  if (built === undefined) return false
  const isOlder = (path: string): boolean => {
    const stat = statSync(path)
    return stat.mtimeMs < built && (!stat.isDirectory() || readdirSync(path).every((name) => isOlder(join(path, name))))
  }
  return sources.every((source) => isOlder(join(project, source)))
}

/** Builds the page when something that it is made of has changed. Several processes may ask at once: one builds. */
export function buildPage(): void {
  if (isCurrent()) return
  const cache = join(project, 'node_modules/.cache')
  mkdirSync(cache, { recursive: true })
  // The system frees this lock by itself when its holder dies.
  const lock = new DatabaseSync(join(cache, 'page.lock'), { timeout: 120_000 })
  try {
    lock.exec('BEGIN EXCLUSIVE')
    if (isCurrent()) return
    const started = new Date()
    const vite = join(project, 'node_modules/vite/bin/vite.js')
    const { status, stdout, stderr } = spawnSync(process.execPath, [vite, 'build', '--logLevel', 'warn'], {
      cwd: project,
      encoding: 'utf8',
    })
    if (status !== 0) throw new Error(`The page could not be built\n${stdout}${stderr}`)
    utimesSync(page, started, started)
  } finally {
    lock.close()
  }
}
