import { prepare } from './packages.mjs'

await prepare()
const { provideInstallerMaker } = await import('./tools.ts')
const { makeInstaller } = await import('./installer/make.ts')
provideInstallerMaker()
console.log(`Made ${makeInstaller()}`)
