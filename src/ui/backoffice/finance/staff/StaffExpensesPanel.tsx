/*
 * Loads the staff expense options and the history together and lays them out by role. Staff who
 * are allowed to record get the form above the history; the owner gets the history alone, with the
 * requests that wait for a decision. The form and the history share one `reload`, so a command in
 * either refreshes both.
 */
import {
  Button,
  Notice,
  PageErrorProvider,
  Panel,
  useApi,
  useLoad,
  usePageError,
  useSession,
} from '../../../kit/index.ts'
import { PanelError } from '../PanelError.tsx'
import { StaffExpenseForm } from './StaffExpenseForm.tsx'
import { StaffRequests } from './StaffRequests.tsx'
import '../finance.css'

interface Props {
  /** It stands among the owner's own expenses. */
  readonly underFinance?: boolean
  /** A new number whenever the page around it has changed expenses, which may be those of staff. */
  readonly changes?: number
}

/** Both sides of what staff spend for the business: they record or ask here, and the owner decides here. */
export function StaffExpensesPanel(props: Props) {
  return (
    <PageErrorProvider>
      <StaffExpenses {...props} />
    </PageErrorProvider>
  )
}

function StaffExpenses({ underFinance = false, changes }: Props) {
  const api = useApi()
  const { t, l, user } = useSession()
  const { clearError } = usePageError()
  // Fetched as one, so the remaining allowance and the list of expenses change together on screen.
  // If either call fails, neither result is taken.
  const { data, reload } = useLoad(
    () => Promise.all([api.staffOperating.options(), api.staffOperating.history()]),
    [changes],
  )
  // Both are undefined until the first load is through. The form waits for them, whereas
  // `StaffRequests` accepts undefined requests.
  const [options, requests] = data ?? []
  const isOwner = user.role === 'owner'
  // The end of the sentence in the staff description below, hence the small first letter. Where
  // goods are to be entered depends on the role: housekeepers are sent to supplier deliveries,
  // other staff to the cash-out of their till.
  const goodsElsewhere =
    user.role === 'housekeeper'
      ? l(`enter it under “${t('supplierDeliveries')}”.`, `ibyayo byandike muri “${t('supplierDeliveries')}”.`)
      : l(`if your till pays for it, record “${t('cashOut')}”.`, `iyo yishyuwe na till yawe, andika “${t('cashOut')}”.`)
  // Clears the old error before asking again, so a message shown afterwards belongs to this
  // attempt.
  const refresh = () => {
    clearError()
    reload()
  }
  return (
    <div className="staff-expenses">
      <Panel
        title={l('Operating expenses', 'Amafaranga y’ibikorwa')}
        description={
          isOwner
            ? l(
                'Company expense requests and employee spending history.',
                'Ibisabwa n’abakozi n’amafaranga bakoresheje.',
              )
            : l(
                `Record real company-paid expenses and view your own history. Not for stock: ${goodsElsewhere}`,
                `Andika amafaranga y’ikigo yakoreshejwe, urebe ayo wanditse. Si ibya stock: ${goodsElsewhere}`,
              )
        }
        actions={<Button onClick={refresh}>{l('Refresh', 'Vugurura')}</Button>}
        flush
      >
        <PanelError />
        {!isOwner && options && requests && (
          <div className="panel-body">
            {options.allowed ? (
              <StaffExpenseForm options={options} requests={requests} reload={reload} />
            ) : (
              <Notice
                type="info"
                message={l(
                  'Owner has not enabled operating expenses for your role.',
                  'Owner ntiyemereye inshingano zawe kwandika amafaranga y’ibikorwa.',
                )}
              />
            )}
          </div>
        )}
        <StaffRequests requests={requests} reload={reload} underFinance={underFinance} />
      </Panel>
    </div>
  )
}
