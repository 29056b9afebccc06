/*
 * Decides which pages a signed-in person finds in the sidebar and which page is home for a role.
 * One ordered list names the pages and the roles that may see them, and the page names are taken
 * from it as a type. An item must pass two tests: its role list, then the business settings. What
 * remains is sorted into headed groups for the owner and into a single group without a heading for
 * everybody else.
 */
import type { UserRole } from '../../shared/roles.ts'
import { tenderAccessV24 } from '../../shared/tenders/access.ts'
import type { BusinessSettings, LoginResult } from '../bridge.ts'
import type { IconName } from '../kit/index.ts'
import type { TextKey } from '../text/index.ts'

interface NavigationItem {
  readonly page: string
  readonly label: TextKey
  readonly icon: IconName
  readonly roles: readonly UserRole[]
}

/** The sidebar in its order. The owner sees an item only where `ownerNavigationGroups` names it too. */
const navigationItems = [
  { page: 'dashboard', label: 'dashboard', icon: 'dashboard', roles: ['owner'] },
  { page: 'pos', label: 'pos', icon: 'pos', roles: ['owner', 'salesperson'] },
  { page: 'orders', label: 'commandes', icon: 'orders', roles: ['owner', 'salesperson'] },
  { page: 'control', label: 'control', icon: 'control', roles: ['owner', 'housekeeper', 'salesperson'] },
  { page: 'inventory', label: 'inventory', icon: 'inventory', roles: ['owner', 'housekeeper'] },
  { page: 'quotations', label: 'quotations', icon: 'quotations', roles: ['owner', 'salesperson'] },
  { page: 'tenders', label: 'tenders', icon: 'tenders', roles: ['owner', 'salesperson', 'housekeeper'] },
  { page: 'menu', label: 'menu', icon: 'menu', roles: ['owner'] },
  { page: 'sales', label: 'sales', icon: 'sales', roles: ['owner'] },
  { page: 'finance', label: 'finance', icon: 'finance', roles: ['owner'] },
  { page: 'reports', label: 'reports', icon: 'reports', roles: ['owner'] },
  { page: 'users', label: 'users', icon: 'users', roles: ['owner'] },
  { page: 'management', label: 'management', icon: 'supplier', roles: ['owner'] },
  { page: 'settings', label: 'settings', icon: 'settings', roles: ['owner'] },
] as const satisfies readonly NavigationItem[]

/**
 * Derived from the list, so a new item there widens this union, and the `pages` record in
 * pages.tsx then fails to compile until it has a screen for it.
 */
export type PageKey = (typeof navigationItems)[number]['page']

interface NavigationGroup {
  /** None for the one group of everybody but the owner. */
  readonly label?: TextKey
  /**
   * Only membership counts here. The order within a group comes from `navigationItems`.
   */
  readonly pages: readonly PageKey[]
}

const ownerNavigationGroups: readonly NavigationGroup[] = [
  { label: 'navOverview', pages: ['dashboard'] },
  {
    label: 'navOperations',
    pages: ['pos', 'orders', 'control', 'inventory', 'quotations', 'tenders', 'menu', 'sales'],
  },
  { label: 'navInsights', pages: ['finance', 'reports'] },
  { label: 'navAdministration', pages: ['users', 'management', 'settings'] },
]

/**
 * The three results depend on no setting, and each one lists its role in `navigationItems`, so a
 * home page is also found in that person's sidebar.
 */
export function homePage(role: UserRole): PageKey {
  return role === 'owner' ? 'dashboard' : role === 'salesperson' ? 'pos' : 'inventory'
}

/** Whether the business works with what the page is for. */
export function isSwitchedOn(page: PageKey, settings: BusinessSettings): boolean {
  if (page === 'quotations') return settings.quotationsEnabled
  if (page === 'tenders') return settings.tendersEnabled
  if (page === 'menu') return settings.businessType !== 'retail'
  return true
}

/**
 * Adds the sidebar's own conditions to `isSwitchedOn`. Tenders depend on the role as well as the
 * settings. Orders are left out for retail here alone: `isSwitchedOn` answers true for them.
 */
function isOffered(page: PageKey, { user, settings }: LoginResult): boolean {
  if (page === 'tenders') return tenderAccessV24(settings, user.role).canView
  if (page === 'orders') return settings.businessType !== 'retail'
  return isSwitchedOn(page, settings)
}

/** What the signed-in person finds in the sidebar, group by group. */
export function navigationFor(session: LoginResult) {
  const { role } = session.user
  // The cast widens each item's literal role list. Without it `includes` would accept only the
  // roles named in that item, not any `UserRole`.
  const items = navigationItems.filter(
    ({ page, roles }) => (roles as readonly UserRole[]).includes(role) && isOffered(page, session),
  )
  const groups = role === 'owner' ? ownerNavigationGroups : [{ pages: items.map(({ page }) => page) }]
  // A page that was filtered out drops from its group, and a group left with nothing is removed
  // together with its heading. For a retail owner, the operations group loses orders and menu but
  // keeps pos, control, inventory and sales.
  return groups
    .map(({ label, pages }) => ({ label, items: items.filter(({ page }) => pages.includes(page)) }))
    .filter((group) => group.items.length > 0)
}
