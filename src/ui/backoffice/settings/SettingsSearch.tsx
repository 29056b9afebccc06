/*
 * Searches the sections of the settings and shows the outcome: a count while searching, a notice
 * when nothing fits, and links to the sections in the classic layout. The text typed lives in the
 * view that the page hands in, so the layouts can follow the same search.
 */
import { Button, EmptyState, SearchField, useText } from '../../kit/index.ts'
import { jumpToSettingsSection } from './layouts.tsx'
import { useSections } from './sectionTable.tsx'
import type { SettingsView } from './useSettingsView.ts'

export function SettingsSearch({ view }: { readonly view: SettingsView }) {
  const { l } = useText()
  // The notice for no match depends on this list alone, not on view.searching. So view.matching
  // has to let sections through while nothing is typed.
  const found = useSections()(view.matching)
  // Empty in the grouped layout, which hides the links and leaves Enter without effect there. In
  // the classic layout Enter jumps to the first link, if there is one.
  const links = view.searching && view.layout === 'classic' ? found : []
  return (
    <>
      <div className="row">
        <SearchField
          label={l('Search settings', 'Shakisha igenamiterere')}
          placeholder={l(
            'Search settings: taxes, prices, inventory…',
            'Shakisha igenamiterere: imisoro, ibiciro, ububiko…',
          )}
          value={view.search}
          onChange={view.setSearch}
          onEnter={() => links[0] && jumpToSettingsSection(links[0].key)}
        />
        {view.searching && (
          <span role="status" className="muted whole">
            {found.length} {l('matching sections', 'ibice bibonetse')}
          </span>
        )}
        {view.search && <Button onClick={() => view.setSearch('')}>{l('Clear', 'Siba')}</Button>}
      </div>
      {found.length === 0 && (
        <div role="status" className="panel">
          <EmptyState
            icon="search"
            title={l(
              'No matching settings. Try another keyword.',
              'Nta genamiterere ribonetse. Gerageza irindi jambo.',
            )}
          />
        </div>
      )}
      {links.length > 0 && (
        <nav className="row wrap" aria-label={l('Matching settings', 'Igenamiterere ryabonetse')}>
          <span className="muted">{l('Jump to a matching setting:', 'Kanda ku gice ushaka kugeraho:')}</span>
          {links.map(({ key, link }) => (
            <Button
              key={key}
              look="text"
              icon="search"
              iconAfter="chevronRight"
              onClick={() => jumpToSettingsSection(key)}
            >
              {link}
            </Button>
          ))}
        </nav>
      )}
    </>
  )
}
