import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type Engine, startEngine } from './engine.ts'

/** Nothing is at this address: it only gives the document a place that isn't a file of this computer. */
const address = 'https://document.invalid/'
const IDLE = 120_000
const inches = { paperWidth: 8.27, paperHeight: 11.69 }
const margin = 0.35
/** The engine itself enforces this from the document's first byte. */
const policy = "sandbox; default-src 'none'; style-src 'unsafe-inline'; img-src data:; font-src data:"

let engine: Engine | undefined
let underWay = 0
let idle: NodeJS.Timeout | undefined

/** The engine starts at the first document and ends some time after the last: printing again is quick. */
function printingEngine(): Engine {
  if (engine) return engine
  const profile = mkdtempSync(join(tmpdir(), 'orvanta-printing-'))
  const started = startEngine({ profile, headless: true })
  engine = started
  void started.ended.then(() => {
    if (engine === started) engine = undefined
    rmSync(profile, { recursive: true, force: true, maxRetries: 3 })
  })
  return started
}

/**
 * Prints a complete HTML page to an A4 PDF. The page is a stranger's as far as the engine is concerned: it runs no
 * script, and nothing but the document itself and what it carries inside is ever loaded.
 */
export async function printToPdf(html: string): Promise<Buffer> {
  clearTimeout(idle)
  underWay++
  try {
    return await print(printingEngine(), html)
  } finally {
    underWay--
    if (!underWay) idle = setTimeout(endPrinting, IDLE).unref()
  }
}

export async function endPrinting(): Promise<void> {
  await engine?.close()
}

async function print(engine: Engine, html: string): Promise<Buffer> {
  const { targetId } = await engine.send('Target.createTarget', { url: 'about:blank' })
  try {
    const { sessionId } = await engine.send('Target.attachToTarget', { targetId, flatten: true })
    const send = (method: string, params?: object) => engine.send(method, params, sessionId)
    let isDelivered = false
    const loaded = new Promise<void>((resolve, reject) => {
      void engine.ended.then(() => reject(new Error('The document could not be printed')))
      engine.listen((event) => {
        if (event.sessionId !== sessionId) return
        if (event.method === 'Page.loadEventFired') resolve()
        if (event.method === 'Inspector.targetCrashed') reject(new Error('The document could not be printed'))
        if (event.method !== 'Fetch.requestPaused') return
        const { requestId } = event.params
        const reply = isDelivered
          ? send('Fetch.failRequest', { requestId, errorReason: 'BlockedByClient' })
          : send('Fetch.fulfillRequest', {
              requestId,
              responseCode: 200,
              responseHeaders: [
                { name: 'Content-Type', value: 'text/html; charset=utf-8' },
                { name: 'Content-Security-Policy', value: policy },
              ],
              body: Buffer.from(html).toString('base64'),
            })
        isDelivered = true
        reply.catch(reject)
      })
    })
    // A cold engine answers late, and would never tell of a load that was over before.
    await Promise.all([send('Page.enable'), send('Fetch.enable', {})])
    await Promise.all([send('Page.navigate', { url: address }), loaded])
    const { data } = await send('Page.printToPDF', {
      ...inches,
      marginTop: margin,
      marginBottom: margin,
      marginLeft: margin,
      marginRight: margin,
      printBackground: true,
      preferCSSPageSize: true,
    })
    return Buffer.from(data, 'base64')
  } finally {
    await engine.tell('Target.closeTarget', { targetId })
  }
}
