/*
 * Decides which panels of the control area a person is offered, and what each one shows. Each
 * entry joins a button label, the roles it is for, an optional further condition and the element
 * to render. Labels and conditions are functions of the session, so language and business settings
 * are read when they are called and not when the module loads. The list itself is constant, and
 * nothing here filters it: the code that draws the buttons has to apply both the roles and the
 * condition.
 */
import type { ReactNode } from 'react'
import type { UserRole } from '../../../shared/roles.ts'
import { StaffExpensesPanel } from '../../backoffice/finance/staff/StaffExpensesPanel.tsx'
import type { Session } from '../../kit/index.ts'
import { PreparedMenuClosingTab } from '../restaurant/PreparedMenuClosingTab.tsx'
import { CashierShiftsTab } from './CashierShiftsTab.tsx'
import { DailyClosingTab } from './closing/DailyClosingTab.tsx'
import { CustomerCreditTab } from './credit/CustomerCreditTab.tsx'
import { LossControlTab } from './LossControlTab.tsx'
import { SupplierPayablesTab } from './payables/SupplierPayablesTab.tsx'
import { SupplierDeliveriesTab } from './receiving/SupplierDeliveriesTab.tsx'
import { ReturnsTab } from './returns/ReturnsTab.tsx'
import { StockCountsTab } from './stocktake/StockCountsTab.tsx'

/**
 * The compiler refuses an entry with a key that isn't named here, but it doesn't notice a key that
 * has no entry below.
 */
export type ControlTab =
  | 'shift'
  | 'returns'
  | 'credit'
  | 'payables'
  | 'prepared'
  | 'stocktake'
  | 'closing'
  | 'receiving'
  | 'losses'
  | 'expenses'

interface Tab {
  readonly key: ControlTab
  readonly label: (text: Session) => string
  readonly roles: readonly UserRole[]
  /** What else must hold for it to be offered. */
  readonly when?: (session: Session, mayRecordExpenses: boolean) => boolean
  /**
   * The element is made once, when the module loads. Its component runs only where the element is
   * rendered, so a tab that isn't shown loads nothing.
   */
  readonly content: ReactNode
}

/**
 * The owner is in each list of roles used below, so a tab can be hidden from the owner only by its
 * condition.
 */
const cashiers: readonly UserRole[] = ['owner', 'salesperson']
const stockKeepers: readonly UserRole[] = ['owner', 'housekeeper']
/**
 * Shared by the customers' and the suppliers' debts, so that one setting shows or hides both.
 */
const withDebts = ({ settings }: Session) => settings.debtsEnabled

/** In the order of their buttons. */
export const controlTabs: readonly Tab[] = [
  { key: 'shift', label: ({ t }) => t('cashierShifts'), roles: cashiers, content: <CashierShiftsTab /> },
  { key: 'returns', label: ({ t }) => t('returnsRefunds'), roles: cashiers, content: <ReturnsTab /> },
  {
    key: 'credit',
    label: ({ t }) => t('customerCredit'),
    roles: cashiers,
    when: withDebts,
    content: <CustomerCreditTab />,
  },
  {
    key: 'payables',
    label: ({ t }) => t('supplierPayables'),
    roles: stockKeepers,
    when: withDebts,
    content: <SupplierPayablesTab />,
  },
  {
    key: 'prepared',
    label: ({ l }) => l('Prepared menu closing', 'Ibisigaye ku menu yateguwe'),
    roles: cashiers,
    // Only pure retail goes without it: with "cafe", for one, the comparison holds and the tab is
    // offered.
    when: ({ settings }) => settings.businessType !== 'retail',
    content: <PreparedMenuClosingTab />,
  },
  { key: 'stocktake', label: ({ t }) => t('stocktaking'), roles: stockKeepers, content: <StockCountsTab /> },
  { key: 'closing', label: ({ t }) => t('dailyClosing'), roles: ['owner'], content: <DailyClosingTab /> },
  {
    key: 'receiving',
    label: ({ t }) => t('supplierDeliveries'),
    roles: stockKeepers,
    content: <SupplierDeliveriesTab />,
  },
  { key: 'losses', label: ({ t }) => t('lossControl'), roles: ['owner'], content: <LossControlTab /> },
  {
    key: 'expenses',
    label: ({ l }) => l('Expenses', 'Amafaranga yakoreshejwe'),
    roles: [...cashiers, 'housekeeper'],
    // The session plays no part here. Owner, salesperson and housekeeper all pass by role, so the
    // caller's second argument alone decides between them.
    when: (_, mayRecordExpenses) => mayRecordExpenses,
    content: <StaffExpensesPanel />,
  },
]
