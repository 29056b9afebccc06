import { useState } from 'react'

/** A new object each time, or a page that is on another tab by now would miss it. */
export interface TabRequest {
  readonly tab: string
}

/** The tab that was chosen last: on its page, or by another one that led there. None at first. */
export function useWantedTab(request: TabRequest | undefined) {
  const [wanted, setWanted] = useState(request?.tab)
  const [lastRequest, setLastRequest] = useState(request)
  if (lastRequest !== request) {
    setLastRequest(request)
    if (request) setWanted(request.tab)
  }
  return [wanted, setWanted] as const
}
