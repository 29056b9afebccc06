import { execFileSync } from 'node:child_process'
import { cpSync, globSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { buildPage } from '../page.ts'
import { filesIn } from './files.ts'
import { licenceTexts } from './licences.ts'

const project = join(import.meta.dirname, '../..')

/** The owner's pages, and those that they lead to. They tell the way back after a loss, where there may be no internet. */
const pages = ['shop.md', 'bad-day.md', 'mail.md', 'sync.md']
/** The back end's TypeScript runs as it is. */
const copied = ['package.json', 'package-lock.json', 'assets', 'dist', 'src', ...pages.map((page) => `docs/${page}`)]
const leftOut = ['src/ui', 'dist/made-from'].map((path) => join(project, path))

/** What packages bring for their developers and for browsers: more than half of their size. */
const neverLoaded = [
  '**/*.map',
  '**/*.d.{ts,mts,cts}',
  '**/test{,.js}',
  // The cores with "lstm" in their names look like ours, but under Node the library always takes the full ones.
  'tesseract.js-core/{*.wasm.js,*-lstm.*}',
  'tesseract.js/{dist,docs,examples,scripts}',
  '@tesseract.js-data/eng/4.0.0',
  'pdfjs-dist/{build,image_decoders,types,web}',
  'pdfjs-dist/legacy/{image_decoders,web}',
  'pdfjs-dist/legacy/build/{*.min.mjs,pdf.sandbox.mjs,pdf.renderer.mjs}',
  'pdfjs-dist/wasm/quickjs-eval.*',
  '@e965/xlsx/{xlsx.js,dist/*.js,dist/xlsx.zahl.mjs}',
]

const systems = {
  win32: {
    runtime: 'node-win',
    program: 'node.exe',
    // Windows seals the key of the secrets itself.
    unneeded: ['@napi-rs/keyring*', '@primno/dpapi/prebuilds/win32-arm64'],
  },
  linux: { runtime: 'node-linux', program: 'node', unneeded: ['@primno'] },
}

/** Fills a new folder with the whole program for a system. It runs from any place, without npm and this project. */
export function stage(folder: string, system: keyof typeof systems, processor: string): void {
  const { runtime, program, unneeded } = systems[system]
  buildPage()
  for (const path of copied)
    cpSync(join(project, path), join(folder, path), { recursive: true, filter: (file) => !leftOut.includes(file) })
  installPackages(folder, system, processor)
  const packages = join(folder, 'node_modules')
  // Byte for byte: another icon, or a flag against the console, would break its maker's signature.
  renameSync(join(packages, `${runtime}-${processor}`, 'bin', program), join(folder, program))
  for (const path of globSync([`${runtime}-*`, ...unneeded, ...neverLoaded], { cwd: packages }))
    rmSync(join(packages, path), { recursive: true, force: true })
  writeFileSync(join(folder, 'LICENSES.txt'), licenceTexts(folder))
  refuseMissingLibraries(folder)
}

function installPackages(folder: string, system: string, processor: string): void {
  const target = [`--os=${system}`, `--cpu=${processor}`, '--libc=glibc']
  const plain = [
    '--ignore-scripts',
    '--no-bin-links',
    '--no-audit',
    '--no-fund',
    '--prefer-offline',
    '--loglevel=error',
  ]
  execFileSync('npm', ['ci', '--prefix', folder, '--omit=dev', ...target, ...plain], {
    stdio: ['ignore', 'ignore', 'inherit'],
  })
}

/**
 * A binary that needs the Visual C++ runtime works on every developer's computer, and under Wine, but not on a shop's
 * fresh Windows. However it loads a library, it holds that one's name as plain text.
 */
export function refuseMissingLibraries(folder: string): void {
  for (const file of filesIn(folder).filter((name) => /\.(node|dll|exe)$/i.test(name))) {
    const library = /(vcruntime|msvcp)140\w*\.dll/i.exec(readFileSync(join(folder, file), 'latin1'))?.[0]
    if (library) throw new Error(`${file} needs ${library}, which Windows does not bring`)
  }
}
