/*
 * Keeps the registry of business workspaces, a JSON file in the data root, and tells what each
 * workspace's database holds. Each entry point reads the registry afresh, checks all of it, and
 * writes it back as a whole when something changes. Two notions of the current workspace are kept
 * apart: activeId is the choice for the next start, while the open workspace is the one whose
 * folder holds this process's database. Start-up goes by the first, and the summaries and the
 * change of mode go by the second.
 */
import { randomUUID } from 'node:crypto'
import { existsSync, mkdirSync, readFileSync, realpathSync, writeFileSync } from 'node:fs'
import { dirname, isAbsolute, join, resolve, sep } from 'node:path'
import { now } from '../db/clock.ts'
import { databaseName, openForReading, writeWhole } from '../db/files.ts'
import { getDatabasePath } from '../db/open.ts'
import { hasTable } from '../db/schema.ts'
import { get, value } from '../db/sql.ts'
import { isAmong } from '../gateway/input.ts'
import { comparable, isWithin } from '../platform/folders.ts'
import { platform } from '../platform/platform.ts'

/** What a business without an owner yet is for. */
const modes = ['existing', 'start', 'join'] as const
export type WorkspaceMode = (typeof modes)[number]

export interface WorkspaceRecord {
  readonly id: string
  readonly mode: WorkspaceMode
  /**
   * Relative to the data root, where '.' is the root itself.
   */
  readonly relativePath: string
  readonly createdAt: string
  readonly label?: string
}

interface WorkspaceRegistry {
  readonly schema: 1
  /**
   * The choice for the next start, which can differ from the workspace that is open now.
   */
  readonly activeId: string
  readonly workspaces: readonly WorkspaceRecord[]
}

export interface WorkspaceSummary extends WorkspaceRecord {
  /**
   * True for the workspace this process has open, whatever activeId says.
   */
  readonly active: boolean
  /**
   * Null when there is no database yet, when it has no identity, or when it could not be read.
   */
  readonly businessId: string | null
  readonly businessName: string
  /**
   * True as soon as the database has one user.
   */
  readonly configured: boolean
}

/** The first business lives in the data root itself, where an installation has always kept its one business. */
const LEGACY_ID = 'legacy'
const registryName = 'orvanta-workspaces.json'
const MAX_LABEL = 120

function getInstallDataRoot(): string {
  return platform().folders.dataRoot
}

function defaultRegistry(): WorkspaceRegistry {
  return {
    schema: 1,
    activeId: LEGACY_ID,
    workspaces: [
      {
        id: LEGACY_ID,
        mode: 'existing',
        relativePath: '.',
        createdAt: now().toISOString(),
        label: 'Current business',
      },
    ],
  }
}

/**
 * The absolute folder of a workspace, which must lie in the data root also after every link is followed. The nearest
 * existing ancestor is what a link could hide, even before the workspace's own folder exists.
 */
function workspacePath(relativePath: string, dataRoot: string): string {
  const root = resolve(dataRoot)
  const path = resolve(root, relativePath)
  // This looks at the text of the path alone, so '../other' is refused before the disk is asked
  // about it.
  if (!isWithin(path, root)) throw new Error('Orvanta workspace resolved outside the installation data root')
  let ancestor = path
  while (!existsSync(ancestor)) {
    // At the top of the file system dirname returns its own argument. Without this check the loop
    // would never end there.
    if (dirname(ancestor) === ancestor) throw new Error('Orvanta workspace path is unavailable')
    ancestor = dirname(ancestor)
  }
  // Both sides are resolved, so a data root that is itself reached through a link still contains
  // its workspaces. For 'workspaces/abc' where neither folder exists yet, the climb ends at the
  // root, which is then compared with itself.
  if (!isWithin(comparable(realpathSync.native(ancestor)), comparable(realpathSync.native(root))))
    throw new Error('Orvanta workspace path points outside the installation data root')
  // The path is returned with its links unresolved. openRecord compares this form with the folder
  // of the open database.
  return path
}

function readRecord(entry: unknown): WorkspaceRecord {
  // A null entry becomes an empty record and is then refused as invalid like any other incomplete
  // one.
  const { id, mode, relativePath, createdAt, label } = (entry ?? {}) as Record<string, unknown>
  if (!id || !relativePath || !isAmong(modes, mode))
    throw new Error('Orvanta workspace registry contains an invalid workspace')
  const path = String(relativePath)
  // Windows forms are refused on every platform: 'C:data' has a drive but is not absolute, and
  // 'a\\..\\b' is split at backslashes too.
  if (isAbsolute(path) || /^[a-z]:/i.test(path) || path.startsWith('\\') || path.split(/[\\/]+/).includes('..'))
    throw new Error('Orvanta workspace path is invalid')
  // A record without a creation time gets the time of this reading, which lasts only if the
  // registry is written afterwards. A label is cut to 120 characters.
  return {
    id: String(id),
    mode,
    relativePath: path,
    createdAt: createdAt ? String(createdAt) : now().toISOString(),
    ...(label ? { label: String(label).slice(0, MAX_LABEL) } : {}),
  }
}

/**
 * One bad record refuses the whole registry, so the callers work only with lists in which ids and
 * folders are unique and the active id exists.
 */
function validated(content: unknown, root: string): WorkspaceRegistry {
  const { schema, activeId, workspaces } = (content ?? {}) as Record<string, unknown>
  if (schema !== 1 || !Array.isArray(workspaces) || workspaces.length === 0)
    throw new Error('Orvanta workspace registry is invalid')
  const records = workspaces.map(readRecord)
  const seen = new Set<string>()
  for (const { id, relativePath } of records) {
    const path = workspacePath(relativePath, root)
    // An existing folder is compared by its real path, so two records that reach the same folder
    // through a link count as duplicates. The words 'id' and 'folder' keep the two kinds of entry
    // apart in the one set.
    const folder = `folder ${comparable(existsSync(path) ? realpathSync.native(path) : path)}`
    if (seen.has(`id ${id}`) || seen.has(folder))
      throw new Error('Orvanta workspace registry contains a duplicate identity or path alias')
    seen.add(`id ${id}`).add(folder)
  }
  const active = String(activeId ?? '')
  if (!records.some(({ id }) => id === active)) throw new Error('Orvanta active workspace is invalid')
  return { schema: 1, activeId: active, workspaces: records }
}

/** A registry that can't be read is never replaced: a guessed one could open the wrong business. */
function readWorkspaceRegistry(root: string = getInstallDataRoot()): WorkspaceRegistry {
  mkdirSync(root, { recursive: true })
  const path = join(root, registryName)
  // Only a missing file leads to the default registry, and it is written at once.
  if (!existsSync(path)) {
    const registry = defaultRegistry()
    writeRegistry(registry, root)
    return registry
  }
  try {
    // An editor on Windows may have put a mark before the text.
    return validated(JSON.parse(readFileSync(path, 'utf8').replace(/^\uFEFF/, '')), root)
  } catch (error) {
    throw new Error(`Cannot safely open the Orvanta workspace registry: ${(error as Error).message}`)
  }
}

function writeRegistry(registry: WorkspaceRegistry, root: string): void {
  mkdirSync(root, { recursive: true })
  // The mode lets only the user's own account read and write the file, on systems that have such
  // permissions.
  writeWhole(join(root, registryName), (temporary) =>
    writeFileSync(temporary, `${JSON.stringify(registry, null, 2)}\n`, { mode: 0o600 }),
  )
}

function activeRecord(registry: WorkspaceRegistry): WorkspaceRecord {
  const record = registry.workspaces.find(({ id }) => id === registry.activeId)
  if (!record) throw new Error('Active Orvanta workspace is unavailable')
  return record
}

/** The business of this process. Another window may meanwhile have chosen a different one for the next start. */
function openRecord(registry: WorkspaceRegistry, root: string): WorkspaceRecord {
  // Goes by the database path, so it finds the right record even after activeId has been changed
  // for the next start.
  const folder = dirname(getDatabasePath())
  const record = registry.workspaces.find(({ relativePath }) => workspacePath(relativePath, root) === folder)
  if (!record) throw new Error('Active Orvanta workspace is unavailable')
  return record
}

/**
 * Goes by activeId, not by the open database. The folder is created if missing, so the caller gets
 * a path that exists.
 */
export function resolveActiveWorkspacePath(root: string = getInstallDataRoot()): string {
  const path = workspacePath(activeRecord(readWorkspaceRegistry(root)).relativePath, root)
  mkdirSync(path, { recursive: true })
  return path
}

/** Reads what another workspace's database tells of it; a database that can't be read reports that when it is opened. */
function summaryOf(record: WorkspaceRecord, open: WorkspaceRecord, root: string): WorkspaceSummary {
  const file = join(workspacePath(record.relativePath, root), databaseName)
  let businessId: string | null = null
  // The shop name found in the database wins over the label, and the label over these fixed texts.
  let businessName = record.label ?? (record.id === LEGACY_ID ? 'Current business' : 'New business')
  let configured = false
  if (existsSync(file)) {
    try {
      // Whatever was read before a failure is kept, and the rest stays at the defaults above. A
      // table that does not exist yet leaves its default as well.
      const db = openForReading(file)
      try {
        if (hasTable(db, 'business_identity'))
          businessId = value<string>(db, 'SELECT business_id FROM business_identity WHERE id = 1') || null
        if (hasTable(db, 'business_settings'))
          businessName = value<string>(db, 'SELECT shop_name FROM business_settings WHERE id = 1') || businessName
        if (hasTable(db, 'users')) configured = get(db, 'SELECT 1 FROM users LIMIT 1') !== undefined
      } finally {
        db.close()
      }
    } catch {}
  }
  // Compares the objects themselves, so open must come from the same reading of the registry as
  // record.
  return { ...record, active: record === open, businessId, businessName, configured }
}

function listWorkspaces(root: string = getInstallDataRoot()): WorkspaceSummary[] {
  const registry = readWorkspaceRegistry(root)
  const open = openRecord(registry, root)
  return registry.workspaces.map((record) => summaryOf(record, open, root))
}

/** The open workspace and all of them, each looked into once. */
export function describeWorkspaces(): { current: WorkspaceSummary; workspaces: WorkspaceSummary[] } {
  const workspaces = listWorkspaces()
  const current = workspaces.find(({ active }) => active)
  if (!current) throw new Error('Active Orvanta workspace is unavailable')
  return { current, workspaces }
}

/**
 * Looks into the open workspace's database only, where describeWorkspaces looks into all of them.
 */
export function currentWorkspace(root: string = getInstallDataRoot()): WorkspaceSummary {
  const open = openRecord(readWorkspaceRegistry(root), root)
  return summaryOf(open, open, root)
}

export function createWorkspace(
  mode: WorkspaceMode,
  label?: string | null,
  root: string = getInstallDataRoot(),
): WorkspaceRecord {
  const registry = readWorkspaceRegistry(root)
  const id = randomUUID()
  // A label of blanks becomes empty and is left out, so the summary shows 'New business' until
  // there is a shop name.
  const name = label?.trim().slice(0, MAX_LABEL)
  const record: WorkspaceRecord = {
    id,
    mode,
    relativePath: `workspaces${sep}${id}`,
    createdAt: now().toISOString(),
    ...(name ? { label: name } : {}),
  }
  const path = workspacePath(record.relativePath, root)
  mkdirSync(dirname(path), { recursive: true })
  // Not recursive, so that it fails if the folder already exists. The folder comes before the
  // registry: if making it fails, no record points to a workspace that has none.
  mkdirSync(path)
  // The new workspace becomes the active one, but this process keeps its open database until it is
  // started again.
  writeRegistry({ ...registry, activeId: id, workspaces: [...registry.workspaces, record] }, root)
  return record
}

export function setCurrentWorkspaceMode(mode: WorkspaceMode, root: string = getInstallDataRoot()): WorkspaceRecord {
  const registry = readWorkspaceRegistry(root)
  const open = openRecord(registry, root)
  // Once there is a user the mode has no more say, so a change is refused.
  if (summaryOf(open, open, root).configured) throw new Error('This business is already configured')
  const changed = { ...open, mode }
  // Replaces the record in its place, which keeps the order of the list. The comparison works
  // because open comes from this same registry.
  const workspaces = registry.workspaces.map((record) => (record === open ? changed : record))
  writeRegistry({ ...registry, workspaces }, root)
  return changed
}

export function activateWorkspace(id: string, root: string = getInstallDataRoot()): WorkspaceRecord {
  const registry = readWorkspaceRegistry(root)
  const record = registry.workspaces.find((workspace) => workspace.id === id)
  if (!record) throw new Error('Selected Orvanta business workspace does not exist')
  // Called for its refusal alone; the path is not needed here.
  workspacePath(record.relativePath, root)
  writeRegistry({ ...registry, activeId: id }, root)
  return record
}
