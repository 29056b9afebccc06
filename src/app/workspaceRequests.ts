/*
 * Lets the page list, begin, create and switch business workspaces. The registry work is done in
 * workspaces.ts; here the input is brought into shape, and a relaunch is asked for when another
 * workspace is to be opened.
 */
import { background } from '../gateway/context.ts'
import { asText, optionalText } from '../gateway/input.ts'
import { type OpenRequest, openOperation, type Untrusted } from '../gateway/operation.ts'
import { platform } from '../platform/platform.ts'
import {
  activateWorkspace,
  createWorkspace,
  currentWorkspace,
  describeWorkspaces,
  setCurrentWorkspaceMode,
  type WorkspaceMode,
  type WorkspaceRecord,
} from './workspaces.ts'

/** A business is chosen only at start-up. The answer goes out first. */
function relaunch(): void {
  background('relaunch', () => platform().relaunch())
}

function modeOf(mode: unknown): WorkspaceMode {
  // Whatever is not exactly 'join' counts as 'start', even 'existing' or a missing mode.
  return mode === 'join' ? 'join' : 'start'
}

function beginFirst(_request: OpenRequest, input: Untrusted<{ mode: WorkspaceMode }>) {
  setCurrentWorkspaceMode(modeOf(input.mode))
  return describeWorkspaces()
}

function create(_request: OpenRequest, input: Untrusted<{ mode: WorkspaceMode; label?: string }>): WorkspaceRecord {
  const created = createWorkspace(modeOf(input.mode), optionalText(input.label, 120))
  relaunch()
  return created
}

function switchTo(_request: OpenRequest, input: Untrusted<{ id: string }>): WorkspaceRecord {
  const id = asText(input.id).trim()
  if (!id) throw new Error('Choose a business workspace')
  const open = currentWorkspace().id
  const chosen = activateWorkspace(id)
  // Choosing the open workspace needs no restart, but it has still been written as the active one,
  // which takes back an earlier choice of another.
  if (chosen.id !== open) relaunch()
  return chosen
}

export const workspace = {
  list: openOperation(describeWorkspaces),
  beginFirst: openOperation(beginFirst),
  create: openOperation(create),
  switch: openOperation(switchTo),
}
