import type { MessagePort } from 'node:worker_threads'
import type { Platform } from '../../src/platform/platform.ts'

/** What a test and its back end, which runs in a thread of its own, say to each other. */
export interface BackEndOptions {
  readonly port: MessagePort
  readonly folder: string
  readonly now: Date | undefined
  readonly chosenFile: string | undefined
  readonly protection: boolean
  readonly recoveryPublicKey: string | undefined
  readonly trust: string | undefined
  readonly cloudOrigin: string | undefined
}

export type SaveDialog = Parameters<Platform['chooseSaveFile']>[0]

/** Whether what a probed call has written stays. */
export type Probe = 'undo' | 'keep'

export interface Outcome {
  readonly refusal?: string
  /** The refusal was thrown by the language, the system or the database, not by us. */
  readonly isAccident: boolean
  readonly changedTables: readonly string[]
}

export type ToBackEnd =
  | {
      readonly kind: 'call'
      readonly id: number
      readonly group: string
      readonly method: string
      readonly args: string
      readonly packed?: boolean
      readonly probe?: Probe
    }
  | { readonly kind: 'sql'; readonly text: string; readonly args: readonly unknown[]; readonly done: SharedArrayBuffer }
  | { readonly kind: 'job'; readonly id: number; readonly name: string }
  | { readonly kind: 'at'; readonly time: Date }
  | { readonly kind: 'file'; readonly path: string | undefined }
  | { readonly kind: 'saveDialog'; readonly staysOpen: boolean }
  | { readonly kind: 'protection'; readonly available: boolean }

export type FromBackEnd =
  | { readonly kind: 'ready' }
  | { readonly kind: 'failed'; readonly message: string }
  | { readonly kind: 'answer'; readonly id: number; readonly answer?: string; readonly error?: string }
  | { readonly kind: 'rows'; readonly rows?: unknown[]; readonly error?: string }
  | { readonly kind: 'saveDialog'; readonly dialog: SaveDialog }
  | { readonly kind: 'printed'; readonly html: string }
  | { readonly kind: 'openedFolder'; readonly path: string }
  | { readonly kind: 'sessionExpired'; readonly token: string }
  | { readonly kind: 'relaunch' }
