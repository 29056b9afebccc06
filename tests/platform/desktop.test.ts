/*
 * Tests the parts that meet the operating system: dialogs, the registry, browser places and flags,
 * protected secrets and printing. System programs are replaced by shell scripts, by an ask
 * function, or by keyrings and DPAPI bindings whose state the test holds. Tests that run a script
 * mock the environment before they call the code. Printing runs for real, against a local server
 * that counts who connects.
 */
import assert from 'node:assert/strict'
import { spawnSync } from 'node:child_process'
import {
  appendFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmdirSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import type { DpapiBindings } from '@primno/dpapi'
import { browserPlaces } from '../../src/platform/browsers.ts'
import { desktop } from '../../src/platform/desktop.ts'
import { type Dialog, kdialogDialog, macDialog, windowsDialog, zenityDialog } from '../../src/platform/dialogs.ts'
import { engineArguments } from '../../src/platform/engine.ts'
import { endPrinting, printToPdf } from '../../src/platform/printing.ts'
import { protectedStorage, sealedKeyFile } from '../../src/platform/secrets.ts'
import { askRegistry, type Command, readRegistryValue, registryQuery } from '../../src/platform/windows.ts'
import { temporaryFolder } from '../support/folder.ts'

test('what a dialog is asked with reaches its program as data', () => {
  // Has a quote that would end a string and a $(x) that a shell would run. It must arrive
  // unchanged, within a single argument or JSON value.
  const outside = `'; rm -rf ~ #"$(x)`
  const types = [{ name: 'Pictures', extensions: ['png', 'jpg'] }]
  const save: Dialog = { kind: 'save', title: outside, types, folder: '/home/aline', name: `${outside}.png` }
  // The patterns are given in both cases, because zenity matches names by case and would hide
  // PHOTO.JPG under *.jpg alone.
  assert.deepEqual(zenityDialog(save).args, [
    '--file-selection',
    `--title=${outside}`,
    '--save',
    '--confirm-overwrite',
    `--filename=/home/aline/${outside}.png`,
    '--file-filter=Pictures | *.png *.jpg *.PNG *.JPG',
  ])
  assert.deepEqual(kdialogDialog(save).args, [
    '--title',
    outside,
    '--getsavefilename',
    `/home/aline/${outside}.png`,
    'Pictures (*.png *.jpg)',
  ])
  // The scripts are constant; the rest travels beside them.
  const windows = windowsDialog(save)
  // A save dialog with the hostile title and an open dialog with another one must give equal
  // arguments; the differences go into an environment variable as JSON.
  assert.deepEqual(windows.args, windowsDialog({ kind: 'open', title: 'Other' }).args)
  assert.deepEqual(JSON.parse(windows.env?.ORVANTA_DIALOG ?? ''), {
    kind: 'save',
    title: outside,
    folder: '/home/aline',
    name: `${outside}.png`,
    filter: 'Pictures|*.png;*.jpg',
  })
  const mac = macDialog(save)
  // Here the JSON is the last argument, so that one is left out of the comparison.
  assert.deepEqual(mac.args.slice(0, -1), macDialog({ kind: 'open', title: 'Other' }).args.slice(0, -1))
  assert.equal(JSON.parse(mac.args.at(-1) ?? '').title, outside)
})

// Where a script can stand for the system's own program.
const skip = process.platform !== 'linux'

test('nothing is saved among the application’s own data', { skip }, async (t) => {
  const folder = temporaryFolder()
  // Stands for zenity and prints the path in CHOSEN as the user's choice. The file must be
  // executable, and its folder comes first in PATH, so it is found before an installed zenity.
  writeFileSync(join(folder, 'zenity'), '#!/bin/sh\nprintf %s "$CHOSEN"\n', { mode: 0o755 })
  t.mock.method(process, 'cwd', () => folder)
  // The environment is replaced by a copy, so the deletion and the assignments below touch the
  // copy, and the real one returns after the test.
  t.mock.property(process, 'env', { ...process.env, PATH: `${folder}:${process.env.PATH}`, DISPLAY: ':0' })
  delete process.env.ORVANTA_NO_DISPLAY
  const { folders, chooseSaveFile } = desktop(false)
  mkdirSync(folders.dataRoot, { recursive: true })
  symlinkSync(folders.dataRoot, join(folder, 'link'))
  const save = (path: string) => {
    process.env.CHOSEN = path
    return chooseSaveFile({})
  }
  // The third path leaves the data root and enters it again through the link. Comparing the text
  // of the paths would let it pass; the link has to be resolved.
  for (const own of ['quillmart.db', 'workspaces/1/Report.pdf', '../../link/Report.pdf'])
    await assert.rejects(save(join(folders.dataRoot, own)), { message: /own data in this folder/ }, own)
  assert.equal(await save(join(folder, 'Report.pdf')), join(folder, 'Report.pdf'))
  // A sibling folder whose name begins with that of the data root. A prefix check without a
  // separator would refuse it wrongly.
  assert.equal(await save(`${folders.dataRoot} 2/Report.pdf`), `${folders.dataRoot} 2/Report.pdf`)
})

test('a PowerShell that is blocked is named, and is no dialog that somebody cancelled', { skip }, async (t) => {
  const folder = temporaryFolder()
  t.mock.property(process, 'platform', 'win32')
  // Nothing can exist below /dev/null, which is a file. That gives ENOTDIR, which spawn throws at
  // once, while a program that is simply missing is reported later by an error event.
  t.mock.property(process, 'env', { ...process.env, SystemRoot: '/dev/null/Windows' })
  delete process.env.ORVANTA_NO_DISPLAY
  // The query makes Node load the module a second time, so code that runs at loading sees win32.
  // The import at the top was evaluated before the platform was mocked.
  const onWindows = '../../src/platform/dialogs.ts?windows'
  const { choosePath, windowsDialog }: typeof import('../../src/platform/dialogs.ts') = await import(onWindows)
  const dialog: Dialog = { kind: 'open', title: 'Open' }
  // At this place `spawn` itself throws, as it does where a policy of Windows forbids the program.
  await assert.rejects(choosePath(dialog), /blocks PowerShell/)
  process.env.SystemRoot = join(folder, 'Windows')
  const { program, args } = windowsDialog(dialog)
  // On Linux a backslash is an ordinary character in a file name, so the script can be written
  // without making the folders of the Windows path.
  writeFileSync(program, '#!/bin/sh\nexit $CODE\n', { mode: 0o755 })
  // An exit code that the dialog's script does not use for cancelling is taken as a block.
  process.env.CODE = '1'
  await assert.rejects(choosePath(dialog), /blocks PowerShell/)
  // The code for a cancelled dialog is read out of the script itself, so the test still holds if
  // that number changes.
  process.env.CODE = /ShowDialog.* exit (\d+)/.exec(args.at(-1) ?? '')?.[1]
  assert.equal(await choosePath(dialog), undefined)
})

test('Windows is asked by the full paths of its tools and programs', () => {
  const key = 'HKLM\\SOFTWARE\\Microsoft\\Cryptography'
  // A drive other than C: shows that the path is built from the variable.
  process.env.SystemRoot = 'D:\\Windows'
  assert.deepEqual(registryQuery(key, 'MachineGuid'), {
    program: 'D:\\Windows\\System32\\reg.exe',
    args: ['query', key, '/v', 'MachineGuid'],
  })
  // The name is matched without regard to case, and the space after the value is cut off.
  const output = `\r\n${key}\r\n    machineguid    REG_SZ    1b2c-3d \r\n\r\n`
  assert.equal(readRegistryValue(output, 'MachineGuid'), '1b2c-3d')
  assert.equal(readRegistryValue('ERROR: not found', 'MachineGuid'), undefined)
  // The variable in the value is returned as it stands, and the space inside the path does not end
  // it.
  const folders = '    Personal    REG_EXPAND_SZ    %USERPROFILE%\\OneDrive\\My Documents\r\n'
  assert.equal(readRegistryValue(folders, 'Personal'), '%USERPROFILE%\\OneDrive\\My Documents')
  const [first] = browserPlaces('win32', { 'ProgramFiles(x86)': 'C:\\Program Files (x86)' })
  assert.equal(first, 'C:\\Program Files (x86)\\Microsoft\\Edge\\Application\\msedge.exe')
})

test('a folder that the registry’s tool garbles is asked of PowerShell, once', () => {
  // Each case has what reg.exe prints, what PowerShell answers, the folder expected, and how often
  // PowerShell starts. U+FFFD and the question marks stand where characters were lost in printing.
  // If PowerShell answers nothing, the result is undefined rather than the garbled path.
  const cases = [
    ['D:\\Papers', '', 'D:\\Papers', 0],
    ['D:\\Donn\uFFFDes', 'D:\\Données', 'D:\\Données', 1],
    ['D:\\??', 'D:\\文档', 'D:\\文档', 1],
    ['E:\\Donn\uFFFDes', '', undefined, 1],
  ] as const
  for (const [printed, spelled, folder, starts] of cases) {
    let started = 0
    const ask = ({ program }: Command) => {
      if (program.endsWith('reg.exe')) return `    Personal    REG_SZ    ${printed}\r\n`
      started++
      return spelled
    }
    const read = () => askRegistry('HKCU\\Folders', 'Personal', ask)
    // The second read must not start PowerShell again, even after an empty answer. The key and the
    // value's name are the same in all cases, so what is remembered has to depend on more than
    // those, or the third case would get the folder of the second.
    assert.deepEqual([read(), read(), started], [folder, folder, starts])
  }
})

test('the engine keeps its sandbox wherever it can have one', () => {
  const options = { profile: '/data/chromium-session', headless: false }
  assert.ok(!engineArguments({ ...options, sandbox: true }).includes('--no-sandbox'))
  assert.ok(engineArguments({ ...options, sandbox: false }).includes('--no-sandbox'))
})

test('secrets open only under the key of the keyring, and none are kept without one', () => {
  let key: string | null = null
  const keyring = {
    getPassword: () => key,
    setPassword(made: string) {
      key = made
    },
  }
  const storage = protectedStorage(() => keyring)
  // An empty keyring is still a usable one: the key is made when it is needed.
  assert.equal(storage.available(), true)
  const sealed = storage.seal('ijambo ry’ibanga')
  assert.ok(!sealed.includes('ibanga'))
  assert.equal(storage.open(sealed), 'ijambo ry’ibanga')
  // Sealing the same text twice gives different bytes, so equal secrets cannot be told by
  // comparing them.
  assert.notDeepEqual(storage.seal('ijambo ry’ibanga'), sealed)
  // Reversed in place, the bytes are no longer what was sealed, and opening must fail rather than
  // return garbage.
  sealed.reverse()
  assert.throws(() => storage.open(sealed))

  key = null
  // Opening must not make a new key: it could not open what the lost one sealed. The keyring stays
  // empty, as the next check shows.
  assert.throws(() => storage.open(sealed), { message: 'Protected storage is unavailable' })
  assert.equal(key, null)
  const none = protectedStorage(() => {
    throw new Error('No keyring')
  })
  assert.equal(none.available(), false)
  assert.throws(() => none.seal('x'), { message: 'Protected storage is unavailable' })
})

/** What a Windows seals bears its mark: the computer's, or that of the user's present password. */
function windowsStorage(file: string, marks: { LocalMachine: number; CurrentUser: number }) {
  const dpapi: DpapiBindings = {
    protectData: (data, _, scope) => Uint8Array.of(marks[scope], ...data.map((byte) => byte ^ marks[scope])),
    unprotectData(data, _, scope) {
      if (data[0] !== marks[scope]) throw new Error('Key not valid for use in specified state')
      return Uint8Array.from(data.subarray(1), (byte) => byte ^ marks[scope])
    },
  }
  return { dpapi, storage: protectedStorage(() => sealedKeyFile(file, dpapi)) }
}

test('a data folder that moves to another Windows takes new secrets there, and opens the old ones back home', () => {
  const file = join(temporaryFolder(), 'protected-storage.key')
  const { storage: home } = windowsStorage(file, { LocalMachine: 1, CurrentUser: 2 })
  const { storage: other } = windowsStorage(file, { LocalMachine: 3, CurrentUser: 4 })
  const sealedAtHome = home.seal('first')
  // Imitates a last line whose writing was cut off. It must not spoil the key stored before it.
  appendFileSync(file, '\ncut sh')
  const before = readFileSync(file, 'utf8')
  assert.throws(() => other.open(sealedAtHome), { message: 'Protected storage is unavailable' })
  // A failed opening leaves the file untouched. The other computer adds its own key when it seals,
  // and the last check shows that the one from home is still there.
  assert.equal(readFileSync(file, 'utf8'), before)
  assert.equal(other.open(other.seal('second')), 'second')
  assert.equal(home.open(sealedAtHome), 'first')
})

test('secrets outlive a reset of the Windows password, also those that an earlier version sealed for it', () => {
  const file = join(temporaryFolder(), 'protected-storage.key')
  const marks = { LocalMachine: 1, CurrentUser: 2 }
  const { dpapi, storage } = windowsStorage(file, marks)
  const key = Buffer.alloc(32, 7).toString('base64')
  // Sealed through a plain keyring, so that the key is known and can be put into the file below
  // under the user's scope alone.
  const sealed = protectedStorage(() => ({ getPassword: () => key, setPassword() {} })).seal('first')
  const oldFile = `\n${Buffer.from(dpapi.protectData(Buffer.from(key), null, 'CurrentUser')).toString('base64')}`
  writeFileSync(file, oldFile)

  // A folder with this name blocks the writing of a file there, so the key cannot be sealed anew.
  // The secret must open all the same, and the old file must survive whole.
  const inTheWay = `${file}.${process.pid}`
  mkdirSync(inTheWay)
  assert.equal(storage.open(sealed), 'first')
  assert.equal(readFileSync(file, 'utf8'), oldFile)
  rmdirSync(inTheWay)
  // With the way free, this opening also rewrites the file. It has to happen before the user's
  // mark changes, because the old form cannot be read after that.
  assert.equal(storage.open(sealed), 'first')
  const renewed = readFileSync(file, 'utf8')
  // Plays the password reset. The key now opens by the computer's mark, and the file needs no
  // further change.
  marks.CurrentUser = 3
  assert.equal(storage.open(sealed), 'first')
  assert.equal(readFileSync(file, 'utf8'), renewed)
})

test('a document is printed as it stands: no script runs, nothing else is loaded', async () => {
  const dataOf = (process: number | undefined) => mkdtempSync(join(tmpdir(), `orvanta-browser-${process}-`))
  const ended = spawnSync(process.execPath, ['--version'])
  // The folder names carry a process id. The first belongs to a process that has ended, the second
  // to the parent of this one, which still runs.
  const [left, inUse] = [dataOf(ended.pid), dataOf(process.ppid)]
  let connections = 0
  // Connections are counted rather than requests, because a preconnect opens one without asking
  // for anything.
  const server = createServer((_request, response) => response.end()).on('connection', () => connections++)
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  const outside = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  // Each element tries one way out: preconnect, style, picture, frame and refresh. The script and
  // both onerror and title changes would show in the PDF's title.
  const pdf = await printToPdf(`<!doctype html><title>Inyemezabuguzi</title><link rel="preconnect" href="${outside}">
    <style>@page { size: A4 landscape } p { background: url(${outside}/style) }</style><p>Umuceri</p>
    <script>document.title = 'changed'</script><img src="${outside}/picture" onerror="document.title = 'changed'">
    <iframe src="${outside}/frame"></iframe><meta http-equiv="refresh" content="0;url=${outside}/page">`)
  const text = pdf.toString('latin1')
  assert.match(text, /^%PDF-/)
  assert.match(text, /\/Title \(Inyemezabuguzi\)/)
  // A4 on its side is 297 by 210 mm, or about 841.89 by 595.28 points, so the page size in the
  // style was used.
  assert.match(text, /\/MediaBox \[0 0 841[.\d]* 59\d/)
  // Programs read a customer's paper by its tags, which are nine tenths of a long report.
  const report = await printToPdf('<p>Umuceri</p>', { tagged: false })
  const isTagged = [pdf, report].map((file) => file.includes('/StructTreeRoot'))
  assert.deepEqual(isTagged, [true, false])
  assert.equal(connections, 0)
  server.close()
  await endPrinting()
  assert.equal(existsSync(left), false)
  // Also a check: rmdirSync throws if the folder of the running process was removed.
  rmdirSync(inUse)
})
