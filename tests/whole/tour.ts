/** A walk through all that the sidebar and the tabs offer a person. */
import type { Locator } from 'playwright-core'
import type { TestApp } from '../support/app.ts'
import { signIn } from '../support/signIn.ts'
import { openWindow } from '../support/window.ts'

interface Visitor {
  readonly username: string
  readonly width: number
  readonly height: number
}

type Look = (place: string) => Promise<void>

export async function openTour(app: Pick<TestApp, 'call'>) {
  const awaited = new Set<Promise<unknown>>()
  let asked = 0
  const window = await openWindow({
    call(...request) {
      const answer = app.call(...request)
      const ended: Promise<unknown> = answer.catch(() => {}).then(() => awaited.delete(ended))
      awaited.add(ended)
      asked++
      return answer
    },
  })
  const { page } = window
  const complaints: string[] = []
  page.on('pageerror', (error) => complaints.push(error.message))
  page.on('console', (message) => complaints.push(message.text()))
  // A colour that is still changing has no contrast worth measuring.
  await page.emulateMedia({ reducedMotion: 'reduce' })

  /** One answer may lead to the next request: the page is at rest when it has been drawn and asked for nothing more. */
  async function settle(): Promise<void> {
    for (let before = -1; before !== asked; ) {
      before = asked
      await Promise.all(awaited)
      await page.waitForFunction(isDrawn)
    }
  }

  async function press(control: Locator): Promise<void> {
    await control.dispatchEvent('click')
    await settle()
  }

  async function throughTabs(scope: Locator, place: string, look: Look): Promise<void> {
    // A register shows its record, and that record's tabs, only once one is chosen.
    const records = scope.locator('.register-rows button')
    if ((await records.count()) > 0) await press(records.first())
    const tabs = scope.getByRole('tablist').first().getByRole('tab')
    const names = await tabs.evaluateAll((all) => all.map((tab) => tab.dataset.tab))
    if (names.length === 0) return look(place)
    for (const name of names) {
      await press(scope.locator(`[data-tab="${name}"]`).first())
      await throughTabs(scope.getByRole('tabpanel').first(), `${place} > ${name}`, look)
    }
  }

  return {
    page,
    /** What the page has written to its console, or thrown. */
    complaints,
    close: window.close,
    /** Starts afresh, so that the business's language of the moment holds. Answers the pages of the sidebar. */
    async enter({ username, width, height }: Visitor): Promise<Locator[]> {
      await page.setViewportSize({ width, height })
      await page.reload()
      await signIn(page, username)
      return page.locator('.sidebar nav button').all()
    },
    async visit(item: Locator, look: Look): Promise<void> {
      await press(item)
      await throughTabs(page.locator('main'), await item.innerText(), look)
    },
  }
}

/** Runs in the page. */
async function isDrawn(): Promise<boolean> {
  do await new Promise((drawn) => requestAnimationFrame(() => setTimeout(drawn)))
  while (document.querySelector('[aria-busy="true"]'))
  return true
}
