import type { Page } from 'playwright-core'

/**
 * Lets the page stand still, as on a slow computer: what is pressed meanwhile is heard at once when it goes on. Answers as
 * soon as it stands, with what waits for its end.
 */
export async function standStill(page: Page, ms: number): Promise<() => Promise<void>> {
  const begins = page.waitForEvent('console')
  const stands = page.evaluate((ms) => {
    console.log('The page stands still')
    for (const end = performance.now() + ms; performance.now() < end; );
  }, ms)
  await begins
  return () => stands
}
