import { useEffect, useEffectEvent, useState } from 'react'
import type { OwnerRequestList } from '../../../connected/owner_commands/operations.ts'
import { build } from '../../../shared/build.ts'
import { useAction, useApi, useLoad } from '../../kit/index.ts'
import type { SyncStatus } from './summary.ts'

const DEFAULT_CLOUD_URL: string = build.CORVANET_SERVER
const POLL_EVERY = 5000

/** What the sections of the panel share. */
interface Connection {
  /** Only the poll's answer says why the staff's sign-ins have not reached the cloud. */
  readonly status: SyncStatus & { readonly staffSetupWarning?: string | null }
  /** None until they have been asked for, and on a desktop that is not enrolled. */
  readonly ownerRequests: OwnerRequestList | undefined
  readonly reloadRequests: () => Promise<void>
  /** Takes the status that a command answered. */
  readonly show: (status: SyncStatus) => void
  readonly refresh: () => Promise<void>
  /** One action at a time, in the whole panel. A failure shows under the headline. */
  readonly run: (work: () => Promise<unknown>) => Promise<boolean>
  readonly busy: boolean
  /** Where this desktop is to connect, and under what name. */
  readonly serverUrl: string
  readonly setServerUrl: (address: string) => void
  readonly deviceName: string
  readonly setDeviceName: (name: string) => void
}

export interface SectionProps {
  readonly connection: Connection
}

/** None until the first status has arrived. */
export function useConnection(): Connection | undefined {
  const api = useApi()
  const { data: status, loading, reload, show } = useLoad<Connection['status']>(() => api.syncV201.status(), [api])
  const recovery = useLoad(() => api.recoveryV24.status(), [api], { silent: true })
  const requests = useLoad(
    async () => (status?.enrolled ? api.syncV201.ownerRequests() : undefined),
    [api, status?.enrolled],
  )
  const [run, busy] = useAction()
  const [typedUrl, setServerUrl] = useState<string>()
  const [deviceName, setDeviceName] = useState('')
  // On a slow line an answer takes longer than the period, and a new question would throw it away.
  const poll = useEffectEvent(() => loading || Promise.all([reload(), recovery.reload()]))
  useEffect(() => {
    const timer = setInterval(poll, POLL_EVERY)
    return () => clearInterval(timer)
  }, [])
  if (!status) return undefined
  const serverUrl = typedUrl ?? status.serverUrl ?? DEFAULT_CLOUD_URL
  const ownerRequests = requests.data
  const recovering = recovery.data?.active ? recovery.data.stage : undefined
  const waiting = { recovering, openRequests: ownerRequests?.requests.length ?? 0 }
  async function refresh(): Promise<void> {
    await Promise.all([reload(), recovery.reload(), requests.reload()])
  }
  return {
    status: { ...status, ...waiting },
    ownerRequests,
    reloadRequests: requests.reload,
    show,
    refresh,
    run,
    busy,
    serverUrl,
    setServerUrl,
    deviceName,
    setDeviceName,
  }
}

/** After this answer the application starts anew in a moment: until then the panel stays busy. */
export const untilRestart = (request: Promise<unknown>) => request.then(() => new Promise(() => {}))

export const sharesSettings = ({ cloudSharing }: SyncStatus) => !!cloudSharing?.enabled && cloudSharing.domains.settings

/** The first revision is this desktop's to publish. On one that has joined it follows the records by itself. */
export const lacksFirstSettings = ({ joined, businessConfiguration }: SyncStatus) =>
  !joined && businessConfiguration.revision === 0

/** A refusal that is a word for programs, and no sentence. */
export const isCode = (message: string) => /^[a-z\d]+(_[a-z\d]+)+$/.test(message)
