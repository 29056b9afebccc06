/*
 * Shows one audit log entry in a drawer, from plain words down to raw data. The caller hands over
 * an entry already merged with its description, so nothing is loaded here and only the time and
 * the fixed labels are worded. Business facts come first; the codes and the stored payload follow
 * inside a disclosure.
 */
import type { Answer } from '../../bridge.ts'
import { formatDateTime } from '../../kit/format/dates.ts'
import { Disclosure, Drawer, Facts, useText } from '../../kit/index.ts'
import type { ActivityView } from '../activity/describeActivity.ts'
import { ActivitySign, ActivityStatus } from '../activity/signs.tsx'

/** An entry of the log with its words. */
export type Activity = Answer<'audit', 'list'>['rows'][number] & ActivityView

/**
 * There is no open flag: the drawer exists as long as the parent renders it, and closing only
 * reports back through onClose.
 */
export function ActivityDrawer({ activity, onClose }: { readonly activity: Activity; readonly onClose: () => void }) {
  const { l, lang } = useText()
  // An empty detailRows drops its whole section, heading included. The payload is left out for
  // null or undefined only, so a stored 0, false or empty string would still be printed.
  const { title, tone, status, summary, detailRows, technicalRows, details } = activity
  return (
    <Drawer
      eyebrow="BUSINESS ACTIVITY"
      title={title}
      description={`${formatDateTime(activity.createdAt, lang)} · ${activity.userName}`}
      closeOnBackdrop
      onClose={onClose}
    >
      <div className="activity-callout">
        <ActivitySign tone={tone} large />
        <div>
          <ActivityStatus tone={tone} status={status} />
          <p>{summary}</p>
        </div>
      </div>
      {detailRows.length > 0 && (
        <section>
          <h3>{l('Business details', 'Ibisobanuro by’igikorwa')}</h3>
          <Facts rows={detailRows.map(({ label, value }) => [label, value])} />
        </section>
      )}
      <Disclosure title={l('Technical details — for support', 'Technical details — support gusa')}>
        <p className="muted small">
          {l(
            'These codes are for support. Daily work does not need them.',
            'Ibi bifasha support gukurikirana audit. Si iby’akazi ka buri munsi ka Owner.',
          )}
        </p>
        <Facts rows={technicalRows.map(({ label, value }) => [label, <code key={label}>{value}</code>])} />
        {details != null && (
          <figure className="activity-payload">
            <figcaption className="muted small">Stored audit payload</figcaption>
            <pre>{JSON.stringify(details, null, 2)}</pre>
          </figure>
        )}
      </Disclosure>
    </Drawer>
  )
}
