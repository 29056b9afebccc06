import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout } from 'node:timers/promises'
import { chromium, type Page } from 'playwright-core'
import { buildPage } from '../../scripts/page.ts'
import { showPage } from '../../src/app/window.ts'
import { choosePage } from '../../src/platform/page.ts'
import { openWindow as openAppWindow } from '../../src/platform/window.ts'
import { temporaryFolder } from './folder.ts'

export interface TestWindow {
  readonly page: Page
  /** Every later answer of the operation comes this much later; 0 ends it. */
  delay(group: string, method: string, ms: number): void
  /** Every later request of the operation waits until the answer is called. */
  hold(group: string, method: string): () => void
  /** Every later request of the operation fails with the message; none ends it. */
  fail(group: string, method: string, message?: string): void
  close(): Promise<void>
}

/**
 * Opens the application's own window, unseen, on a test's back end. The browser test drives it from outside, through a
 * port that only tests open.
 */
export async function openWindow(
  app: { call(group: string, method: string, ...args: unknown[]): Promise<unknown> },
  options: { width?: number; height?: number } = {},
): Promise<TestWindow> {
  buildPage()
  const profile = temporaryFolder()
  const delays = new Map<string, number>()
  const holds = new Map<string, Promise<void>>()
  const failures = new Map<string, string>()
  const window = await openAppWindow({ ...options, profile, headless: true, args: ['--remote-debugging-port=0'] })
  await showPage(window, choosePage(true, undefined), async (_sender, group, method, args) => {
    const operation = `${group}.${method}`
    await setTimeout(delays.get(operation))
    await holds.get(operation)
    const failure = failures.get(operation)
    if (failure !== undefined) throw new Error(failure)
    return app.call(group, method, ...args)
  })
  const driver = await chromium.connectOverCDP(await driversAddress(profile))
  const page = driver.contexts()[0]?.pages()[0]
  if (!page) throw new Error('The window shows no page')
  // A busy machine answers late.
  page.setDefaultTimeout(60_000)
  return {
    page,
    delay: (group, method, ms) => void delays.set(`${group}.${method}`, ms),
    hold(group, method) {
      const { promise, resolve } = Promise.withResolvers<void>()
      holds.set(`${group}.${method}`, promise)
      return resolve
    },
    fail(group, method, message) {
      if (message === undefined) failures.delete(`${group}.${method}`)
      else failures.set(`${group}.${method}`, message)
    },
    async close() {
      await driver.close()
      await window.close()
    },
  }
}

/** The engine writes it down once the port is open, which may be after the page is there. */
export async function driversAddress(profile: string): Promise<string> {
  for (;;) {
    const file = join(profile, 'DevToolsActivePort')
    const [port, path] = existsSync(file) ? readFileSync(file, 'utf8').split('\n') : []
    if (path) return `ws://127.0.0.1:${port}${path}`
    await setTimeout(20)
  }
}

/** An option for Node, under which the real program's browser opens such a port too. */
export const withDriversPort = `--import=data:text/javascript,${encodeURIComponent(`
  import processes from 'node:child_process'
  import { syncBuiltinESMExports } from 'node:module'
  const { spawn } = processes
  processes.spawn = (program, args, options) =>
    spawn(program, args.includes('--remote-debugging-pipe') ? [...args, '--remote-debugging-port=0'] : args, options)
  syncBuiltinESMExports()`)}`
