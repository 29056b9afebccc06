/*
 * Draws the row of shortcut buttons in the order that belongs to the workspace preset, with the
 * first one made primary. The orders hold only page keys, while icon, label and tab come from one
 * table, so a preset moves buttons without changing them. Customer accounts and tenders follow at
 * the end, each on its own condition.
 */
import { tenderAccessV24 } from '../../../shared/tenders/access.ts'
import { withoutEmpty } from '../../kit/format/words.ts'
import { Button, type IconName, useSession } from '../../kit/index.ts'
import type { PageKey } from '../../shell/navigation.ts'
import type { TextKey } from '../../text/index.ts'
import type { Navigate } from './records.ts'

/**
 * A place added here must also get an entry in the table below, or the code does not compile. The
 * orders are not checked that way: one that leaves a place out just shows no button for it.
 */
type Place = 'pos' | 'inventory' | 'finance' | 'reports' | 'control'

const dashboardQuickActions: Readonly<Record<Place, { icon: IconName; label: TextKey; tab?: string }>> = {
  pos: { icon: 'pos', label: 'newSale' },
  inventory: { icon: 'receive', label: 'receiveStock', tab: 'receive' },
  finance: { icon: 'finance', label: 'recordExpense', tab: 'expense' },
  reports: { icon: 'reports', label: 'reports' },
  control: { icon: 'control', label: 'operationalControl' },
}

type Order = readonly Place[]

const standardOrder: Order = ['pos', 'inventory', 'finance', 'reports', 'control']

/** By the way of working that the owner chose; the first is what most days begin with. */
const quickActionOrder: ReadonlyMap<string, Order> = new Map([
  ['fast_cashier', ['pos', 'finance', 'reports', 'inventory', 'control']],
  ['inventory_focus', ['inventory', 'control', 'reports', 'pos', 'finance']],
  ['service_focus', ['control', 'pos', 'finance', 'reports', 'inventory']],
])

type QuickAction = readonly [label: string, icon: IconName, page: PageKey, tab?: string]

export function QuickActions({ navigate }: { readonly navigate: Navigate }) {
  const { t, l, settings, user } = useSession()
  // A preset without an order of its own gets the standard one.
  const order = quickActionOrder.get(settings.workspacePreset) ?? standardOrder
  // A condition that does not hold leaves a falsy value in the list, which has to go before the
  // entries are taken apart below. The labels serve as keys there, so no two may be alike.
  const actions = withoutEmpty<QuickAction>([
    ...order.map((page) => {
      const { icon, label, tab } = dashboardQuickActions[page]
      return [t(label), icon, page, tab] as const
    }),
    settings.debtsEnabled && [l('Customer accounts', 'Konti z’abakiriya'), 'sales', 'control', 'credit'],
    tenderAccessV24(settings, user.role).canView && [t('tenders'), 'tenders', 'tenders'],
  ])
  return (
    <div className="quick-actions">
      {actions.map(([label, icon, page, tab], at) => (
        <Button key={label} look={at === 0 ? 'primary' : 'plain'} icon={icon} onClick={() => navigate(page, tab)}>
          {label}
        </Button>
      ))}
    </div>
  )
}
