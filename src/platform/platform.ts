/**
 * The desktop shell and the operating system, behind one interface. The real one is desktop.ts; tests install their
 * own with the answers that a person or the system would give.
 */
export interface FileType {
  readonly name: string
  readonly extensions: readonly string[]
}

/** Short secrets, sealed by the system for this computer. Both refuse where the system would keep plain text. */
export interface ProtectedStorage {
  /** A locked keyring holds the whole back end until its prompt is answered: background work asks only for a stored secret. */
  available(): boolean
  seal(text: string): Buffer
  open(sealed: Uint8Array): string
}

export interface PrintOptions {
  /** Programs read a customer's paper by its tags. Those of a report's long tables would be most of the file. */
  readonly tagged?: boolean
}

export interface Platform {
  readonly version: string
  /** An installation, and not a run from the source tree. */
  readonly packaged: boolean
  readonly folders: {
    /** Where the current user's documents are. */
    readonly documents: string
    /** Where the installation keeps all of its data. */
    readonly dataRoot: string
  }
  readonly protectedStorage: ProtectedStorage
  /** Answers the chosen file, or nothing when the person cancelled. */
  chooseFile(options: { title?: string; types?: readonly FileType[]; folder?: string }): Promise<string | undefined>
  chooseSaveFile(options: { title?: string; types?: readonly FileType[]; path?: string }): Promise<string | undefined>
  chooseFolder(options: { title?: string; folder?: string }): Promise<string | undefined>
  /** Prints a complete HTML page to an A4 PDF in a hidden page without scripts or network. */
  printToPdf(html: string, options?: PrintOptions): Promise<Buffer>
  openFolder(path: string): Promise<void>
  /** Starts the application anew and ends this process with code 0. */
  relaunch(): void
  /** Sends the page the one message that it gets unasked: the token of a session that ended. */
  sessionExpired(token: string): void
}

let current: Platform | undefined

export function installPlatform(platform: Platform): void {
  current = platform
}

export function platform(): Platform {
  if (!current) throw new Error('The platform is not ready')
  return current
}
