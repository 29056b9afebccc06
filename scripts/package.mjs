/*
 * Builds the Windows installer, importing the TypeScript only once prepare() has provided packages
 * and a fitting Node.
 */
import { prepare } from './packages.mjs'
import { provide } from './provide.mjs'

await prepare()
const { installerMaker } = await import('./tools.ts')
const { makeInstaller } = await import('./installer/make.ts')
provide(installerMaker)
console.log(`Made ${makeInstaller()}`)
