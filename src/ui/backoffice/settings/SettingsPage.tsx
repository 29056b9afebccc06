/*
 * Draws the settings page in a grouped or a classic layout over one form and one view. Both are
 * made here and handed down, so the search, the buttons and the sections work on the same state.
 * Changes reach the rest of the app through onSettings, either from the form or from a section
 * that uses the tools. The page ends with the version and the name of the product.
 */
import './settings.css'
import { APP_VERSION } from '../../../shared/version.ts'
import type { BusinessSettings } from '../../bridge.ts'
import { Badge, BrandMark, Button, Page, Segmented, useApi, useLoad, useText } from '../../kit/index.ts'
import { ClassicLayout, GroupedLayout } from './layouts.tsx'
import { SettingsSearch } from './SettingsSearch.tsx'
import { useSettingsForm } from './useSettingsForm.ts'
import { useSettingsView } from './useSettingsView.ts'

interface Props {
  /** The stored settings have changed: colours, language and pages follow at once. */
  readonly onSettings: (settings: BusinessSettings) => void
  /** Leads to the stock counts. */
  readonly onReviewStock: () => void
}

/** All that the owner decides about the business, in sections. */
export function SettingsPage({ onSettings, onReviewStock }: Props) {
  const { t } = useText()
  const view = useSettingsView()
  const form = useSettingsForm(onSettings)
  const grouped = view.layout === 'grouped'
  const tools = {
    form,
    onReviewStock,
    // For settings that a section has stored by itself: the form shows them first, then the app
    // hears of them. The inner call reaches the prop and not this method, since a method in an
    // object literal puts no name in scope. The form may be absent, hence the "?.".
    onSettings(settings: BusinessSettings) {
      form?.show(settings)
      onSettings(settings)
    },
  }
  return (
    <Page
      eyebrow={t('ownerOnly')}
      title={t('settings')}
      subtitle={t(grouped ? 'settingsGroupedHelp' : 'settingsClassicHelp')}
    >
      <div className="settings stack">
        <div className="row wrap">
          <Segmented
            label={t('settingsLayout')}
            options={[
              ['grouped', t('settingsViewGrouped')],
              ['classic', t('settingsViewClassic')],
            ]}
            value={view.layout}
            onChange={view.setLayout}
          />
          {grouped && (
            <>
              <Button look="text" className="end" onClick={view.expandAll}>
                {t('expandAll')}
              </Button>
              <Button look="text" onClick={view.collapseAll}>
                {t('collapseAll')}
              </Button>
            </>
          )}
        </div>
        <SettingsSearch view={view} />
        {grouped ? <GroupedLayout tools={tools} view={view} /> : <ClassicLayout tools={tools} />}
        <About />
      </div>
    </Page>
  )
}

function About() {
  const api = useApi()
  const { t } = useText()
  // As long as no answer is there, the paragraph below shows APP_VERSION instead.
  const { data: application } = useLoad(() => api.system.appInfo(), [api], { silent: true })
  return (
    <section className="settings-about">
      <BrandMark />
      <div className="grow">
        <small className="eyebrow">{t('about')}</small>
        <h2>ORVANTA</h2>
        <p>{t('offlineRetailSystem')}</p>
        <p className="muted small">
          {t('version')} {application?.version ?? APP_VERSION} · {t('poweredBy')}
        </p>
      </div>
      <Badge tone="good" icon="check">
        {t('localDatabase')}
      </Badge>
    </section>
  )
}
