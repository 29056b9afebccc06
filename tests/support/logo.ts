import { createCanvas } from '@napi-rs/canvas'

/** A real picture, as the settings store a logo. */
export function logoDataUrl(type: 'png' | 'jpeg' | 'webp', width = 60, height = 60): string {
  const canvas = createCanvas(width, height)
  const drawing = canvas.getContext('2d')
  drawing.fillStyle = '#167466'
  drawing.ellipse(width / 2, height / 2, width / 2, height / 2, 0, 0, 2 * Math.PI)
  drawing.fill()
  return canvas.toDataURL(`image/${type}` as 'image/png')
}
