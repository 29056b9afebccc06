/**
 * How goods, people and papers are found by what somebody types. A text is found where it holds that as it stands, or else
 * each typed word at the beginning of another one of its words. Accents and curved apostrophes don't count: many keyboards
 * have none.
 */
import { asTyped } from './asTyped.ts'
import { withoutBlanks } from './productCode.ts'

/** Nearly all texts need no more than small letters, and a shop has tens of thousands of them. */
const isClean = (text: string) => /^([\n!-~À-ž’]+( [\n!-~À-ž’]+)*)?$/.test(text)

/** One text a line. */
const small = (text: string) => (isClean(text) ? text : text.split('\n').map(asTyped).join('\n')).toLowerCase()

const plainLetters = new Map([...'‘’ʼ´'].map((mark) => [mark, "'"])).set('œ', 'oe').set('æ', 'ae')

function plainLetter(letter: string): string {
  const plain = plainLetters.get(letter) ?? letter.normalize('NFKD').replace(/[\u0300-\u036f]/g, '')
  plainLetters.set(letter, plain)
  return plain
}

const unaccented = (text: string) => text.replace(/[^\n -~]/g, plainLetter)

/** Two texts that come out alike are the same to somebody who reads them. */
export const folded = (text: string): string => unaccented(small(text))

/** The longest word comes first. A piece with a figure stays whole: the code "A-12" is no ampoule of 12 watts. */
function wordsOf(typed: string): readonly string[] {
  const words = typed.split(' ').flatMap((piece) => (/\d/.test(piece) ? piece : (piece.match(/\p{L}+/gu) ?? [])))
  return words.sort((one, other) => other.length - one.length)
}

/** What somebody typed, ready to be compared. */
function readTyped(typed: string) {
  const text = small(typed)
  const plain = unaccented(text)
  return { text, plain, code: `\n${withoutBlanks(text)}\n`, words: wordsOf(text), plainWords: wordsOf(plain) }
}

type Typed = ReturnType<typeof readTyped>

/** The longest word chooses first: what it leaves still suits the shorter ones, while "s" could take the "shirt". */
function holdsWords(text: string, words: readonly string[]): boolean {
  const taken = new Set<number>()
  return words.every((word) => {
    let at = text.indexOf(word)
    while (at >= 0 && (taken.has(at) || /[\p{L}\p{N}]/u.test(text.charAt(at - 1)))) at = text.indexOf(word, at + 1)
    taken.add(at)
    return at >= 0
  })
}

/** How a text was found: 1 as it stands, 2 but for accents, 3 by its words, 4 by those but for accents; 0 not at all. */
function fitOf(text: string, plain: string, typed: Typed): 0 | 1 | 2 | 3 | 4 {
  if (text.includes(typed.text)) return 1
  if (plain.includes(typed.plain)) return 2
  const { words, plainWords } = typed
  if (plainWords.length < 2 || !plainWords.every((word) => plain.includes(word))) return 0
  if (!plain.split('\n').some((line) => holdsWords(line, plainWords))) return 0
  return words.every((word) => text.includes(word)) ? 3 : 4
}

/** The same for one text after another, as a search in the database asks it. */
export function fitFor(typed: string): (text: string) => 0 | 1 | 2 | 3 | 4 {
  const sought = readTyped(typed)
  return (text) => {
    const seen = small(text)
    return fitOf(seen, unaccented(seen), sought)
  }
}

/** For SQL's `LIKE`: a text without accents holds this if it is found. That spares most of a long table a closer look. */
export function roughPattern(typed: string): string {
  const { plain, plainWords } = readTyped(typed)
  return `%${plainWords.length > 1 ? plainWords[0] : plain}%`
}

type Texts = readonly (string | null | undefined)[]

/**
 * Makes the search of a list that the page has. It answers the rows found in parts, the best first: those with this whole
 * code, and then as `fitOf` says it. A code is found only as it stands. What is compared is kept with the rows: each key
 * searches tens of thousands.
 */
export function searchIn<Row extends object>(namesOf: (row: Row) => Texts, codesOf: (row: Row) => Texts = () => []) {
  const known = new WeakMap<Row, { readonly text: string; readonly plain: string; readonly codes: string }>()
  const prepare = (row: Row) => {
    const text = small(namesOf(row).join('\n'))
    let codes = '\n'
    for (const code of codesOf(row)) {
      if (code) codes += `${code}\n`
      // A scanner sends the blanks of a printed code as little as the marks of a copied one.
      if (code && /[^!-~]/.test(code)) codes += `${withoutBlanks(code)}\n`
    }
    const texts = { text, plain: unaccented(text), codes: codes.toLowerCase() }
    known.set(row, texts)
    return texts
  }
  return <Found extends Row>(rows: readonly Found[], typed: string): readonly (readonly Found[])[] => {
    const sought = readTyped(typed)
    if (!sought.text) return [rows]
    const parts: [Found[], Found[], Found[], Found[], Found[]] = [[], [], [], [], []]
    for (const row of rows) {
      const { text, plain, codes } = known.get(row) ?? prepare(row)
      if (codes.includes(sought.code)) parts[0].push(row)
      else {
        const fit = codes.includes(sought.text) ? 1 : fitOf(text, plain, sought)
        if (fit) parts[fit].push(row)
      }
    }
    return parts
  }
}
