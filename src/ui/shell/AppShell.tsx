/*
 * Draws the frame around the current page: brand, navigation and user in a sidebar, the page
 * itself as children. The entries come from navigationFor, which is given the session, and a press
 * only calls navigate; the caller then supplies the new page. Whether the sidebar is collapsed
 * lives in state and is copied to localStorage, so it survives a restart.
 */
import './shell.css'
import { type ReactNode, useState } from 'react'
import { Avatar, BusinessLogo, Icon, IconButton, useFigureEdits, useScanner, useSession } from '../kit/index.ts'
import { navigationFor, type PageKey } from './navigation.ts'

const COLLAPSED = 'quillmart.sidebarCollapsed'

interface AppShellProps {
  /**
   * Only marks the current entry in the navigation. The caller must keep it in step with children,
   * which is what is really shown.
   */
  readonly page: PageKey
  readonly navigate: (page: PageKey) => void
  readonly signOut: () => void
  readonly children: ReactNode
}

/** The frame of every signed-in screen: the sidebar and beside it the current page. */
export function AppShell({ page, navigate, signOut, children }: AppShellProps) {
  const session = useSession()
  const { user, settings, t } = session
  // The function itself is passed, not its result, so the storage is read on the first render
  // only.
  const [collapsed, setCollapsed] = useState(storedCollapsed)
  useScanner()
  useFigureEdits()
  // Both calls use the collapsed of this render, so the state and the stored value get the same
  // new one.
  const toggle = () => {
    setCollapsed(!collapsed)
    storeCollapsed(!collapsed)
  }
  return (
    <div className={collapsed ? 'shell collapsed' : 'shell'}>
      <aside className="sidebar">
        <div className="sidebar-brand">
          <BusinessLogo settings={settings} className="sidebar-logo" />
          <div className="sidebar-words">
            <b title={settings.shopName}>{settings.shopName}</b>
            <small>{t('poweredBy')}</small>
          </div>
          <IconButton
            icon="chevronRight"
            className="sidebar-toggle"
            label={t(collapsed ? 'expandSidebar' : 'collapseSidebar')}
            onClick={toggle}
          />
        </div>
        <nav aria-label="Main navigation">
          {navigationFor(session).map((group) => (
            <section key={group.label ?? ''}>
              {group.label && <h2>{t(group.label)}</h2>}
              {group.items.map((item) => (
                <button
                  key={item.page}
                  type="button"
                  aria-current={item.page === page ? 'page' : undefined}
                  aria-label={collapsed ? t(item.label) : undefined}
                  title={collapsed ? t(item.label) : undefined}
                  onClick={() => navigate(item.page)}
                >
                  <Icon name={item.icon} />
                  <span>{t(item.label)}</span>
                </button>
              ))}
            </section>
          ))}
        </nav>
        <div className="sidebar-user">
          <Avatar name={user.fullName} title={collapsed ? user.fullName : undefined} />
          <div className="sidebar-words">
            <b title={user.fullName}>{user.fullName}</b>
            <small>{t(user.role)}</small>
          </div>
          <IconButton icon="logout" label={t('logout')} onClick={signOut} />
        </div>
      </aside>
      <main>{children}</main>
    </div>
  )
}

// Without the storage the sidebar still works; it only forgets.
function storedCollapsed(): boolean {
  // Reaching for localStorage can itself throw where storage is blocked, so the access has to be
  // inside the try.
  try {
    // A missing entry reads as null and so leaves the sidebar expanded, as does any value but '1'.
    return localStorage.getItem(COLLAPSED) === '1'
  } catch {
    return false
  }
}

function storeCollapsed(collapsed: boolean): void {
  // A refused write, for instance with a full storage, is dropped: the state already holds the new
  // value for this run.
  try {
    localStorage.setItem(COLLAPSED, collapsed ? '1' : '0')
  } catch {}
}
