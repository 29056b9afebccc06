import type { Page } from 'playwright-core'

interface Pace {
  /** Milliseconds between the keys. */
  readonly gap: number
  /** How long ago the first key came. */
  readonly ago: number
  readonly ending?: 'Enter' | 'Tab' | undefined
}

/** Types with times that are written on the keys: nothing waits, and a busy machine changes nothing. */
async function typeAt(page: Page, text: string, { gap, ago, ending }: Pace): Promise<void> {
  const driver = await page.context().newCDPSession(page)
  let time = Date.now() - ago
  for (const key of [...text, ...(ending ? [ending] : [])]) {
    const written = key === 'Enter' ? '\r' : key === 'Tab' ? undefined : key
    const windowsVirtualKeyCode = key === 'Enter' ? 13 : key === 'Tab' ? 9 : key.toUpperCase().charCodeAt(0)
    const event = { key, windowsVirtualKeyCode, timestamp: time / 1000 }
    await driver.send('Input.dispatchKeyEvent', { ...event, type: 'keyDown', ...(written && { text: written }) })
    await driver.send('Input.dispatchKeyEvent', { ...event, type: 'keyUp' })
    time += gap
  }
  await driver.detach()
}

/** As a scanner types, with the Enter that it is set to. */
export function scan(page: Page, code: string, pace: Partial<Pace> = {}): Promise<void> {
  return typeAt(page, code, { gap: 5, ago: 0, ending: 'Enter', ...pace })
}

/** As a quick hand types that then takes up the scanner. */
export function typeByHand(page: Page, text: string): Promise<void> {
  return typeAt(page, text, { gap: 90, ago: 90 * text.length + 500 })
}
