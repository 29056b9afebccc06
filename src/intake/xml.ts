import { SaxesParser } from 'saxes'

export interface XmlNode {
  /** Without its prefix. */
  readonly name: string
  /** By their names as written, such as "r:id". */
  readonly attributes: Readonly<Record<string, string>>
  readonly children: XmlNode[]
  text: string
}

const MOST_ELEMENTS = 200_000
const DEEPEST = 96
/** Characters between two pauses: some milliseconds of work. */
const SLICE = 128 * 1024

/** The root of a stranger's XML. `pause` lets the till have its turn, and may refuse to go on. */
export async function readXml(xml: string, pause: () => Promise<void>): Promise<XmlNode> {
  if (/<!(doctype|entity)/i.test(xml)) throw new Error('DTD and XML entities are not accepted')
  const top: XmlNode = { name: '', attributes: {}, children: [], text: '' }
  const open = [top]
  const innermost = () => open.at(-1) ?? top
  let elements = 0
  const reader = new SaxesParser()
  reader.on('error', (cause) => {
    throw new Error('Malformed XML document', { cause })
  })
  reader.on('opentagstart', () => {
    if (open.length === 1 && elements > 0) throw new Error('Malformed XML document')
    if (++elements > MOST_ELEMENTS || open.length > DEEPEST) throw new Error('XML resource limit exceeded')
  })
  reader.on('opentag', ({ name, attributes }) => {
    const node = { name: name.slice(name.lastIndexOf(':') + 1), attributes, children: [], text: '' }
    innermost().children.push(node)
    open.push(node)
  })
  reader.on('closetag', () => open.pop())
  for (const event of ['text', 'cdata'] as const) reader.on(event, (text) => (innermost().text += text))
  for (let at = 0; at < xml.length; at += SLICE) {
    reader.write(xml.slice(at, at + SLICE))
    await pause()
  }
  const [root] = top.children
  if (!root) throw new Error('Malformed XML document')
  reader.close()
  return root
}

export function childrenNamed(node: XmlNode, name: string): XmlNode[] {
  return node.children.filter((child) => child.name === name)
}

/** The elements of that name, without those inside another of the same name. */
export function outermost(node: XmlNode, name: string): XmlNode[] {
  return node.children.flatMap((child) => (child.name === name ? child : outermost(child, name)))
}

/** In the order of the document. */
export function descendants(node: XmlNode, name: string, found: XmlNode[] = []): XmlNode[] {
  for (const child of node.children) {
    if (child.name === name) found.push(child)
    descendants(child, name, found)
  }
  return found
}
