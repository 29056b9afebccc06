/*
 * Ties each settings section to its icon, its words and the function that draws it. The table is a
 * constant without state: what a section needs from the page reaches it as `SectionTools` when its
 * `content` is called. `useSections` turns rows into what the page shows, leaving out those the
 * signed-in role may not see and putting the words into the person's language. As the table is a
 * `Record` over `SettingsSection`, a key added in `sections.ts` doesn't compile until it has a row
 * here.
 */
import type { ReactNode } from 'react'
import type { BusinessSettings } from '../../bridge.ts'
import { type IconName, PageErrorProvider, useSession } from '../../kit/index.ts'
import type { TextKey } from '../../text/index.ts'
import type { Bilingual } from '../../text/texts.ts'
import { SyncConnectionPanel } from '../connected/SyncConnectionPanel.tsx'
import { DataProtectionPanel } from '../protection/DataProtectionPanel.tsx'
import { BusinessAppearanceSection } from './form/BusinessAppearanceSection.tsx'
import { CurrencySettingsSection } from './form/CurrencySettingsSection.tsx'
import {
  ClosingReportSection,
  InventoryControlSection,
  PosPricingSection,
  PrintingReceiptSection,
  ReturnsApprovalSection,
  ShiftCashSection,
} from './form/operatingRules.tsx'
import { ExpensePolicyPanel } from './panels/ExpensePolicyPanel.tsx'
import { FreshStartPanel } from './panels/FreshStartPanel.tsx'
import { MobileAccessPanel } from './panels/MobileAccessPanel.tsx'
import { TaxProfilesPanel } from './panels/TaxProfilesPanel.tsx'
import { TenderPermissionsPanel } from './panels/TenderPermissionsPanel.tsx'
import type { SettingsSection } from './sections.ts'
import type { SettingsForm } from './useSettingsForm.ts'

/** What the page offers its sections. */
export interface SectionTools {
  /** None until the stored settings have arrived. */
  readonly form: SettingsForm | undefined
  /** A panel's own save has changed the stored settings. */
  readonly onSettings: (settings: BusinessSettings) => void
  /**
   * Of the rows below, only `sync` hands this on to its panel.
   */
  readonly onReviewStock: () => void
}

/**
 * Either a key into the shared texts or the two wordings themselves. `say` tells them apart by
 * `typeof`, so a plain sentence can't stand here as a string.
 */
type Words = TextKey | Bilingual

interface Row {
  readonly icon: IconName
  readonly title: Words
  readonly description: Words
  /** Where the search's link to it reads otherwise than its title. */
  readonly link?: Words
  /**
   * Left out, the section is listed for every role.
   */
  readonly ownerOnly?: boolean
  /**
   * A function and not a ready element, so that the row can stay a constant while the tools change
   * from one render to the next.
   */
  readonly content: (tools: SectionTools) => ReactNode
}

/**
 * Adapts a component that edits the shared form to the shape of `content`.
 */
function ofForm(Fields: (props: { readonly form: SettingsForm }) => ReactNode): Row['content'] {
  // Draws nothing until the form exists, so the field components can take `form` as given and need
  // no check of their own.
  return ({ form }) => form && <Fields form={form} />
}

/** Both layouts are made of these rows. Their order and search words stand in `sections.ts`. */
const rows: Readonly<Record<SettingsSection, Row>> = {
  business: {
    icon: 'settings',
    title: 'settingsBusinessAppearance',
    description: 'settingsBusinessAppearanceHelp',
    content: ofForm(BusinessAppearanceSection),
  },
  currency: {
    icon: 'finance',
    title: ['Currencies & exchange rates', 'Amafaranga & exchange rate'],
    link: ['Currencies & exchange rates', 'Amafaranga & ivunjisha'],
    description: [
      'Choose the reporting currency and transaction currencies the business can use.',
      'Hitamo ifaranga ry’ibanze n’ayo ubucuruzi bushobora gukoresha.',
    ],
    content: ofForm(CurrencySettingsSection),
  },
  pos: {
    icon: 'pos',
    title: 'settingsPosPricing',
    description: 'settingsPosPricingHelp',
    content: ofForm(PosPricingSection),
  },
  cash: {
    icon: 'finance',
    title: 'settingsShiftCash',
    description: 'settingsShiftCashHelp',
    content: ofForm(ShiftCashSection),
  },
  inventory: {
    icon: 'inventory',
    title: 'settingsInventoryControl',
    description: 'settingsInventoryControlHelp',
    content: ofForm(InventoryControlSection),
  },
  returns: {
    icon: 'restore',
    title: 'settingsReturnsApprovals',
    description: 'settingsReturnsApprovalsHelp',
    content: ofForm(ReturnsApprovalSection),
  },
  closing: {
    icon: 'reports',
    title: 'settingsClosingReports',
    description: 'settingsClosingReportsHelp',
    content: ofForm(ClosingReportSection),
  },
  printing: {
    icon: 'print',
    title: 'settingsPrintingReceipt',
    description: 'settingsPrintingReceiptHelp',
    content: ofForm(PrintingReceiptSection),
  },
  taxes: {
    icon: 'finance',
    title: ['Taxes & VAT', 'Imisoro na TVA'],
    description: ['Tax profiles for sales, quotations and tenders.', 'Imisoro ku bicuruzwa, devis n’amasoko.'],
    ownerOnly: true,
    // Gets none of the tools, as tax profiles aren't fields of the shared form. That form's save
    // asks `useUnsaved` whether tax input is still open, and holds back if so.
    content: () => <TaxProfilesPanel />,
  },
  tenders: {
    icon: 'users',
    title: ['Tender & Institutional Trading', 'Amasoko n’ubucuruzi n’ibigo'],
    description: [
      'Tender module, staff access and commercial authorization.',
      'Module y’amasoko n’uburenganzira bw’abakozi.',
    ],
    ownerOnly: true,
    // This panel saves by itself, past the shared form, so it must report the new settings through
    // `onSettings`.
    content: ({ onSettings }) => <TenderPermissionsPanel onSettings={onSettings} />,
  },
  expenses: {
    icon: 'finance',
    title: ['Expenses & Staff Spending', 'Amafaranga y’ibikorwa n’abakozi'],
    description: [
      'Approvals and spending rules. Categories are under Finance.',
      'Kwemeza no kugena amafaranga ntarengwa. Ibyiciro biri mu Imari.',
    ],
    ownerOnly: true,
    content: () => <ExpensePolicyPanel />,
  },
  mobile: {
    icon: 'users',
    title: ['Mobile access', 'Guhuza telefone'],
    description: [
      'Link the Owner phone to this ORVANTA business securely.',
      'Huza telefone ya Owner na ORVANTA business mu mutekano.',
    ],
    content: () => <MobileAccessPanel />,
  },
  connected: {
    icon: 'backup',
    title: ['Data protection & reports', 'Kubika amakuru & raporo'],
    description: [
      'Local and off-device backups, Owner reports and Business Continuity.',
      'Kubika amakuru, raporo za Owner na Business Continuity.',
    ],
    // The only row with a `PageErrorProvider` of its own, so that errors inside this panel are
    // handled there and not by a provider further out.
    content: () => (
      <PageErrorProvider toasted>
        <DataProtectionPanel />
      </PageErrorProvider>
    ),
  },
  sync: {
    icon: 'cloud',
    title: ['Corvanet & devices', 'Guhuza ubucuruzi n’ibikoresho'],
    description: [
      'Branch and device enrollment, synchronization and connection status.',
      'Guhuza amashami, ibikoresho n’amakuru yo kuri cloud.',
    ],
    ownerOnly: true,
    // Settings may arrive from elsewhere before there is a form; the optional call then does
    // nothing. With a form, `reload` fetches settings and currencies again and leaves unsaved
    // edits in place.
    content: ({ form, onReviewStock }) => (
      <SyncConnectionPanel onReviewStock={onReviewStock} onSettingsArrived={() => form?.reload()} />
    ),
  },
  backup: {
    icon: 'check',
    title: ['Backup & data', 'Backup n’amakuru'],
    description: [
      'A fresh start. Backups are created and restored under “Data protection & reports”.',
      'Gutangira bundi bushya. Backup zikorwa kandi zigarurwa muri “Kubika amakuru & raporo”.',
    ],
    // Despite its key, this section holds only the fresh start. Backups belong to `connected`, and
    // the description above sends people there.
    content: () => <FreshStartPanel />,
  },
}

/**
 * A row made ready for one person: all words are plain strings, and `ownerOnly` is gone because
 * the filtering has been done.
 */
export interface Section extends Pick<Row, 'icon' | 'content'> {
  readonly key: SettingsSection
  readonly title: string
  readonly description: string
  /**
   * Filled in for each section, with the title where the row has no link text.
   */
  readonly link: string
}

/** Those of the keys that the signed-in person may see, in their words. */
export function useSections(): (keys: readonly SettingsSection[]) => Section[] {
  const { t, l, user } = useSession()
  const say = (words: Words) => (typeof words === 'string' ? t(words) : l(...words))
  // The hook returns a plain function, so a component may call it for several lists of keys, or
  // under a condition, without breaking the rules of hooks. The result keeps the order of the
  // keys.
  return (keys) =>
    keys.flatMap((key) => {
      const row = rows[key]
      // An empty array makes `flatMap` drop the key, so the caller sees no gap.
      if (row.ownerOnly && user.role !== 'owner') return []
      // The default applies before translation: `currency` has its own link text, the other rows
      // fall back to their title.
      const { icon, content, title, description, link = title } = row
      return { key, icon, content, title: say(title), description: say(description), link: say(link) }
    })
}
