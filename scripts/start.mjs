import module from 'node:module'
import { prepare } from './packages.mjs'

await prepare()
module.enableCompileCache()
const { buildPage } = await import('./page.ts')
const { provideBrowser } = await import('./browser.ts')
provideBrowser()
buildPage()
await import('../src/app/main.ts')
