import module from 'node:module'
import { join } from 'node:path'
import { prepare } from './packages.mjs'
import { provide } from './provide.mjs'

await prepare()
// A pinned button may start the application from any folder; the data of a run from the source tree lie in this one.
process.chdir(join(import.meta.dirname, '..'))
module.enableCompileCache()
const { buildPage } = await import('./page.ts')
const { browser, fileDialogs } = await import('./tools.ts')
provide(browser, fileDialogs)
buildPage()
await import('../src/app/main.ts')
