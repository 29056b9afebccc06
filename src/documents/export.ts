import { hash } from 'node:crypto'
import { writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { writeWhole } from '../db/files.ts'
import { tx } from '../db/sql.ts'
import { audit } from '../gateway/audit.ts'
import { asText, isAmong } from '../gateway/input.ts'
import type { Request } from '../gateway/operation.ts'
import { platform } from '../platform/platform.ts'
import { type DocumentFormat, documentFormats } from '../shared/format/documentFormat.ts'

/** What the activity log can tell of a file. */
export interface WrittenFile {
  /** Without its folder. */
  readonly name: string
  readonly sha256: string
}

export type ExportEntry = Omit<Parameters<typeof audit>[1], 'user'>

export interface FileExport {
  /** Proposed in the person's documents folder. */
  readonly fileName: string
  /** The one kind of file that the dialog offers; `append` gives its extension to a chosen name that lacks it. */
  readonly filter?: { readonly name: string; readonly extension: string; readonly append?: boolean }
  /** The refusal when another business is open after a wait. */
  readonly changed: string
  /** Other accounts of the computer may not read it, where the system knows such rights. */
  readonly ownerOnly?: boolean
  /** Makes the content once a place is chosen. Text is written as UTF-8. */
  build(): Uint8Array | string | Promise<Uint8Array | string>
  /** Without it the activity log isn't told. */
  audit?(file: WrittenFile): ExportEntry
}

export type OfficeFormat = Exclude<DocumentFormat, 'pdf'>

/** For papers whose PDF has an operation of its own. */
export function readOfficeFormat(value: unknown, refusal: string): OfficeFormat {
  const format = asText(value).toLowerCase()
  if (!isAmong(documentFormats, format) || format === 'pdf') throw new Error(refusal)
  return format
}

export type ExportResult = { readonly canceled: true } | { readonly canceled: false; readonly path: string }

/**
 * The one way in which a file leaves the application. The dialog and the building are waits, so the operation's access
 * rule and checks are asked again after each; whoever may no longer gets no file, and the log no entry.
 */
export async function exportFile(request: Request, file: FileExport): Promise<ExportResult> {
  const { db, session } = request
  const { filter } = file
  const again = request.hold(file.changed)
  const chosen = await platform().chooseSaveFile({
    path: join(platform().folders.documents, basename(file.fileName)),
    types: filter && [{ name: filter.name, extensions: [filter.extension] }],
  })
  if (!chosen) return { canceled: true }
  again()
  const content = await file.build()
  again()
  const path = filter?.append ? withExtension(chosen, filter.extension) : chosen
  save(path, content, file.ownerOnly ? 0o600 : 0o666)
  const entry = file.audit?.({ name: basename(path), sha256: hash('sha256', content) })
  if (entry) tx(db, () => audit(db, { user: session.userId, ...entry }))
  return { canceled: false, path }
}

export function withExtension(name: string, extension: string): string {
  return name.toLowerCase().endsWith(`.${extension}`) ? name : `${name}.${extension}`
}

/** A document's number as every file system takes it. */
export function safeFileName(name: string): string {
  return name.replace(/[^A-Za-z0-9._-]/g, '_')
}

function save(path: string, content: Uint8Array | string, mode: number): void {
  try {
    writeWhole(path, (temporary) => writeFileSync(temporary, content, { mode }))
  } catch (cause) {
    const { code } = cause as NodeJS.ErrnoException
    // It says already which file is open in another program: mostly the earlier copy, in a spreadsheet.
    if (!code) throw cause
    // The system's own words would name the temporary file.
    throw new Error(`The file could not be saved (${code}). Close it in other programs or choose another place.`, {
      cause,
    })
  }
}
