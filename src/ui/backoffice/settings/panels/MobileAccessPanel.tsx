/*
 * Shows the identifiers and the state of mobile access, and saves the encrypted setup file where
 * the installation has that enabled. The facts come from one status request, with dashes and
 * defaults standing in for what is not known. After an export the status is loaded again, so that
 * the facts agree with the file just saved.
 */
import { formatDateTime } from '../../../kit/format/dates.ts'
import {
  Badge,
  Button,
  Facts,
  Icon,
  Notice,
  toast,
  useAction,
  useApi,
  useLoad,
  usePageError,
  useText,
} from '../../../kit/index.ts'

/**
 * An empty id is treated like an absent one and gives the dash.
 */
const code = (id: string | undefined) => (id ? <code className="settings-code">{id}</code> : '—')

/** What the owner's phone needs to join the business. */
export function MobileAccessPanel() {
  const api = useApi()
  const { l, lang } = useText()
  const { data: status, reload } = useLoad(() => api.mobile.status(), [api])
  const { error } = usePageError()
  const [run, busy] = useAction()
  const exportMobileSetupFile = () =>
    run(async () => {
      // Cancelling is an ordinary answer and not an error: it ends here, with no toast and no
      // reload.
      if ((await api.mobile.exportBootstrapUat()).canceled) return
      toast.success(l('Encrypted mobile setup file saved', 'Dosiye yo guhuza telefoni yabitswe neza'))
      // Brings in the new latestBootstrapAt; without it the "Last setup file saved" row would keep
      // the earlier time.
      await reload()
    })
  // The defaults fill in while there is no status and for a field that is undefined, so the row
  // then reads "v1 · Bootstrap 1 · Epoch 1". A null would not be replaced.
  const { protocolVersion = 1, bootstrapSchemaVersion = 1, dataEpoch = 1 } = status ?? {}
  const address = (
    <>
      {status?.verifiedOwnerEmail ?? '—'}{' '}
      {status?.ownerVerified ? (
        <Badge tone="good">{l('Verified', 'Yemejwe')}</Badge>
      ) : (
        <Badge>{l('Not linked for mobile access', 'Ntabwo irahuzwa')}</Badge>
      )}
    </>
  )
  // Two conditions guard the export: bootstrapUatEnabled decides whether the box appears at all,
  // and ownerVerified whether its button can be pressed.
  return (
    <>
      <Notice message={error} />
      <p className="muted">
        {l(
          'View the details for connecting an authorized phone to your business. Desktop sales continue as usual.',
          'Reba amakuru akoreshwa mu guhuza telefoni yemewe n’ubucuruzi bwawe. Igurisha kuri mudasobwa rikomeza uko bisanzwe.',
        )}
      </p>
      <Facts
        rows={[
          ['Business ID', code(status?.businessId)],
          ['Store ID', code(status?.storeId)],
          [l('Mobile access email', 'Imeyili yo guhuza telefoni'), address],
          [
            l('Connection details', 'Amakuru y’ihuzwa'),
            `v${protocolVersion} · Bootstrap ${bootstrapSchemaVersion} · Epoch ${dataEpoch}`,
          ],
          [
            l('Last setup file saved', 'Dosiye iheruka kubikwa'),
            status?.latestBootstrapAt && formatDateTime(status.latestBootstrapAt, lang),
          ],
        ]}
      />
      {status?.bootstrapUatEnabled ? (
        <div className="settings-box">
          <Icon name="backup" size={22} weight={1.75} />
          <p className="grow muted small">
            {l(
              'Mobile setup files use AES-256-GCM encryption and are saved where you choose on this computer. They are not automatically uploaded to cloud storage.',
              'Dosiye yo guhuza telefoni irindwa n’ibanga rya AES-256-GCM kandi ibikwa aho uhitamo kuri mudasobwa. Ntabwo yoherezwa mu bubiko bwo kuri interineti mu buryo bwikora.',
            )}
          </p>
          <Button
            icon="download"
            disabled={!status.ownerVerified}
            busy={busy}
            busyLabel={l('Preparing...', 'Birategurwa...')}
            onClick={exportMobileSetupFile}
          >
            {l('Save encrypted mobile setup file', 'Bika dosiye irinzwe yo guhuza telefoni')}
          </Button>
        </div>
      ) : (
        <p className="muted">
          {l(
            'Mobile setup is not available in this installation.',
            'Guhuza telefoni ntibiraboneka muri iyi porogaramu.',
          )}
        </p>
      )}
    </>
  )
}
