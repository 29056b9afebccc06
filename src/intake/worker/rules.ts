/** OCR takes the lines of a ruled table for letters, or the whole table for a drawing. They are painted over first. */

interface Picture {
  /** Four bytes a pixel. */
  readonly data: Uint8ClampedArray
  readonly width: number
  readonly height: number
}

export function eraseRules({ data, width, height }: Picture): void {
  const grey = new Uint8Array(width * height)
  let sum = 0
  for (let pixel = 0; pixel < grey.length; pixel++) {
    const brightness = ((data[pixel * 4] ?? 0) + (data[pixel * 4 + 1] ?? 0) + (data[pixel * 4 + 2] ?? 0)) / 3
    grey[pixel] = brightness
    sum += brightness
  }
  const paper = sum / grey.length
  const longerThanLetters = Math.max(width, height) / 50
  const beside = Math.max(3, Math.round(Math.max(width, height) / 400))

  /** Once across and once down: `step` leads to the next pixel of a line, `lineStep` to the next line. */
  function erase(length: number, lines: number, step: number, lineStep: number): void {
    const isDark = (line: number, at: number) =>
      line >= 0 && line < lines && (grey[line * lineStep + at * step] ?? 0) < paper * 0.85
    const isHalfDark = (line: number, from: number, to: number) => {
      let dark = 0
      for (let at = from; at < to; at++) if (isDark(line, at)) dark++
      return dark * 2 >= to - from
    }
    const paint = (line: number, from: number, to: number) => {
      for (let near = Math.max(0, line - 1); near <= Math.min(lines - 1, line + 1); near++)
        for (let at = from; at < to; at++) {
          const byte = (near * lineStep + at * step) * 4
          data.fill(paper, byte, byte + 3)
        }
    }
    for (let line = 0; line < lines; line++)
      for (let from = 0, to = 0; from < length; from = ++to) {
        while (to < length && isDark(line, to)) to++
        if (to - from <= longerThanLetters) continue
        // A run with darkness beside it is part of a shaded row, whose words would go with it.
        if (!isHalfDark(line - beside, from, to) && !isHalfDark(line + beside, from, to)) paint(line, from, to)
      }
  }

  erase(width, height, 1, width)
  erase(height, width, width, 1)
}
