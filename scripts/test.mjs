import { spawnSync } from 'node:child_process'
import { join } from 'node:path'
import { prepare } from './packages.mjs'
import { provide } from './provide.mjs'

await prepare()
const { buildPage } = await import('./page.ts')
const { browser } = await import('./tools.ts')
provide(browser)
buildPage()
const files = process.argv.length > 2 ? process.argv.slice(2) : ['tests/**/*.test.ts']
// A test that fails with its window open must not keep the run from ending. The limit leaves room for a busy machine.
const options = ['--test', '--test-timeout=300000', '--test-force-exit']
// The tests start the whole back end hundreds of times: it is compiled for the first of them only.
process.env.NODE_COMPILE_CACHE ??= join(import.meta.dirname, '../node_modules/.cache/compiled')
const { status } = spawnSync(process.execPath, [...options, ...files], { stdio: ['ignore', 'inherit', 'inherit'] })
process.exit(status ?? 1)
