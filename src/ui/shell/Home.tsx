/*
 * Turns the navigation of the signed-in user into one page of buttons, under a heading with
 * today's date.
 */
import { formatDayHeading } from '../kit/format/dates.ts'
import { Icon, Page, useSession } from '../kit/index.ts'
import { navigationFor, type PageKey } from './navigation.ts'

interface Props {
  readonly navigate: (page: PageKey) => void
  readonly pageExists: (page: PageKey) => boolean
}

/** Where the owner starts: the ways into the business. */
export function Home({ navigate, pageExists }: Props) {
  const session = useSession()
  const { t, lang } = session
  // Flattening drops the group headings but keeps the order of the entries. The dashboard is taken
  // out because its button would lead to this very page.
  const places = navigationFor(session, pageExists)
    .flatMap((group) => group.items)
    .filter(({ page }) => page !== 'dashboard')
  return (
    <Page title={t('dashboard')} eyebrow={formatDayHeading(new Date(), lang)}>
      <div className="places">
        {places.map(({ page, label, icon }) => (
          <button key={page} type="button" onClick={() => navigate(page)}>
            <Icon name={icon} size={22} weight={1.75} />
            {t(label)}
          </button>
        ))}
      </div>
    </Page>
  )
}
