import { bridgeScript } from '../gateway/bridge.ts'
import { answer, pack } from '../gateway/wire.ts'
import type { OwnPage, Sender } from '../platform/page.ts'
import type { AppWindow } from '../platform/window.ts'
import { registry } from './operations.ts'

/** Serves one request: plain data, or a failure whose message goes to the page. */
type Serve = (sender: Sender, group: string, method: string, args: unknown[]) => Promise<unknown>

/** Brings the page into the window, with its bridge to the back end. */
export function showPage(window: AppWindow, page: OwnPage, serve: Serve): Promise<void> {
  return window.show({
    page,
    script: bridgeScript(registry),
    receive: (text, sender) => answer(text, (group, method, args) => serve(sender, group, method, args)),
  })
}

export async function tellSessionExpired(window: AppWindow, token: string): Promise<void> {
  window.post(await pack({ expired: token }))
}
