import { spawnSync } from 'node:child_process'
import { prepare } from './packages.mjs'

await prepare()
const { buildPage } = await import('./page.ts')
const { provideBrowser } = await import('./tools.ts')
provideBrowser()
buildPage()
const files = process.argv.length > 2 ? process.argv.slice(2) : ['tests/**/*.test.ts']
// A test that fails with its window open must not keep the run from ending.
const options = ['--test', '--test-timeout=120000', '--test-force-exit']
const { status } = spawnSync(process.execPath, [...options, ...files], { stdio: ['ignore', 'inherit', 'inherit'] })
process.exit(status ?? 1)
