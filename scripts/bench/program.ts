/** The whole program as a person starts it: its own process, its window, and its bridge between the two. */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { rmSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { chromium, type Locator, type Page } from 'playwright-core'
import { temporaryFolder } from '../../tests/support/folder.ts'
import { signIn } from '../../tests/support/signIn.ts'
import { driversAddress, withDriversPort } from '../../tests/support/window.ts'
import { stage } from '../installer/stage.ts'
import { buildPage } from '../page.ts'
import { record } from './table.ts'

const project = join(import.meta.dirname, '../..')

interface Program {
  readonly cwd: string
  readonly command: readonly [string, ...string[]]
}

const fromSource: Program = { cwd: project, command: ['npm', 'run', '--silent', 'start:installed'] }

function staged(): Program {
  const cwd = join(temporaryFolder(), 'program')
  stage(cwd, 'linux', process.arch)
  return { cwd, command: [join(cwd, 'node'), 'src/app/start.mjs', '--installed'] }
}

/** A computer of its own, whose user's business is the one in the folder. */
function computerWith(folder: string) {
  const home = temporaryFolder()
  symlinkSync(folder, join(home, 'Quillmart'))
  const env = { XDG_CONFIG_HOME: home, TMPDIR: home, ORVANTA_NO_DISPLAY: '1', NODE_OPTIONS: withDriversPort }

  /** Starts the program, lets the work use it, and ends it. Answers how long the sign-in screen took. */
  return async function run({ cwd, command: [program, ...args] }: Program, work?: (page: Page) => Promise<void>) {
    const profile = join(folder, 'chromium-session')
    rmSync(join(profile, 'DevToolsActivePort'), { force: true })
    buildPage()
    const start = Date.now()
    const child = spawn(program, args, { cwd, env: { ...process.env, ...env }, stdio: ['ignore', 'ignore', 'inherit'] })
    const ended = once(child, 'close')
    const failed = ended.then(() => Promise.reject(new Error('The program ended before its window opened')))
    const driver = await chromium.connectOverCDP(await Promise.race([driversAddress(profile), failed]))
    const [context] = driver.contexts()
    const page = context?.pages()[0] ?? (await context?.waitForEvent('page'))
    if (!page) throw new Error('The window shows no page')
    page.setDefaultTimeout(300_000)
    const shown = await page.waitForFunction(() => document.querySelector('[autocomplete="username"]') && Date.now())
    const taken = Number(await shown.jsonValue()) - start
    try {
      await work?.(page)
    } finally {
      await page.close()
      await ended
    }
    return taken
  }
}

export async function measureStart(folder: string): Promise<void> {
  for (const [name, program] of [
    ['npm start', fromSource],
    ['the staged program', staged()],
  ] as const) {
    const run = computerWith(folder)
    record(undefined, `${name}, the first time on a computer`, await run(program))
    const taken: number[] = []
    for (let time = 0; time < 5; time++) taken.push(await run(program))
    record('start', name, ...taken)
  }
}

/** Presses a button in the page and answers when each thing that it brings is drawn, in milliseconds. */
function press(button: Locator, ...brings: string[]): Promise<number[]> {
  return button.evaluate((element, brings) => {
    const start = performance.now()
    ;(element as HTMLElement).click()
    return Promise.all(
      brings.map(async (thing) => {
        while (!document.querySelector(thing)) {
          if (performance.now() - start > 30_000) throw new Error(`There is no ${thing}`)
          await new Promise((resolve) => setTimeout(resolve))
        }
        await new Promise(requestAnimationFrame)
        return performance.now() - start
      }),
    )
  }, brings)
}

async function sellThirtyTimes(page: Page): Promise<void> {
  const next = page.locator('.cart > footer .primary:enabled')
  const added: number[] = []
  const sold: number[] = []
  for (let time = 0; time < 30; time++) {
    added.push(...(await press(page.locator('.cards > button:enabled').first(), '.cart-lines > li')))
    await press(next, '.pay-tiles')
    sold.push(...(await press(next, '.receipt')))
    await press(page.locator('.receipt-dialog .primary'), '.cart .empty')
  }
  record(undefined, 'a product into the cart', ...added)
  record(undefined, 'a sale recorded and its receipt shown', ...sold)
}

/** Each time in a new run of the program, since a second visit shows the cards of the first at once. */
export async function measureTill(folder: string): Promise<void> {
  const run = computerWith(folder)
  const first: number[] = []
  const whole: number[] = []
  for (let time = 0; time < 5; time++)
    await run(fromSource, async (page) => {
      await signIn(page, 'owner')
      await page.waitForFunction(() => !document.querySelector('[aria-busy="true"]'))
      const till = page.getByRole('button', { name: 'Point of Sale' }).first()
      // The last category is known only with the whole catalogue.
      const [cards = 0, categories = 0] = await press(till, '.cards > button', '.catalogue .chips > :nth-child(41)')
      first.push(cards)
      whole.push(categories)
      if (time === 0) await sellThirtyTimes(page)
    })
  record('till', 'from the sidebar to the first cards', ...first)
  record(undefined, 'until every product can be searched and scanned', ...whole)
}
