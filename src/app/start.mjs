// An installation starts here. Plain JavaScript, since the first TypeScript file that is not taken from the cache makes
// Node load its whole type stripper, and the window would wait for that at every start.
import { enableCompileCache } from 'node:module'

enableCompileCache()
await import('./main.ts')
