import { statSync } from 'node:fs'
import { getDatabasePath } from '../db/open.ts'
import { type Access, operation } from '../gateway/operation.ts'
import { platform } from '../platform/platform.ts'

const owner: Access = { roles: ['owner'] }

export const system = {
  appInfo: operation(owner, () => ({
    name: 'Orvanta',
    version: platform().version,
    platform: process.platform as string,
  })),
  databaseInfo: operation(owner, () => {
    const path = getDatabasePath()
    return { path, size: statSync(path).size }
  }),
}
