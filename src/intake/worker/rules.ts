/** OCR takes the lines of a ruled table for letters, or the whole table for a drawing. They are painted over first. */

interface Picture {
  /** Four bytes a pixel. */
  readonly data: Uint8ClampedArray
  readonly width: number
  readonly height: number
}

/** The picture as lines that run across, or down. It tells the ink as it was before any painting. */
interface View {
  readonly lines: number
  readonly length: number
  /** No stroke of a letter is this long. */
  readonly long: number
  /** No rule is this thick. */
  readonly beside: number
  isDark(line: number, at: number): boolean
  /** Also the pixel on either side. */
  paint(line: number, at: number): void
}

export function eraseRules({ data, width, height }: Picture): void {
  const grey = new Uint8Array(width * height)
  for (let pixel = 0; pixel < grey.length; pixel++)
    grey[pixel] = ((data[pixel * 4] ?? 0) + (data[pixel * 4 + 1] ?? 0) + (data[pixel * 4 + 2] ?? 0)) / 3
  const paper = grey.reduce((sum, brightness) => sum + brightness, 0) / grey.length
  const side = Math.max(width, height)
  const view = (lines: number, length: number, lineStep: number, step: number): View => ({
    lines,
    length,
    long: side / 50,
    beside: Math.max(3, Math.round(side / 400)),
    isDark: (line, at) => line >= 0 && line < lines && (grey[line * lineStep + at * step] ?? 0) < paper * 0.85,
    paint(line, at) {
      for (let near = Math.max(0, line - 1); near <= Math.min(lines - 1, line + 1); near++) {
        const byte = (near * lineStep + at * step) * 4
        data.fill(paper, byte, byte + 3)
      }
    },
  })
  for (const direction of [view(height, width, width, 1), view(width, height, 1, width)]) {
    eraseRuns(direction)
    eraseDottedRuns(direction)
  }
}

function eraseRuns(view: View): void {
  for (let line = 0; line < view.lines; line++)
    for (let from = 0, to = 0; from < view.length; from = ++to) {
      while (to < view.length && view.isDark(line, to)) to++
      if (to - from <= view.long) continue
      // A run with darkness beside it is part of a shaded row, whose words would go with it.
      if (isHalfDark(view, line - view.beside, from, to) || isHalfDark(view, line + view.beside, from, to)) continue
      eraseRule(view, line, from, to)
    }
}

/** In pixels: the dots of a rule are no thicker and no further apart, and no letter that can be read is as low. */
const DOT = 3

/** A rule may be all dots. Unlike the foot of a row of letters, it has no ink at all on either side. */
function eraseDottedRuns(view: View): void {
  // Small print is lower than a thick rule, so the nearer lines count too.
  const offsets = [DOT, Math.max(DOT, Math.round(view.beside / 2)), view.beside]
  const isAlone = (line: number, at: number) =>
    !offsets.some((off) => view.isDark(line - off, at) || view.isDark(line + off, at))
  for (let line = 0; line < view.lines; line++)
    for (let from = 0; from < view.length; from++) {
      if (!view.isDark(line, from)) continue
      let to = from
      for (let at = from; at < view.length && at - to <= DOT && isAlone(line, at); at++)
        if (view.isDark(line, at)) to = at + 1
      if (to - from > view.long) eraseRule(view, line, from, to)
      from = to
    }
}

function eraseRule(view: View, line: number, from: number, to: number): void {
  for (let at = from; at < to; at++) view.paint(line, at)
  eraseCrumbs(view, line, from - 1, -1)
  eraseCrumbs(view, line, to, 1)
}

function isHalfDark(view: View, line: number, from: number, to: number): boolean {
  let dark = 0
  for (let at = from; at < to; at++) if (view.isDark(line, at)) dark++
  return dark * 2 >= to - from
}

/**
 * In black and white a thin rule breaks into dashes, which are read as more columns. They are followed from the end of
 * a run, up to the first ink that stands off the line: a decimal point lies behind a digit, and is never reached.
 */
function eraseCrumbs(view: View, start: number, from: number, direction: 1 | -1): void {
  let line = start
  for (let at = from, gap = 0; at >= 0 && at < view.length && gap < view.long; at += direction, gap++) {
    for (let off = view.beside; off <= view.beside * 2; off++)
      if (view.isDark(line - off, at) || view.isDark(line + off, at)) return
    // A page never lies quite straight.
    const crumb = [line, line - 1, line + 1].find((near) => view.isDark(near, at))
    if (crumb === undefined) continue
    line = crumb
    gap = 0
    view.paint(line, at)
  }
}
