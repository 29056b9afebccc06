/*
 * Holds the view state of the settings page and keeps layout and open sections in `localStorage`.
 * Two lists stand behind one set of functions: `open` outside a search, and `collapsed` during
 * one, where found sections count as open unless listed. Only `open` is stored, so folding during
 * a search leaves the usual view alone.
 */
import { useEffect, useState } from 'react'
import { matchingSections, type SettingsSection, settingsSections } from './sections.ts'

type SettingsLayout = 'grouped' | 'classic'

const LAYOUT = 'quillmart.settings.viewMode'
const OPEN = 'quillmart.settings.openGroups'
/** From the time when only one section could be open. */
const ONE_OPEN = 'quillmart.settings.openGroup'

// Without the storage the page still works; it only forgets.
function recall(key: string): string | null {
  try {
    return localStorage.getItem(key)
  } catch {
    return null
  }
}

function remember(key: string, text: string): void {
  try {
    localStorage.setItem(key, text)
  } catch {}
}

const isSection = (key: unknown): key is SettingsSection => settingsSections.some((section) => section === key)

function storedOpenSections(): readonly SettingsSection[] {
  try {
    // Drops keys that are no longer sections. Text that isn't JSON, or isn't an array, throws and
    // lands in the fallback below, as does an empty list.
    const open = (JSON.parse(recall(OPEN) ?? '[]') as unknown[]).filter(isSection)
    if (open.length > 0) return open
  } catch {}
  const only = recall(ONE_OPEN)
  return [isSection(only) ? only : 'business']
}

export type SettingsView = ReturnType<typeof useSettingsView>

/** The layout, the search and which sections are open. A search opens what it finds, and changes nothing for good. */
export function useSettingsView() {
  const [layout, setLayout] = useState<SettingsLayout>(() => (recall(LAYOUT) === 'classic' ? 'classic' : 'grouped'))
  const [open, setOpen] = useState(storedOpenSections)
  const [search, setSearch] = useState('')
  const [collapsed, setCollapsed] = useState<readonly SettingsSection[]>([])
  useEffect(() => remember(LAYOUT, layout), [layout])
  useEffect(() => remember(OPEN, JSON.stringify(open)), [open])

  const searching = search.trim() !== ''
  const matching = matchingSections(search)
  // Both setters take a list of keys, so `toggle` works on either: adding a key opens a section
  // normally but folds it during a search.
  const change = searching ? setCollapsed : setOpen
  return {
    layout,
    setLayout,
    search,
    searching,
    matching,
    setSearch(text: string) {
      setSearch(text)
      // New search text starts with everything it finds open again.
      setCollapsed([])
    },
    isOpen: (key: SettingsSection) => (searching ? !collapsed.includes(key) : open.includes(key)),
    toggle: (key: SettingsSection) =>
      change((keys) => (keys.includes(key) ? keys.filter((other) => other !== key) : [...keys, key])),
    expandAll: () => change(searching ? [] : settingsSections),
    collapseAll: () => change(searching ? matching : []),
  }
}
