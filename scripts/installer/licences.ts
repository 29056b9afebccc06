import { existsSync, globSync, readFileSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { filesIn } from './files.ts'

const ownPackages = join(import.meta.dirname, '../../node_modules')

/** They are shipped inside the built page. */
const inThePage = ['@fontsource-variable/inter', 'lucide-react', 'react', 'react-dom', 'scheduler']

const read = (...path: string[]) => readFileSync(join(...path), 'utf8').trim()
const section = (title: string, text: string) => `${'='.repeat(80)}\n${title}\n${'='.repeat(80)}\n\n${text}`

/** Also those of what it carries inside, such as fonts and decoders. */
function textsOf(folder: string): string[] {
  return filesIn(folder)
    .filter((file) => !file.includes('node_modules') && /^(licen[cs]e|copying|notice)/i.test(basename(file)))
    .map((file) => `--- ${file} ---\n\n${read(folder, file)}`)
}

function packageSection(folder: string): string {
  const { name, version, license, author } = JSON.parse(read(folder, 'package.json'))
  const title = `${name} ${version} (${license})`
  const texts = textsOf(folder)
  if (texts.length > 0) return section(title, texts.join('\n\n'))
  // Some packages only name their licence.
  const terms = join(import.meta.dirname, 'terms', `${license}.txt`)
  if (!existsSync(terms)) throw new Error(`${title} brings no licence text. Put the standard one into ${terms}`)
  return section(title, `Copyright (c) ${author?.name ?? author ?? `the authors of ${name}`}\n\n${read(terms)}`)
}

/** The licences of all that a staged program holds of others, as one text. */
export function licenceTexts(program: string): string {
  const staged = globSync('**/node_modules/{*,@*/*}/package.json', { cwd: program }).sort()
  const folders = [
    ...inThePage.map((name) => join(ownPackages, name)),
    ...staged.map((file) => join(program, dirname(file))),
  ]
  // The runtime's package for Windows lacks the text, which is the same for every system.
  const runtime = section('Node.js', read(ownPackages, `node-linux-${process.arch}`, 'LICENSE'))
  const sections = ['Orvanta contains the following work of others.', runtime, ...folders.map(packageSection)]
  return `${sections.join('\n\n')}\n`
}
