/** A walk through all that the sidebar, the tabs and the buttons offer a person. */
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
  // Another one may wait, hidden, with something unsaved.
  const shown = page.locator('main .page:visible')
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

  /** Tries each button that has not been tried, and each table's first row, and looks at the dialogs that come. */
  async function throughDialogs(place: string, tried: string[], look: Look, comeBack: () => Promise<void>) {
    const dialog = page.locator('.dialog')
    for (;;) {
      const label = await page.evaluate(pressUntried, tried)
      if (label === undefined) return
      tried.push(label)
      await settle()
      if ((await dialog.count()) > 0) {
        await look(`${place} > ${label}`)
        await page.keyboard.press('Escape')
        await dialog.waitFor({ state: 'detached' })
      }
      await comeBack()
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
      await throughTabs(shown, await item.innerText(), look)
    },
    /** Also presses the buttons that are commands: the business should be one that can't be written to. */
    async visitDialogs(item: Locator, look: Look): Promise<void> {
      const tried: string[] = []
      await this.visit(item, async (place) => {
        const chosenTabs = shown.locator('[data-tab][aria-selected="true"]:visible')
        const way = await chosenTabs.evaluateAll((tabs) => tabs.map((tab) => tab.dataset.tab))
        // A button may lead to another page.
        await throughDialogs(place, tried, look, async () => {
          if (await item.getAttribute('aria-current')) return
          await press(item)
          for (const name of way) await press(shown.locator(`[data-tab="${name}"]:visible`).first())
        })
      })
    },
  }
}

/** Runs in the page. */
async function isDrawn(): Promise<boolean> {
  const busy = () => [...document.querySelectorAll('[aria-busy="true"]:not([inert] *)')]
  do await new Promise((drawn) => requestAnimationFrame(() => setTimeout(drawn)))
  while (busy().some((element) => element.checkVisibility()))
  return true
}

/** Runs in the page. Also reaches what stands in a menu, but nothing that waits hidden. Answers the words of what it pressed. */
function pressUntried(tried: string[]): string | undefined {
  const controls = 'main :is([data-opens], .button:enabled:not([popovertarget], [type="submit"]))'
  for (const control of document.querySelectorAll<HTMLElement>(controls)) {
    const words = control.matches('tr') ? control.closest('section')?.ariaLabel : control.textContent
    // Buttons that differ only in a figure do the same.
    const label = words?.replace(/[\d.,]+/g, '#')
    if (!label || tried.includes(label) || !control.closest('.tab-panel, .page')?.checkVisibility()) continue
    control.click()
    return label
  }
}
