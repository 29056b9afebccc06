import { execFileSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, rmSync, statSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import manifest from '../../package.json' with { type: 'json' }
import { copyWhole } from '../../src/db/files.ts'
import { filesIn } from './files.ts'
import { stage } from './stage.ts'

const release = join(import.meta.dirname, '../../release')

/** Never changes: pins and shortcuts are found again by it after an upgrade. */
const identity = 'com.orvanta.desktop'

function compile(script: string, values: Readonly<Record<string, string | number>>): void {
  const defines = Object.entries(values).map(([name, value]) => `-D${name}=${value}`)
  // A warning, such as of a misspelt name, would be a fault on a shop's computer.
  execFileSync('makensis', ['-V2', '-WX', ...defines, join(import.meta.dirname, script)], { stdio: 'inherit' })
}

/** Makes the installer for Windows and answers where it is. */
export function makeInstaller(): string {
  const work = mkdtempSync(join(tmpdir(), 'orvanta-package-'))
  try {
    const program = join(work, 'program')
    console.log('Gathering the program')
    stage(program, 'win32', 'x64')
    const values = { VERSION: manifest.version, PROGRAM: program, IDENTITY: identity }
    compile('launcher.nsi', { ...values, OUTPUT: join(program, 'Orvanta.exe') })
    console.log('Packing it, which takes a few minutes')
    const bytes = filesIn(program).reduce((sum, file) => sum + statSync(join(program, file)).size, 0)
    const name = `Orvanta-Setup-${manifest.version}.exe`
    const packed = join(work, name)
    compile('setup.nsi', { ...values, OUTPUT: packed, KILOBYTES: Math.ceil(bytes / 1024) })
    const installer = join(release, name)
    mkdirSync(release, { recursive: true })
    copyWhole(packed, installer)
    return installer
  } finally {
    rmSync(work, { recursive: true, force: true })
  }
}
