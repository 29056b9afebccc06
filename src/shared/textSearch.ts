/**
 * How goods, people and papers are found by what somebody types. A text is found where it holds that as it stands, or else
 * each typed word at the beginning of another one of its words. Accents and curved apostrophes don't count: many keyboards
 * have none. Nor does the blank in "33 cl".
 */
import { asTyped } from './asTyped.ts'
import { withoutBlanks } from './productCode.ts'

/** Nearly all texts need no more than small letters, and a shop has tens of thousands of them. */
const isClean = (text: string) => /^([\n!-~À-ž’]+( [\n!-~À-ž’]+)*)?$/.test(text)

/** One text a line. */
const small = (text: string) => (isClean(text) ? text : text.split('\n').map(asTyped).join('\n')).toLowerCase()

const plainLetters = new Map([...'‘’ʼ´'].map((mark) => [mark, "'"])).set('œ', 'oe').set('æ', 'ae').set('™', 'tm')

function plainLetter(letter: string): string {
  const plain =
    plainLetters.get(letter) ??
    letter
      .normalize('NFKD')
      .replace(/[\u0300-\u036f]/g, '')
      .replace('\u2044', '/') // ½ comes as 1⁄2, with a stroke of its own.
  plainLetters.set(letter, plain)
  return plain
}

const unaccented = (text: string) => text.replace(/[^\n -~]/g, plainLetter)

/** Two texts that come out alike are the same to somebody who reads them. */
export const folded = (text: string): string => unaccented(small(text))

interface Sought {
  readonly text: string
  /** The longest first. */
  readonly words: readonly string[]
  /** Each figure with its unit, as typed and as others write it: "1l" and "1 l". */
  readonly sizes: readonly { readonly typed: string; readonly other: string }[]
  /** The longest part that every found text holds, however its sizes are written. Most texts need no closer look. */
  readonly key: string
}

const longestFirst = (words: readonly string[]) => words.toSorted((one, other) => other.length - one.length)

function soughtBy(text: string): Sought {
  // A piece with a figure stays whole: the code "A-12" is no ampoule of 12 watts.
  const words = text.split(' ').flatMap((piece) => (/\d/.test(piece) ? piece : (piece.match(/\p{L}+/gu) ?? [])))
  const sizes = [...text.matchAll(/(?<!\S)(\S*\d)( ?)(\p{L}?m[23]|\p{L}+)(?![\p{L}\p{N}])/gu)].map(
    ([typed, figure, blank, unit]) => ({ typed, other: `${figure}${blank ? '' : ' '}${unit}` }),
  )
  const [key = text] = longestFirst(words.flatMap((word) => word.split(/(?<=\d)(?=\p{L})/u)))
  return { text, words: longestFirst(words), sizes, key }
}

/** What somebody typed as it stands, and without accents. */
const readTyped = (typed: string) => [soughtBy(small(typed)), soughtBy(folded(typed))] as const

/**
 * Whether a typed word that stands there is only a part of another one. A figure may follow letters, as in "x44" and "A14",
 * but it is no part of a longer one: five litres are neither 1.5 nor 12x5.
 */
function isInside(text: string, at: number, word: string): boolean {
  const before = text.slice(Math.max(0, at - 2), at)
  if (!/^\d/.test(word)) return /[\p{L}\p{N}]$/u.test(before)
  if (/\d[.,x×]?$/.test(before)) return true
  return /\p{L}$/u.test(before) && /^\d[.,]?\d/.test(text.slice(at + word.length - 1))
}

/** The longest word chooses first: what it leaves still suits the shorter ones, while "s" could take the "shirt". */
function holdsWords(text: string, words: readonly string[]): boolean {
  const taken = new Set<number>()
  return words.every((word) => {
    let at = text.indexOf(word)
    while (at >= 0 && (taken.has(at) || isInside(text, at, word))) at = text.indexOf(word, at + 1)
    taken.add(at)
    return at >= 0
  })
}

function howHeld(text: string, { text: sought, words }: Sought): 0 | 1 | 2 {
  if (text.includes(sought)) return 1
  if (words.length < 2 || !words.every((word) => text.includes(word))) return 0
  return text.split('\n').some((line) => holdsWords(line, words)) ? 2 : 0
}

/** Writes the sizes as they were typed. Only whole ones: five litres are no 1.25 L, and 5 m no 5 mm. */
function withSizes(text: string, sizes: Sought['sizes']): string {
  let written = text
  for (const { typed, other } of sizes)
    written = written.replaceAll(other, (size, at: number, all: string) =>
      isInside(all, at, other) || /^[\p{L}\p{N}]/u.test(all.slice(at + other.length)) ? size : typed,
    )
  return written
}

/**
 * How a text was found: 1 as it stands, 2 by its words, 3 and 4 the same but for accents, 5 only with its sizes written as
 * they were typed, 6 where a cable of 2.5 mm² is called one of 2.5 mm; 0 not at all.
 */
function fitOf(text: string, plain: string, [typed, plainTyped]: ReturnType<typeof readTyped>): number {
  if (!plain.includes(plainTyped.key)) return 0
  const fit = howHeld(text, typed)
  if (fit) return fit
  const plainFit = text === plain && typed.text === plainTyped.text ? 0 : howHeld(plain, plainTyped)
  if (plainFit) return plainFit + 2
  const { sizes } = plainTyped
  if (!sizes.some(({ other }) => plain.includes(other))) return 0
  if (howHeld(withSizes(plain, sizes), plainTyped)) return 5
  return howHeld(withSizes(plain.replace(/(?<=m)[23]\b/g, ''), sizes), plainTyped) ? 6 : 0
}

/** The same for one text after another, as a search in the database asks it. */
export function fitFor(typed: string): (text: string) => number {
  const sought = readTyped(typed)
  return (text) => {
    const seen = small(text)
    return fitOf(seen, unaccented(seen), sought)
  }
}

/** For SQL's `LIKE`: a text without accents holds this if it is found. That spares most of a long table a closer look. */
export function roughPattern(typed: string): string {
  const [, { key }] = readTyped(typed)
  return `%${key}%`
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
    const [{ text: code }] = sought
    if (!code) return [rows]
    const wholeCode = `\n${withoutBlanks(code)}\n`
    const parts: Found[][] = [[], [], [], [], [], [], []]
    for (const row of rows) {
      const { text, plain, codes } = known.get(row) ?? prepare(row)
      const fit = codes.includes(code) ? 1 : fitOf(text, plain, sought)
      if (codes.includes(wholeCode)) parts[0]?.push(row)
      else if (fit) parts[fit]?.push(row)
    }
    return parts
  }
}
