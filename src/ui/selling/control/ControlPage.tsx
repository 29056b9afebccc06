/*
 * Narrows the shared tab list to those the signed-in user may open, settles which one is current
 * and shows its content inside the page frame. The wanted tab is only a wish, from a request or a
 * click: it is looked up among the narrowed tabs, and the role's home tab stands in when it isn't
 * there.
 */
import {
  Page,
  type TabRequest,
  Tabs,
  useApi,
  useLoad,
  usePageError,
  useSession,
  useWantedTab,
} from '../../kit/index.ts'
import { SendReport } from './SendReport.tsx'
import { type ControlTab, controlTabs } from './tabs.tsx'

interface Props {
  /** For the tab that another page leads to. */
  readonly request: TabRequest | undefined
}

/** Where sales, cash and stock are held against each other. Each role has tabs of its own. */
export function ControlPage({ request }: Props) {
  const api = useApi()
  const session = useSession()
  const { t, user } = session
  const { clearError } = usePageError()
  const [wanted, setWanted] = useWantedTab(request)
  // Until this answer arrives, anyone but the owner counts as not allowed, so a tab that depends
  // on it can appear a moment later.
  const { data: expenses } = useLoad(() => api.staffOperating.options(), [api, user.role], { silent: true })
  const mayRecordExpenses = user.role === 'owner' || expenses?.allowed === true
  const tabs = controlTabs.filter(
    ({ roles, when }) => roles.includes(user.role) && (when?.(session, mayRecordExpenses) ?? true),
  )
  const home: ControlTab = user.role === 'housekeeper' ? 'stocktake' : 'shift'
  const tab = tabs.find(({ key }) => key === wanted)?.key ?? home
  return (
    <Page
      eyebrow={t('operationalControl')}
      title={t('controlAndReconciliation')}
      subtitle={t('controlSubtitle')}
      actions={user.role !== 'owner' && <SendReport />}
    >
      <Tabs
        label={t('controlAndReconciliation')}
        options={tabs.map(({ key, label }) => [key, label(session)] as const)}
        value={tab}
        onChange={(next) => {
          // Cleared before the switch, so that one tab's error does not stand over the next.
          clearError()
          setWanted(next)
        }}
      >
        {tabs.find(({ key }) => key === tab)?.content}
      </Tabs>
    </Page>
  )
}
