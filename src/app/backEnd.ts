import { getDb } from '../db/connection.ts'
import { initDatabase } from '../db/open.ts'
import type { Db } from '../db/sql.ts'
import { resolveActiveWorkspacePath } from './workspaces.ts'

/** Opens the active business. Answers the folder that holds everything of it. */
export function openBusiness(): { db: Db; folder: string } {
  const folder = resolveActiveWorkspacePath()
  initDatabase(folder)
  return { db: getDb(), folder }
}
