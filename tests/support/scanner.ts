import type { Page } from 'playwright-core'

/** When the last key came, in milliseconds. */
let last = 0

/** Types with times that are written on the keys: nothing waits, and a busy machine changes nothing. */
async function typeAt(page: Page, keys: readonly string[], gap: number): Promise<void> {
  const driver = await page.context().newCDPSession(page)
  // Nobody takes up the scanner sooner. Times before the page was opened would all count as its first moment.
  let time = Math.max(Date.now(), last + 1000)
  // Sent at once: a busy machine must not make pauses between them.
  const sent: Promise<unknown>[] = []
  for (const key of keys) {
    const written = key === 'Enter' ? '\r' : key === 'Tab' ? undefined : key
    // Only letters and digits have their own character's code: that of a point is the key Delete.
    const ownCode = /^[a-z\d]$/i.test(key) ? key.toUpperCase().charCodeAt(0) : 0
    const windowsVirtualKeyCode = key === 'Enter' ? 13 : key === 'Tab' ? 9 : ownCode
    const event = { key, windowsVirtualKeyCode, timestamp: time / 1000 }
    sent.push(driver.send('Input.dispatchKeyEvent', { ...event, type: 'keyDown', ...(written && { text: written }) }))
    sent.push(driver.send('Input.dispatchKeyEvent', { ...event, type: 'keyUp' }))
    last = time
    time += gap
  }
  await Promise.all(sent)
  await driver.detach()
}

/** As a scanner types, with the ending that it is set to. */
export function scan(page: Page, code: string, ending: 'Enter' | 'Tab' | '' = 'Enter'): Promise<void> {
  return typeAt(page, ending ? [...code, ending] : [...code], 5)
}

/** As a quick hand types. */
export function typeByHand(page: Page, text: string): Promise<void> {
  return typeAt(page, [...text], 90)
}
