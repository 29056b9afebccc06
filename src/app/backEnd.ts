import { initDatabase } from '../db/open.ts'
import { resolveActiveWorkspacePath } from './workspaces.ts'

export function openBusiness(): void {
  initDatabase(resolveActiveWorkspacePath())
}
