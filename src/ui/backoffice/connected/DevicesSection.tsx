/*
 * Shows the owner which devices belong to the business and how each one stands. The list is loaded
 * through the API when the section appears, when `passes` changes, and when the refresh button is
 * pressed. A failed load is noted in local state, which decides between the warning and the plain
 * notice for an empty list.
 */
import { useState } from 'react'
import { formatDateTime } from '../../kit/format/dates.ts'
import { Badge, Button, DataTable, Notice, TwoLines, useApi, useLoad, useText } from '../../kit/index.ts'
import { Part } from './parts.tsx'

/** `passes` counts the owner's own passes: the list is read again after each. */
export function DevicesSection({ passes }: { readonly passes: number }) {
  const api = useApi()
  const { l, lang } = useText()
  const [hasFailed, setFailed] = useState(false)
  // The flag is cleared before the call, so an old warning doesn't outlast a new attempt. The
  // failure is thrown on after it is noted: `useLoad` must still see a rejected promise, or it
  // would take the failed call for a result of undefined.
  function loadConnectedDevices() {
    setFailed(false)
    return api.syncV201.devices().catch((failure) => {
      setFailed(true)
      throw failure
    })
  }
  const { data: devices, loading, reload } = useLoad(loadConnectedDevices, [api, passes], { silent: true })
  const title = l('Business device health', 'Imiterere y’ibikoresho by’ubucuruzi')
  const unavailable = l(
    'Connected device health is temporarily unavailable. Local ORVANTA is unaffected.',
    'Amakuru y’ibikoresho bihujwe ntabonetse ubu. ORVANTA yo kuri iyi mudasobwa iracyakora.',
  )
  // Used for an empty list, and withheld after a failed load, where an empty table would wrongly
  // suggest that no devices are connected.
  const none = l('No connected device directory entries are available yet.', 'Nta bikoresho bihujwe biragaragara ubu.')

  return (
    <Part
      eyebrow={l('Owner · Connected devices', 'Nyir’ubucuruzi · Ibikoresho bihujwe')}
      title={title}
      description={l(
        'See which ORVANTA devices belong to this business and whether they have checked in recently.',
        'Reba ibikoresho bya ORVANTA biri muri ubu bucuruzi n’igihe biheruka kugaragara kuri Velkor.',
      )}
      action={
        <Button busy={loading} busyLabel={l('Refreshing devices…', 'Ibikoresho biri kuvugururwa…')} onClick={reload}>
          {l('Refresh devices', 'Ongera urebe ibikoresho')}
        </Button>
      }
    >
      {hasFailed && <Notice type="warning" message={unavailable} />}
      {devices && (
        <DataTable
          label={title}
          rows={devices}
          rowKey={({ deviceId }) => deviceId}
          empty={!hasFailed && <Notice type="info" message={none} />}
          columns={[
            {
              title: l('Device', 'Igikoresho'),
              // The device in use is marked as this PC in place of its platform, so the owner can
              // tell it from others with similar names.
              cell: ({ name, current, platform }) => (
                <TwoLines title={name} detail={current ? l('This PC', 'Iyi mudasobwa') : platform} />
              ),
            },
            {
              title: l('Status', 'Imiterere'),
              // An error code outranks the status in choosing the tone: a device that is `online`
              // with a `lastErrorCode` gets the warning tone, not the good one. Any other status
              // without an error stays neutral.
              cell: ({ status, lastErrorCode }) => (
                <>
                  <Badge tone={lastErrorCode ? 'warn' : status === 'online' ? 'good' : undefined}>{status}</Badge>
                  {lastErrorCode && (
                    <p className="warn small">
                      {l('Needs attention', 'Bikeneye kwitabwaho')}: {lastErrorCode}
                    </p>
                  )}
                </>
              ),
            },
            { title: l('Version', 'Verisiyo'), cell: ({ appVersion }) => appVersion ?? '—' },
            {
              title: l('Last sync', 'Iheruka guhuzwa'),
              // When a device has no sync time, the time it was last seen stands in for it under
              // the same heading.
              cell: ({ lastSyncAt, lastSeenAt }) => formatDateTime(lastSyncAt ?? lastSeenAt, lang),
            },
          ]}
        />
      )}
    </Part>
  )
}
