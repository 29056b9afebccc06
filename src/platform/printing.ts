import { despiteBreakdowns, type Engine, type Fields, startEngine } from './engine.ts'
import type { PrintOptions } from './platform.ts'

/** Nothing is at this address: it only gives the document a place that isn't a file of this computer. */
const address = 'https://document.invalid/'
const IDLE = 120_000
const inches = { paperWidth: 8.27, paperHeight: 11.69 }
const margin = 0.35
/** The engine itself enforces this from the document's first byte. */
const policy = "sandbox; default-src 'none'; style-src 'unsafe-inline'; img-src data:; font-src data:"

let printer: Engine | undefined
let underWay = 0
let idle: NodeJS.Timeout | undefined

function startPrinter(): Engine {
  const engine = startEngine({ headless: true, args: ['--hide-scrollbars', '--host-resolver-rules=MAP * ~NOTFOUND'] })
  void engine.ended.then(() => {
    if (printer === engine) printer = undefined
  })
  return engine
}

/**
 * Prints a complete HTML page to an A4 PDF. The page is a stranger's as far as the engine is concerned: it runs no
 * script, and nothing but the document itself and what it carries inside is ever loaded. The engine starts at the first
 * document and ends some time after the last: printing again is quick.
 */
export async function printToPdf(html: string, { tagged = true }: PrintOptions = {}): Promise<Buffer> {
  clearTimeout(idle)
  underWay++
  try {
    return await despiteBreakdowns(async () => {
      printer ??= startPrinter()
      return print(printer, html, tagged)
    })
  } finally {
    underWay--
    if (!underWay) idle = setTimeout(endPrinting, IDLE).unref()
  }
}

export async function endPrinting(): Promise<void> {
  const ending = printer
  printer = undefined
  await ending?.close()
}

async function print(engine: Engine, html: string, tagged: boolean): Promise<Buffer> {
  const { targetId } = await engine.send('Target.createTarget', { url: 'about:blank' })
  try {
    const { sessionId } = await engine.send('Target.attachToTarget', { targetId, flatten: true })
    const send = (method: string, params?: object) => engine.send(method, params, sessionId)
    await Promise.all([send('Page.enable'), send('Fetch.enable', { patterns: [{ urlPattern: address }] })])
    const loaded = new Promise<void>((resolve, reject) => {
      const deliver = ({ requestId }: Fields) =>
        engine.tell('Fetch.fulfillRequest', { requestId, ...documentOf(html) }, sessionId)
      engine.listen(
        {
          'Fetch.requestPaused': deliver,
          'Page.loadEventFired': () => resolve(),
          'Inspector.targetCrashed': () => reject(new Error('The document could not be printed')),
        },
        sessionId,
      )
      void engine.ended.then(reject)
    })
    await Promise.all([send('Page.navigate', { url: address }), loaded])
    const { data } = await send('Page.printToPDF', {
      ...inches,
      marginTop: margin,
      marginBottom: margin,
      marginLeft: margin,
      marginRight: margin,
      printBackground: true,
      preferCSSPageSize: true,
      generateTaggedPDF: tagged,
    })
    return Buffer.from(data, 'base64')
  } finally {
    await engine.tell('Target.closeTarget', { targetId })
  }
}

function documentOf(html: string): Fields {
  return {
    responseCode: 200,
    responseHeaders: [
      { name: 'Content-Type', value: 'text/html; charset=utf-8' },
      { name: 'Content-Security-Policy', value: policy },
    ],
    body: Buffer.from(html).toString('base64'),
  }
}
