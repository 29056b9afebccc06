export type Rgb = readonly [red: number, green: number, blue: number]

/** The channels of a colour written as "#RRGGBB". */
export function hexToRgb(color: string): Rgb {
  const bits = Number.parseInt(color.slice(1), 16)
  return [bits >> 16, (bits >> 8) & 255, bits & 255]
}

/** How bright a colour looks, from 0 for black to 1 for white. */
export function relativeLuminance(color: string): number {
  const [red, green, blue] = hexToRgb(color).map((channel) => {
    const x = channel / 255
    return x <= 0.04045 ? x / 12.92 : ((x + 0.055) / 1.055) ** 2.4
  }) as unknown as Rgb
  return 0.2126 * red + 0.7152 * green + 0.0722 * blue
}
