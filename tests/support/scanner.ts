import type { Page } from 'playwright-core'

/** When the last key came, in milliseconds. */
let last = 0

/** Types with times that are written on the keys: nothing waits, and a busy machine changes nothing. */
async function typeAt(page: Page, keys: readonly string[], gapBehind: (place: number) => number): Promise<void> {
  const driver = await page.context().newCDPSession(page)
  // Nobody takes up the scanner sooner. Times before the page was opened would all count as its first moment.
  let time = Math.max(Date.now(), last + 1000)
  // Sent at once: a busy machine must not make pauses between them.
  const sent: Promise<unknown>[] = []
  for (const [place, key] of keys.entries()) {
    const written = key === 'Enter' ? '\r' : key.length > 1 ? undefined : key
    // Only letters and digits have their own character's code: that of a point is the key Delete.
    const ownCode = /^[a-z\d]$/i.test(key) ? key.toUpperCase().charCodeAt(0) : 0
    const windowsVirtualKeyCode = key === 'Enter' ? 13 : key === 'Tab' ? 9 : ownCode
    const event = { key, windowsVirtualKeyCode, timestamp: time / 1000 }
    sent.push(driver.send('Input.dispatchKeyEvent', { ...event, type: 'keyDown', ...(written && { text: written }) }))
    sent.push(driver.send('Input.dispatchKeyEvent', { ...event, type: 'keyUp' }))
    last = time
    time += gapBehind(place)
  }
  await Promise.all(sent)
  await driver.detach()
}

type Ending = 'Enter' | 'Tab' | ''

/**
 * As a scanner types, with the endings that it is set to. A wireless one may pause behind so many keys. Then a hand rests on
 * a key that does nothing: an Enter of its own, so soon behind a scan, would count as the scanner's.
 */
export function scan(page: Page, code: string, ending: Ending | 'Enter Tab' = 'Enter', pauseBehind = 0): Promise<void> {
  const keys = ending ? [...code, ...ending.split(' '), 'Control'] : [...code]
  return typeAt(page, keys, (place) => (place === pauseBehind - 1 ? 200 : 5))
}

/** As a quick hand types. A busy computer may stand still behind so many keys, and then hears the others at once. */
export function typeByHand(page: Page, text: string, stillBehind = text.length): Promise<void> {
  return typeAt(page, [...text], (place) => (place < stillBehind - 1 ? 90 : place === stillBehind - 1 ? 400 : 1))
}
