import { useState } from 'react'

/** Another one each time, since the page that is led to may wait on another tab. */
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
