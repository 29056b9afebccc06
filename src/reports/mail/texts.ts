/** The words of a mailed report, for its HTML, its plain text and its PDF. */
import { inLanguage, type ReportLanguage, type TextPair } from '../format.ts'

/**
 * Three Kinyarwanda sentences about the attached PDF begin with this and differ only in their
 * ends. It stops without a comma or a space, because the ends join differently: two go on with a
 * comma, while `attachedWithTeam` adds its last item directly after a space. It has to stand above
 * `texts`, whose templates are filled in as the module loads.
 */
const pdfHolds =
  'PDF irambuye kandi iriho ikirango cya business irafatanye; irimo imikorere, stock, amafaranga yakoreshejwe'
/**
 * `pulseFull` and `pulseImportant` share this sentence. Their English tells the two pulse modes
 * apart, the Kinyarwanda doesn't, so a change here shows in both modes.
 */
const pulseIntroduction = 'Iyi raporo igaragaza amakuru y’ingenzi akeneye kwitabwaho.'

/**
 * Each pair holds the English first and the Kinyarwanda second. Keys with equal English aren't
 * duplicates: `stockLeft` and `servingsLeft` are both "remaining", but "zisigaye" and "bisigaye",
 * and a short or subject variant may shorten only the Kinyarwanda. `daily`, `weekly`, `monthly`,
 * `test` and `update` must be spelled like the kinds of report, since the view looks up a title by
 * its kind. `as const satisfies` checks that each entry is a pair and still keeps the exact keys;
 * a plain `Record<string, TextPair>` annotation would widen them to any string.
 */
const texts = {
  daily: ['Daily Business Report', "Raporo y'Ubucuruzi ya Buri Munsi"],
  weekly: ['Weekly Performance Report', "Raporo y'Imikorere y'Icyumweru"],
  weeklySubject: ['Weekly Performance Report', "Raporo y'Icyumweru"],
  monthly: ['Monthly Business Review', "Isuzuma ry'Ubucuruzi ry'Ukwezi"],
  monthlySubject: ['Monthly Business Review', "Isuzuma ry'Ukwezi"],
  test: ['Test Business Report', 'Raporo yo kugerageza'],
  update: ['Business Update', "Incamake y'Ubucuruzi"],
  asOf: ['as of', 'kugeza'],
  category: ['Executive business report', 'Raporo y’imikorere y’ubucuruzi'],
  performance: ['Business performance', 'Imikorere y’ubucuruzi'],
  performanceAndPulse: ['Business performance & Zedarado Rivod', 'Imikorere y’ubucuruzi & Zedarado Rivod'],
  source: [
    "Prepared from this business's recorded data.",
    'Byateguwe hashingiwe ku makuru yanditswe muri ubu bucuruzi.',
  ],

  netSales: ['Net sales', 'Igurishwa nyuma y’ibyasubijwe'],
  netSalesShort: ['Net sales', 'Igurishwa'],
  salesTax: ['Sales tax', 'Umusoro ku byagurishijwe'],
  withTax: ['Customer total incl. tax', 'Igiteranyo cy’umukiriya kirimo umusoro'],
  grossProfit: ['Gross profit', 'Inyungu mbere y’amafaranga y’imikorere'],
  grossProfitShort: ['Gross profit', 'Inyungu mbere y’imikorere'],
  expenses: ['Operating expenses', 'Amafaranga y’imikorere'],
  netProfit: ['Net operating profit', 'Inyungu nyuma y’imikorere'],
  transactions: ['Transactions', 'Ibikorwa byo kugurisha'],
  itemsSold: ['Items sold', 'Ibicuruzwa byagurishijwe'],
  refunds: ['Refunds', 'Amafaranga yasubijwe'],
  purchases: ['Purchases received', 'Ibyaguzwe byakiriwe'],
  cashVariance: ['Cash variance', 'Itandukaniro ry’amafaranga'],
  salesChange: ['Sales vs comparable period', 'Igurishwa ugereranyije n’igihe cyabanje'],
  compared: ['vs comparable', 'ugereranyije'],
  comparedWithDay: ['vs the whole day before', 'ugereranyije n’umunsi wose wabanje'],
  invoicesLeftOut: [
    'Invoices of tenders and customer orders are not in these figures.',
    'Fagitire z’amasoko n’iza komande z’abakiriya ntizirimo muri iyi mibare.',
  ],
  addForTaxes: ['Add them when you declare your taxes.', 'Uzongereho igihe umenyekanisha imisoro.'],

  owedToUs: ['Customer receivables outstanding', 'Amadeni y’abakiriya asigaye'],
  collections: ['Customer collections this period', 'Amafaranga yakusanyijwe ku madeni muri iki gihe'],
  collectionsShort: ['Customer collections this period', 'Ayakusanyijwe muri iki gihe'],
  collectedInPeriod: ['Collected this period', 'Yishyuwe muri iki gihe'],
  owedByUs: ['Supplier payables outstanding', 'Amadeni ya suppliers asigaye'],
  supplierPayments: ['Supplier payments this period', 'Amafaranga yishyuwe suppliers muri iki gihe'],
  supplierPaymentsShort: ['Supplier payments this period', 'Ayishyuwe suppliers muri iki gihe'],
  paidInPeriod: ['Paid this period', 'Yishyuwe muri iki gihe'],
  receivables: ['Accounts receivable', 'Amadeni y’abakiriya'],
  noReceivables: ['No receivables', 'Nta madeni y’abakiriya'],
  payables: ['Accounts payable', 'Amadeni ya suppliers'],
  noPayables: ['No payables', 'Nta madeni ya suppliers'],
  customer: ['Customer', 'Umukiriya'],
  sale: ['Sale', 'Sale'],
  supplier: ['Supplier', 'Supplier'],
  delivery: ['GRN', 'GRN'],
  reference: ['Reference', 'Reference'],
  original: ['Original', 'Ideni rya mbere'],
  collected: ['Collected', 'Ayishyuwe'],
  paid: ['Paid', 'Ayishyuwe'],
  adjusted: ['Adjusted', 'Yahinduwe'],
  outstanding: ['Outstanding', 'Asigaye'],
  dueDate: ['Due date', 'Itariki yo kwishyura'],

  pulse: ['Zedarado Rivod', 'Iby’ingenzi ku bucuruzi'],
  pulseFull: ['This report highlights attention items, opportunities and positive trends.', pulseIntroduction],
  pulseImportant: ['This report highlights only the important items that deserve attention.', pulseIntroduction],
  pulseTable: ['Zedarado Rivod — what deserves attention', 'Zedarado Rivod — ibikeneye kwitabwaho'],
  attention: ['Needs your attention', 'Ibikeneye kwitabwaho'],
  positive: ['Performing well', 'Ibiri kugenda neza'],
  noExceptions: ['No major exceptions detected', 'Nta kibazo gikomeye cyagaragaye'],
  action: ['Action', 'Igikorwa'],
  signal: ['Signal', 'Ikimenyetso'],
  why: ['Why it matters', 'Impamvu'],
  suggested: ['Suggested action', 'Igikorwa cyasabwa'],

  stock: ['Stock requiring attention', 'Ububiko bukeneye kwitabwaho'],
  noStockAlerts: ['No stock alerts', 'Nta kibazo cya stock gihari'],
  stockLeft: ['remaining', 'zisigaye'],
  daysLeft: ['days cover', 'iminsi'],
  outMark: ['OUT', 'YARASHIZE'],
  lowMark: ['LOW', 'NKE'],
  out: ['Out of stock', 'Yarashize'],
  low: ['Low', 'Nke'],
  product: ['Product', 'Igicuruzwa'],
  remaining: ['Remaining', 'Ibisigaye'],
  threshold: ['Threshold', 'Igipimo'],
  daysCover: ['Days cover', 'Iminsi'],
  status: ['Status', 'Imiterere'],

  menu: ['Prepared menu closing', 'Ibisigaye kuri menu yateguwe'],
  servingsLeft: ['remaining', 'bisigaye'],
  date: ['Date', 'Itariki'],
  menuItem: ['Menu item', 'Menu'],
  prepared: ['Prepared', 'Byateguwe'],
  sold: ['Sold', 'Byagurishijwe'],
  waste: ['Waste', 'Byangiritse'],
  variance: ['Variance', 'Itandukaniro'],
  submittedBy: ['Submitted by', 'Yoherejwe na'],

  topProducts: ['Top products', 'Ibicuruzwa biyoboye'],
  noSales: ['No sales in this period', 'Nta gurisha ryabaye muri iki gihe'],
  quantity: ['Quantity', 'Ingano'],
  revenue: ['Revenue', 'Igurishwa'],
  change: ['Change', 'Impinduka'],
  expenseTrends: ['Expense movement', 'Impinduka mu mafaranga y’imikorere'],
  noExpenses: ['No posted expenses', 'Nta mafaranga y’imikorere yanditswe'],
  expenseCategory: ['Category', 'Icyiciro'],
  current: ['Current', 'Ubu'],
  previous: ['Previous', 'Mbere'],
  team: ['Team activity', 'Ibikorwa by’abakozi'],
  noTeam: ['No employee sales', 'Nta gurisha ry’abakozi'],
  employee: ['Employee', 'Umukozi'],
  transactionsShort: ['Transactions', 'Ibikorwa'],
  sales: ['Sales', 'Igurishwa'],
  salesWithoutTax: ['Sales without tax', 'Igurishwa hatarimo umusoro'],
  payments: ['Payment methods', 'Uburyo bwo kwishyura'],
  noPayments: ['No payment data', 'Nta makuru y’ubwishyu'],
  method: ['Method', 'Uburyo'],
  losses: ['Damage, expiry & loss', 'Ibyangiritse, byarengeje igihe n’ibyabuze'],
  noLosses: ['No damage, expiry or loss recorded', 'Nta byangiritse, byarengeje igihe cyangwa byabuze byanditswe'],
  type: ['Type', 'Ubwoko'],
  value: ['Value', 'Agaciro'],
  DAMAGE: ['Damaged', 'Byangiritse'],
  EXPIRED: ['Expired', 'Byarengeje igihe'],
  LOST: ['Lost', 'Byabuze'],

  attached: ['A detailed branded PDF is attached.', 'PDF irambuye kandi iriho ikirango cya business irafatanye.'],
  attachedWithDebts: [
    'A detailed branded PDF is attached with performance, stock, expenses, receivables, payables and team activity.',
    `${pdfHolds}, amadeni y’abakiriya, amadeni ya suppliers n’ibikorwa by’abakozi.`,
  ],
  attachedWithPulse: [
    'A detailed branded PDF is attached with performance, stock, expenses, team activity and Zedarado Rivod insights.',
    `${pdfHolds}, ibikorwa by’abakozi na Zedarado Rivod.`,
  ],
  attachedWithTeam: [
    'A detailed branded PDF is attached with performance, stock, expenses and team activity.',
    `${pdfHolds} n’ibikorwa by’abakozi.`,
  ],
} as const satisfies Record<string, TextPair>

/**
 * Taken from the table, so a new text needs an entry there and nothing here. A removed or renamed
 * key fails type checking wherever it is still asked for, also where the view passes a report's
 * kind as a key.
 */
export type TextKey = keyof typeof texts

/**
 * There is no fallback for an unknown key, as the type rules it out. The texts have no places to
 * fill in: callers put numbers, times and separators around them. `servings`, for example, lowers
 * "Prepared" and adds the count to get "prepared 40". The view binds the language once and hands
 * this on as `say`.
 */
export const reportText = (language: ReportLanguage, key: TextKey) => inLanguage(language, texts[key])

/** An owner may have renamed a method, so it is known by a word in its label; the first that fits. */
const paymentWords: readonly (readonly [RegExp, string])[] = [
  [/cash/i, 'Amafaranga'],
  [/mobile|momo/i, 'Mobile Money'],
  [/card|bank/i, 'Ikarita / Banki'],
  [/customer credit/i, 'Ubwishyu bw’amadeni y’abakiriya'],
  [/other/i, 'Ubundi buryo'],
]

/**
 * The label goes in as it was given for the English side, so an owner's own wording survives
 * there. Only the Kinyarwanda side is replaced, by the first pattern found anywhere in the label,
 * in capitals or not. Their order therefore decides when two fit: "Cash at bank" becomes
 * "Amafaranga", because the cash pattern stands before the one for cards and banks. A narrower
 * pattern has to be placed above a broader one that would also match.
 */
export function paymentLabel(language: ReportLanguage, label: string): string {
  // When no pattern fits, `find` gives undefined and the label itself fills both sides: "Voucher"
  // stays "Voucher" in either language, and an empty label stays empty. The patterns carry no `g`
  // flag, and must not get one: `test` would then remember its position from one call to the next,
  // and the same label could match once and miss the next time.
  return inLanguage(language, [label, paymentWords.find(([word]) => word.test(label))?.[1] ?? label])
}

/** The categories that a business starts with; its own keep their names. */
const expenseNames: ReadonlyMap<string, string> = new Map([
  ['Rent', 'Ubukode'],
  ['Utilities', 'Amafaranga y’ibikorwa remezo'],
  ['Transport', 'Ubwikorezi'],
  ['Salaries / Wages', 'Imishahara'],
  ['Internet', 'Interineti'],
  ['Cleaning', 'Isuku'],
  ['Maintenance', 'Gusana no kubungabunga'],
  ['Packaging', 'Gupfunyika'],
  ['Marketing', 'Kwamamaza'],
  ['Supplier-related expense', 'Amafaranga ajyanye n’abatanga ibicuruzwa'],
  ['Bank / MoMo charges', 'Amafaranga ya Banki / MoMo'],
  ['Staff welfare', 'Imibereho y’abakozi'],
  ['Taxes / Fees', 'Imisoro / Amafaranga ya serivisi'],
  ['Other', 'Ibindi'],
])

/**
 * Unlike a payment label, a category is matched whole and exactly. "Rent" becomes "Ubukode", but
 * "rent" or "Rent " is taken for a name of the business's own and shown unchanged. The keys of the
 * map must therefore stay spelled just as the categories are stored, and changing one silently
 * drops its translation.
 */
export function expenseLabel(language: ReportLanguage, category: string): string {
  // A category that isn't in the map fills both sides of the pair, so "Fuel" reads "Fuel" in
  // either language and no row is left without a name. A Map has no inherited entries, so even a
  // category called "constructor" is simply not found, as it would be in a plain object.
  return inLanguage(language, [category, expenseNames.get(category) ?? category])
}
