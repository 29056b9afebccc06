/*
 * Keeps the table of which closing figures belong to which section, and derives both the screen's
 * cards and the exported sheet from it. `chosenSections` picks the sections, `figuresOf` the
 * figures within one, and `closingWorkbookRows` puts the two together with the extra tables that
 * some sections have. The order written in the table is the order in both places.
 */
import { accountabilityRows, cashFlowRows, tillsLeftOut } from '../../../../shared/closingTables.ts'
import type { CellValue } from '../../../../shared/format/workbook.ts'
import type { Answer, BusinessSettings } from '../../../bridge.ts'
import type { Session } from '../../../kit/index.ts'
import type { TextKey } from '../../../text/index.ts'

export type Closing = Answer<'control', 'closingPreview'>
export type Section = keyof typeof figures
type Settings = Pick<BusinessSettings, 'shopName' | 'debtsEnabled' | 'closingReportSections'>
/**
 * Each key maps to itself if its value is a number and otherwise to `never`, which drops out of
 * the union. A figure that named a list such as `shiftSummaries` would therefore not compile.
 */
type NumberField = { [Field in keyof Closing]: Closing[Field] extends number ? Field : never }[keyof Closing]

interface Marks {
  /** A number of things, not an amount. */
  readonly count?: true
  /** Only while debts are switched on. */
  readonly debts?: true
  /**
   * Left out, the figure stands in both places.
   */
  readonly only?: 'screen' | 'workbook'
}
type Figure = readonly [label: TextKey, field: NumberField, marks?: Marks]

/**
 * `satisfies` checks the entries but keeps the exact keys, from which `Section` is drawn; an
 * annotation as `Record<string, Figure[]>` would widen it to any string. `staff` has no single
 * figures, yet its empty list is what makes it a section.
 */
const figures = {
  performance: [
    ['revenue', 'revenue'],
    ['costOfGoods', 'cogs'],
    ['grossProfit', 'grossProfit'],
    ['operatingExpenses', 'operatingExpenses'],
    ['netOperatingProfit', 'netOperatingProfit'],
    ['transactions', 'transactions', { count: true }],
  ],
  purchases: [
    ['stockPurchasedToday', 'stockPurchases'],
    ['ingredientPurchases', 'ingredientPurchases'],
    ['retailStockPurchases', 'retailPurchases'],
    ['paidSupplierPurchases', 'paidSupplierPurchases'],
    ['supplierCreditPurchases', 'supplierCreditPurchases'],
    ['closingStockValue', 'closingStockValue'],
  ],
  cash: [
    ['expectedCash', 'cashExpected'],
    ['countedCash', 'cashCounted'],
    ['cashVariance', 'cashVariance'],
  ],
  control: [
    ['refunds', 'refundsTotal'],
    ['voids', 'voids', { count: true }],
    ['lossValue', 'lossesTotal'],
    ['stockVarianceValue', 'stockVarianceValue'],
    ['priceVariance', 'priceVariance'],
    ['openShifts', 'openShifts', { count: true, only: 'screen' }],
    ['creditSales', 'creditSalesCreated', { debts: true }],
    ['creditCollections', 'creditCollections', { debts: true }],
    ['outstandingReceivables', 'outstandingReceivables', { debts: true }],
    ['overdueAccounts', 'overdueReceivables', { debts: true, only: 'workbook' }],
    ['supplierCreditPurchases', 'supplierCreditPurchases', { debts: true }],
    ['supplierDebtPayments', 'supplierDebtPayments', { debts: true }],
    ['outstandingPayables', 'outstandingPayables', { debts: true }],
    ['overdueAccounts', 'overduePayables', { debts: true, only: 'workbook' }],
  ],
  staff: [],
} satisfies Record<string, Figure[]>

const sectionNames: Readonly<Record<Section, TextKey>> = {
  performance: 'closingSectionPerformance',
  purchases: 'closingSectionPurchases',
  cash: 'closingSectionCash',
  control: 'closingSectionControl',
  staff: 'closingSectionStaff',
}

/** Those that the owner chose, in their fixed order. The first is always there, and no choice at all means all. */
export function chosenSections({ closingReportSections: chosen }: Settings): Section[] {
  // The filter runs over the table's keys, not over the choice, so the choice's own order has no
  // effect: `staff` and `cash` chosen give performance, cash, staff.
  const sections = Object.keys(figures) as Section[]
  return sections.filter((section) => section === 'performance' || chosen.length === 0 || chosen.includes(section))
}

export function figuresOf(section: Section, { debtsEnabled }: Settings, place: 'screen' | 'workbook'): Figure[] {
  const all: Figure[] = figures[section]
  // Without `only`, the default is the place asked for, so the test passes for either. With debts
  // off, `control` has six figures on screen and five in the workbook, where `openShifts` falls
  // away.
  return all.filter(([, , { debts, only = place } = {}]) => only === place && (debtsEnabled || !debts))
}

/** The closing's one sheet, in the business's language and with plain numbers. */
export function closingWorkbookRows(
  day: Closing,
  settings: Settings,
  { t, l, money }: Pick<Session, 't' | 'l' | 'money'>,
): CellValue[][] {
  const words = (...keys: TextKey[]) => keys.map((key) => t(key))
  // Rows that follow a section's own figures; a section without an entry adds none. The headings
  // must keep the cell order of the imported row builders, or numbers would stand under the wrong
  // words. The empty array makes a blank row.
  const tables: Partial<Record<Section, CellValue[][]>> = {
    performance: day.salesTax > 0 ? [[t('taxOnTop'), day.salesTax]] : [],
    cash: [
      ...tillsLeftOut(day, money).map((sentence) => [l(...sentence)]),
      [],
      words('cashFlowByMethod'),
      words('paymentMethod', 'sales', 'supplierPayments', 'operatingExpenses', 'netCashMovement'),
      ...cashFlowRows(day),
    ],
    staff: [
      words('cashier', 'transactions', 'sales', 'refunds', 'priceVariance', 'cashShortages', 'cashOverages'),
      ...accountabilityRows(day),
    ],
  }
  // Each section becomes a blank row, its name, its figures and then its table. `flatMap` removes
  // one level of nesting, so that these blocks end up as rows of the one sheet.
  return [
    words('metric', 'value'),
    [t('business'), settings.shopName],
    [t('date'), day.businessDate],
    ...chosenSections(settings).flatMap((section) => [
      [],
      words(sectionNames[section]),
      ...figuresOf(section, settings, 'workbook').map(([label, field]) => [t(label), day[field]]),
      ...(tables[section] ?? []),
    ]),
  ]
}
