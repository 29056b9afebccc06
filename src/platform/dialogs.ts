/*
 * Lets a person choose a file or folder, or read an error message, through a dialog program that
 * runs as a child process. A builder turns the request into a command, and the first command that
 * can be spawned is used. The chosen path comes back on the program's standard output, while its
 * exit code tells a choice, a cancelled dialog and a failure apart. The builders start nothing
 * themselves, so they hold what differs in how each system's dialog is asked.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { basename, dirname, posix } from 'node:path'
import { hasDisplay } from './display.ts'
import type { FileType } from './platform.ts'
import { type Command, powerShell } from './windows.ts'

export interface Dialog {
  readonly kind: 'open' | 'save' | 'folder' | 'message'
  readonly title: string
  readonly types?: readonly FileType[]
  /** Where it begins. */
  readonly folder?: string
  /** The name that a save dialog proposes. */
  readonly name?: string
  readonly text?: string
}

const patterns = ({ extensions }: FileType) => extensions.map((extension) => `*.${extension}`)

export function zenityDialog({ kind, title, types = [], folder, name = '', text }: Dialog): Command {
  if (kind === 'message')
    return { program: 'zenity', args: ['--error', '--no-markup', `--title=${title}`, `--text=${text}`] }
  const kinds = { open: [], save: ['--save', '--confirm-overwrite'], folder: ['--directory'] }[kind]
  // Its patterns tell capitals apart.
  const filters = types.map((type) => {
    // Each pattern is given in both cases: the extension "pdf" becomes `*.pdf *.PDF`. A mixed form
    // such as "Pdf" matches neither.
    const lower = patterns(type)
    return `--file-filter=${type.name} | ${[...lower, ...lower.map((pattern) => pattern.toUpperCase())].join(' ')}`
  })
  // The '/' in the middle leaves a closing slash when there is no name, which makes zenity open
  // the folder instead of selecting it: "/home/a" gives "/home/a/", and with the name "x.pdf" it
  // gives "/home/a/x.pdf".
  const start = folder || name ? [`--filename=${folder ? posix.join(folder, '/', name) : name}`] : []
  return { program: 'zenity', args: ['--file-selection', `--title=${title}`, ...kinds, ...start, ...filters] }
}

export function kdialogDialog({ kind, title, types = [], folder = '.', name = '', text = '' }: Dialog): Command {
  const program = 'kdialog'
  if (kind === 'message') return { program, args: ['--title', title, '--error', text] }
  if (kind === 'folder') return { program, args: ['--title', title, '--getexistingdirectory', folder] }
  // kdialog wants one filter per line, such as `PDF (*.pdf)`. Without types the string is empty
  // and the argument is left out below.
  const filters = types.map((type) => `${type.name} (${patterns(type).join(' ')})`).join('\n')
  const command = kind === 'save' ? '--getsavefilename' : '--getopenfilename'
  return { program, args: ['--title', title, command, posix.resolve(folder, name), ...(filters ? [filters] : [])] }
}

/** What a dialog's program ends with when the person does not choose. On Windows, a blocked PowerShell ends with 1. */
const CANCELLED = process.platform === 'win32' ? 3 : 1

/**
 * The exit codes matter to choosePath: any error ends with 2 through the trap, so it can't pass
 * for a cancelled dialog. The output is set to UTF-8 because the path is decoded as that. The
 * topmost owner form keeps the dialog from opening behind other windows.
 */
const windowsScript = `
$ErrorActionPreference = 'Stop'
trap { exit 2 }
[Console]::OutputEncoding = New-Object Text.UTF8Encoding $false
Add-Type -AssemblyName System.Windows.Forms
[Windows.Forms.Application]::EnableVisualStyles()
$ask = $env:ORVANTA_DIALOG | ConvertFrom-Json
$owner = New-Object Windows.Forms.Form -Property @{ TopMost = $true }
if ($ask.kind -eq 'message') {
  [void][Windows.Forms.MessageBox]::Show($owner, $ask.text, $ask.title, 'OK', 'Error')
  exit
}
if ($ask.kind -eq 'folder') {
  $dialog = New-Object Windows.Forms.FolderBrowserDialog -Property @{ Description = $ask.title }
  if ($ask.folder) { $dialog.SelectedPath = $ask.folder }
} else {
  if ($ask.kind -eq 'save') { $dialog = New-Object Windows.Forms.SaveFileDialog }
  else { $dialog = New-Object Windows.Forms.OpenFileDialog }
  $dialog.Title = $ask.title
  $dialog.Filter = $ask.filter
  if ($ask.folder) { $dialog.InitialDirectory = $ask.folder }
  if ($ask.name) { $dialog.FileName = $ask.name }
}
if ($dialog.ShowDialog($owner) -ne 'OK') { exit ${CANCELLED} }
if ($ask.kind -eq 'folder') { [Console]::Write($dialog.SelectedPath) } else { [Console]::Write($dialog.FileName) }
`

export function windowsDialog({ types = [], ...dialog }: Dialog): Command {
  // Windows Forms wants name and patterns in turn, split by bars: the types PDF and Image with png
  // and jpg give `PDF|*.pdf|Image|*.png;*.jpg`.
  const filter = types.map((type) => `${type.name}|${patterns(type).join(';')}`).join('|')
  // The request travels as JSON in an environment variable, so quotes or dollar signs in a title
  // or file name are never read as script.
  return powerShell(windowsScript, { ORVANTA_DIALOG: JSON.stringify({ ...dialog, filter }) })
}

/**
 * Cancelling makes the choose calls throw, and osascript then ends with 1, which is CANCELLED on
 * this system. What `run` returns is printed as the result; `void` keeps the message case from
 * returning anything.
 */
const macScript = `
function run([given]) {
  const { kind, title, folder, name, text, extensions } = JSON.parse(given)
  const app = Application.currentApplication()
  app.includeStandardAdditions = true
  app.activate()
  if (kind === 'message') return void app.displayAlert(title, { message: text, as: 'critical' })
  const options = { withPrompt: title }
  if (folder) options.defaultLocation = Path(folder)
  if (kind === 'folder') return app.chooseFolder(options).toString()
  if (kind === 'save') return app.chooseFileName({ ...options, defaultName: name }).toString()
  return app.chooseFile(extensions.length ? { ...options, ofType: extensions } : options).toString()
}`

export function macDialog({ types = [], ...dialog }: Dialog): Command {
  // The request is an argument of its own and not part of the script's text, so it needs no
  // quoting. The extensions of all types are merged into one list, as the script takes a single
  // `ofType`.
  const given = JSON.stringify({ ...dialog, extensions: types.flatMap((type) => type.extensions) })
  return { program: '/usr/bin/osascript', args: ['-l', 'JavaScript', '-e', macScript, given] }
}

const builders =
  process.platform === 'win32'
    ? [windowsDialog]
    : process.platform === 'darwin'
      ? [macDialog]
      : [zenityDialog, kdialogDialog]

/** The first of the system's dialog programs that is installed. */
async function start(dialog: Dialog): Promise<ChildProcess | undefined> {
  for (const build of builders) {
    const { program, args, env } = build(dialog)
    try {
      const child = spawn(program, args, {
        env: { ...process.env, ...env },
        stdio: ['ignore', 'pipe', 'ignore'],
        windowsHide: true,
      })
      // `once` rejects when "error" comes first, as it does for a program that isn't installed,
      // and the loop goes on to the next builder. It must follow `spawn` without a wait in
      // between, or that event would find no listener.
      await once(child, 'spawn')
      return child
    } catch {
      // It isn't there, or Windows blocks it: then `spawn` itself throws.
    }
  }
}

const NOT_SHOWN = `The file dialog could not be shown. ${
  process.platform === 'win32'
    ? 'This computer blocks PowerShell, which shows it: ask whoever looks after the computer to allow it.'
    : 'It needs the program "zenity" or "kdialog": install one of them.'
}`

/** Answers the chosen path, or nothing when the person cancelled. */
export async function choosePath(dialog: Dialog): Promise<string | undefined> {
  if (!hasDisplay()) throw new Error('Files can be chosen only on a computer with a display')
  const child = await start(dialog)
  if (!child) throw new Error(NOT_SHOWN)
  let path = ''
  // Decoding in the stream keeps a character whole when its bytes arrive in two chunks.
  child.stdout?.setEncoding('utf8').on('data', (text: string) => {
    path += text
  })
  // "close" comes after the output has ended, whereas "exit" may come before the last of the path
  // has been read.
  const code = await new Promise((resolve) => child.once('close', resolve))
  if (code === CANCELLED) return undefined
  // A program ended by a signal has the code null and so fails here too.
  if (code !== 0) throw new Error(NOT_SHOWN)
  // Only the line break that the program adds is cut, so spaces at the end of a name survive.
  // Empty output counts as no choice.
  return path.replace(/\r?\n$/, '') || undefined
}

/**
 * Shows a message and waits until it is read: a PowerShell that is left to itself ends without running its script. Where
 * no program can, nothing is shown.
 */
export async function showMessage(title: string, text: string): Promise<void> {
  const child = await start({ kind: 'message', title, text })
  // Nothing of the output is needed here, so "exit" is enough, and the exit code is ignored.
  if (child) await new Promise((resolve) => child.once('exit', resolve))
}

/** A proposed path, taken apart as the dialogs want it. */
export function proposal(path: string | undefined): { folder?: string; name?: string } {
  // Without a path the dialog gets neither folder nor name. "/home/a/x.pdf" becomes the folder
  // "/home/a" and the name "x.pdf"; a bare "x.pdf" gets the folder ".".
  if (!path) return {}
  return { folder: dirname(path), name: basename(path) }
}
