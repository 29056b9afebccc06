import { SCHEMAS } from '../shared/format/ooxml.ts'
import type { Logo } from './logo.ts'

export const DRAWING = `${SCHEMAS}/drawingml/2006`

/** In pixels. */
export interface Frame {
  readonly width: number
  readonly height: number
}

const EMU_PER_PIXEL = 9525

export function extentOf({ width, height }: Frame): string {
  return `cx="${Math.round(width * EMU_PER_PIXEL)}" cy="${Math.round(height * EMU_PER_PIXEL)}"`
}

/** The logo as Word files ("pic") and workbooks ("xdr") both draw it, each under its own prefix. */
export function pictureXml(prefix: 'pic' | 'xdr', relationship: string, logo: Logo, frame: Frame = logo): string {
  const tag = (name: string, content: string) => `<${prefix}:${name}>${content}</${prefix}:${name}>`
  const names = `<${prefix}:cNvPr id="${prefix === 'pic' ? 0 : 1}" name="Company logo"/><${prefix}:cNvPicPr/>`
  const fill = `<a:blip r:embed="${relationship}"/>${padding(logo, frame)}<a:stretch><a:fillRect/></a:stretch>`
  const place = `<a:xfrm><a:off x="0" y="0"/><a:ext ${extentOf(frame)}/></a:xfrm>`
  const shape = '<a:prstGeom prst="rect"><a:avLst/></a:prstGeom>'
  return tag('pic', tag('nvPicPr', names) + tag('blipFill', fill) + tag('spPr', place + shape))
}

/** A crop below zero adds blank room, so that a frame of another shape doesn't pull a round logo into an oval. */
function padding(logo: Logo, frame: Frame): string {
  const wider = frame.width / frame.height / (logo.width / logo.height)
  const blank = Math.round((Math.max(wider, 1 / wider) - 1) * 100_000)
  return blank ? `<a:srcRect ${wider > 1 ? 'r' : 't'}="${-blank}"/>` : ''
}
