/*
 * Tells an owner the program's version and platform, and where the open database lies and how
 * large it is.
 */
import { statSync } from 'node:fs'
import { getDatabasePath } from '../db/open.ts'
import { operation } from '../gateway/operation.ts'
import { platform } from '../platform/platform.ts'

export const system = {
  appInfo: operation({ roles: ['owner'] }, () => ({
    name: 'Orvanta',
    version: platform().version,
    platform: process.platform as string,
  })),
  databaseInfo: operation({ roles: ['owner'] }, () => {
    const path = getDatabasePath()
    // In bytes, of this one file.
    return { path, size: statSync(path).size }
  }),
}
