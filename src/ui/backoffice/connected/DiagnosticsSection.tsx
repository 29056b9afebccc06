/*
 * Lays out the raw synchronization state as label and value pairs inside a disclosure, for someone
 * helping from a distance. It only reads the connection's status and changes nothing.
 */
import { displayValue } from '../../kit/format/words.ts'
import { Disclosure, useText } from '../../kit/index.ts'
import type { SectionProps } from './connection.ts'
import { Cells } from './parts.tsx'

/**
 * Sets identifiers and positions apart from prose. The value passes through `displayValue` first,
 * because React renders nothing for null, undefined or a boolean.
 */
const code = (value: unknown) => <code>{displayValue(value)}</code>

/** For the support, and so in English whatever the business speaks. */
export function DiagnosticsSection({ connection: { status, serverUrl } }: SectionProps) {
  // Just the disclosure's title is translated. The `tabIndex` of -1 lets a script move focus to
  // the block without adding it to the tab order.
  const { l } = useText()
  return (
    <Disclosure title={l('Advanced sync diagnostics', 'Amakuru arambuye yo guhuza')}>
      <div id="diagnostics" lang="en" tabIndex={-1}>
        <Cells
          cells={[
            ['Status', status.status],
            ['Outbox', status.pending],
            ['Inbox', status.inboxPending],
            ['Quarantine', status.quarantined],
            ['Cursor', code(status.cursor)],
            ['Compatibility', status.compatibilityState],
            ['Blocked position', code(status.blockedEventPosition)],
            ['Blocked event', code(status.blockedEventType)],
            ['Last sync', displayValue(status.lastSynced)],
            ['Error code', code(status.lastErrorCode)],
            ['Last error', displayValue(status.lastError)],
            ['Device ID', code(status.deviceId)],
            ['Server', code(status.serverUrl ?? serverUrl)],
          ]}
        />
      </div>
    </Disclosure>
  )
}
