import assert from 'node:assert/strict'
import { spawn } from 'node:child_process'
import { globSync, readFileSync } from 'node:fs'
import { join, relative } from 'node:path'
import { test } from 'node:test'

const project = join(import.meta.dirname, '..')

async function passes(...command: string[]): Promise<void> {
  const child = spawn(process.execPath, command, { cwd: project, stdio: ['ignore', 'pipe', 'pipe'] })
  let said = ''
  for (const output of [child.stdout, child.stderr]) output.setEncoding('utf8').on('data', (text) => (said += text))
  const code = await new Promise((resolve) => child.once('close', resolve))
  assert.equal(code, 0, said)
}

test('types', () => passes('node_modules/typescript/bin/tsc', '--project', '.'))

test('style', () => passes('node_modules/@biomejs/biome/bin/biome', 'check', '--error-on-warnings'))

/** Each file with the files that it needs when it runs; a type is no need. */
const needs = new Map(
  globSync('src/**/*.{ts,tsx}', { cwd: project }).map((file) => {
    const text = readFileSync(join(project, file), 'utf8')
    const imports = text.matchAll(/^(?:import|export) (?!type )(?:[^'"]*? from )?'(\.[^']+\.tsx?)'/gm)
    return [file, [...imports].map(([, path = '']) => relative(project, join(project, file, '..', path)))] as const
  }),
)

test('imports point one way', () => {
  const done = new Set<string>()
  function visit(file: string, path: string[]): void {
    assert.ok(
      !path.includes(file),
      `These files import one another: ${[...path.slice(path.indexOf(file)), file].join(' → ')}`,
    )
    if (done.has(file)) return
    for (const next of needs.get(file) ?? []) visit(next, [...path, file])
    done.add(file)
  }
  for (const file of needs.keys()) visit(file, [])
})

test('the ground knows nothing of what stands on it', () => {
  const mayImport: Record<string, string[]> = {
    shared: [],
    platform: ['shared'],
    db: ['shared'],
    ui: ['shared'],
  }
  // The one list that names every subject's migration.
  const lists = new Set(['src/db/chain.ts'])
  for (const [file, imports] of needs) {
    const folder = file.split('/')[1] ?? ''
    const allowed = mayImport[folder]
    if (!allowed || lists.has(file)) continue
    for (const imported of imports) {
      const other = imported.split('/')[1] ?? ''
      assert.ok(other === folder || allowed.includes(other), `${file} must not import ${imported}`)
    }
  }
})
