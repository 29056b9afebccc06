import type { ReactNode } from 'react'
import { DashboardPage } from '../backoffice/dashboard/DashboardPage.tsx'
import { FinancePage } from '../backoffice/finance/FinancePage.tsx'
import { ManagementPage } from '../backoffice/management/ManagementPage.tsx'
import { ReportsPage } from '../backoffice/reports/ReportsPage.tsx'
import { SettingsPage } from '../backoffice/settings/SettingsPage.tsx'
import { UsersPage } from '../backoffice/staff/UsersPage.tsx'
import type { BusinessSettings } from '../bridge.ts'
import type { TabRequest } from '../kit/index.ts'
import { PosPage } from '../selling/checkout/PosPage.tsx'
import { ControlPage } from '../selling/control/ControlPage.tsx'
import { InventoryPage } from '../selling/inventory/InventoryPage.tsx'
import { CommandesPage } from '../selling/restaurant/CommandesPage.tsx'
import { MenuPage } from '../selling/restaurant/MenuPage.tsx'
import { SalesHistoryPage } from '../selling/sales/SalesHistoryPage.tsx'
import { QuotationsPage } from '../trading/quotations/QuotationsPage.tsx'
import { TendersPage } from '../trading/tenders/TendersPage.tsx'
import type { PageKey } from './navigation.ts'

/** What the shell offers its pages; the session itself comes from `useSession`. */
interface ShellActions {
  /** Opens a page, on this tab where it has any. */
  readonly navigate: (page: PageKey, tab?: string) => void
  /** The tab that the page was asked for. */
  readonly tabRequest: TabRequest | undefined
  /** A service order that waits at the till. */
  readonly pendingOrder: number | undefined
  readonly checkOutOrder: (orderId: number) => void
  readonly orderHandled: (orderId: number) => void
  readonly settingsChanged: (settings: BusinessSettings) => void
  /** The signed-in person has a new name. */
  readonly renamed: (fullName: string) => void
}

/** The screens, each with what it needs of the shell. */
const pages: { readonly [Page in PageKey]: (shell: ShellActions) => ReactNode } = {
  control: ({ tabRequest }) => <ControlPage request={tabRequest} />,
  dashboard: ({ navigate }) => <DashboardPage navigate={navigate} />,
  finance: ({ tabRequest }) => <FinancePage request={tabRequest} />,
  inventory: ({ tabRequest }) => <InventoryPage request={tabRequest} />,
  management: () => <ManagementPage />,
  menu: () => <MenuPage />,
  orders: ({ checkOutOrder }) => <CommandesPage onCheckout={checkOutOrder} />,
  pos: ({ pendingOrder, orderHandled }) => (
    <PosPage checkoutOrderId={pendingOrder} onCheckoutOrderHandled={orderHandled} />
  ),
  reports: () => <ReportsPage />,
  quotations: () => <QuotationsPage />,
  sales: () => <SalesHistoryPage />,
  settings: ({ settingsChanged, navigate }) => (
    <SettingsPage onSettings={settingsChanged} onReviewStock={() => navigate('control', 'stocktake')} />
  ),
  tenders: () => <TendersPage />,
  users: ({ renamed }) => <UsersPage onRenamed={renamed} />,
}

export function showPage(page: PageKey, shell: ShellActions): ReactNode {
  return pages[page](shell)
}
