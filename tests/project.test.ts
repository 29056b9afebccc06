/*
 * Runs the type checker and the style checker as child processes, then treats the import lines
 * under src as a graph and checks its direction. Two maps are built while the module loads: one of
 * all relative imports, one without type-only imports. The first must hold no ring; the second is
 * measured against the list of floors, where a folder's index is its height.
 */
import assert from 'node:assert/strict'
import { spawn } from 'node:child_process'
import { globSync, readFileSync } from 'node:fs'
import { join, relative, sep } from 'node:path'
import { test } from 'node:test'

const project = join(import.meta.dirname, '..')

async function passes(...command: string[]): Promise<void> {
  const child = spawn(process.execPath, command, { cwd: project, stdio: ['ignore', 'pipe', 'pipe'] })
  let said = ''
  for (const output of [child.stdout, child.stderr]) output.setEncoding('utf8').on('data', (text) => (said += text))
  // Waits for close rather than exit, because by then both output streams have ended and the
  // failure message holds the whole report.
  const code = await new Promise((resolve) => child.once('close', resolve))
  assert.equal(code, 0, said)
}

test('types', () => passes('node_modules/typescript/bin/tsc', '--project', '.'))

test('style', () => passes('node_modules/@biomejs/biome/bin/biome', 'check', '--error-on-warnings'))

/**
 * The pattern needs its g flag, since matchAll throws without it. Paths are resolved from the
 * importing file's folder, so '../b/x.ts' in src/a/y.ts becomes src/b/x.ts, the same form as the
 * map's keys.
 */
const importsOf = (lines: RegExp) =>
  new Map(
    globSync('src/**/*.{ts,tsx}', { cwd: project }).map((file) => {
      const found = readFileSync(join(project, file), 'utf8').matchAll(lines)
      return [file, [...found].map(([, path = '']) => relative(project, join(project, file, '..', path)))] as const
    }),
  )
const allImports = importsOf(/^(?:import|export) (?:[^'"]*? from )?'(\.[^']+\.tsx?)'/gm)
/** What a file needs when it runs: types are gone by then. */
const needs = importsOf(/^(?:import|export) (?!type )(?:[^'"]*? from )?'(\.[^']+\.tsx?)'/gm)

test('imports point one way, those of types too', () => {
  const done = new Set<string>()
  function visit(file: string, path: string[]): void {
    assert.ok(
      !path.includes(file),
      `These files import one another: ${[...path.slice(path.indexOf(file)), file].join(' → ')}`,
    )
    if (done.has(file)) return
    for (const next of allImports.get(file) ?? []) visit(next, [...path, file])
    // Marked only after its imports were walked, so a file that is done can't be part of a ring
    // and needs no second visit.
    done.add(file)
  }
  for (const file of allImports.keys()) visit(file, [])
})

/** From the bottom up; the folders of one line stand on the same floor. */
const floors = [
  ['shared'],
  ['platform'],
  ['db'],
  ['journal', 'gateway'],
  ['auth', 'business'],
  ['catalog', 'stock'],
  ['sales', 'documents'],
  ['finance'],
  ['tenders', 'intake'],
  ['purchase_orders', 'quotations', 'suppliers'],
  ['sync'],
  ['services'],
  ['reports'],
  ['connected'],
  ['app'],
  ['ui'],
]

const folderOf = (file: string) => file.split(sep)[1] ?? ''
/**
 * A folder that is missing from the list gives -1, and so does a file directly in src.
 */
const floorOf = (file: string) => floors.findIndex((folders) => folders.includes(folderOf(file)))

function allNeeds(file: string, found = new Set<string>()): Set<string> {
  // Each file is added before its own imports are followed, so the walk ends even if files import
  // one another.
  for (const next of needs.get(file) ?? []) if (!found.has(next)) allNeeds(next, found.add(next))
  return found
}

test('the ground knows nothing of what stands on it', () => {
  const onlyShared = ['shared', 'platform', 'db', 'ui']
  for (const [file, imports] of needs) {
    assert.ok(floorOf(file) >= 0, `${file} stands on no floor`)
    for (const imported of imports) {
      const [own, other] = [folderOf(file), folderOf(imported)]
      // The four folders named above may import only themselves and shared. The others may import
      // anything but app and ui.
      const allowed = other === own || (onlyShared.includes(own) ? other === 'shared' : !['app', 'ui'].includes(other))
      assert.ok(allowed, `${file} must not import ${imported}`)
    }
  }
})

// A file in db, on floor 2, may import one from stock only if everything that one needs lies in
// stock or on floors 0 to 2.
test('a file reaches upward only for one that brings no other higher folder along', () => {
  for (const [file, imports] of needs)
    for (const imported of imports.filter((other) => floorOf(other) > floorOf(file)))
      for (const brought of allNeeds(imported))
        assert.ok(
          folderOf(brought) === folderOf(imported) || floorOf(brought) <= floorOf(file),
          `${file} imports ${imported}, which needs ${brought}`,
        )
})
