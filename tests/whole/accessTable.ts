/**
 * Every operation of the bridge, under what is asked of its caller, in the order of asking: the roles (Owner,
 * Salesperson, Housekeeper) or a tender right, then the switches. Written by hand: it must not follow the code.
 */
const table: Record<string, Record<string, string>> = {
  bootstrap: { anybody: 'get' },
  workspace: { anybody: 'list beginFirst create switch' },
  join: { anybody: 'onlinePreview onlineComplete' },
  setup: { anybody: 'createOwner' },
  auth: { anybody: 'login accessHelp exportAccessRecovery importAccessRecovery', OSH: 'logout' },
  users: {
    O: `prepareSharedAccess refreshSharedAccess publishDirectory list create update resetPassword
      setActive`,
  },
  system: { O: 'appInfo databaseInfo' },
  settings: { OSH: 'get', O: 'update', 'O password': 'resetBusiness' },
  trading: { OSH: 'currencies', O: 'configureCurrencies' },
  payments: { OSH: 'list', O: 'update' },
  taxPolicy: {
    OH: 'groups assignments',
    OSH: 'myPermissions effective',
    O: 'delegations',
    'O localTax': 'delegate saveGroup reverseBulk',
    OS: 'previewCart',
    'OH taxOfProducts localTax': 'assign',
    'OH taxInBulk localTax': 'previewBulk applyBulk',
  },
  customers: { OS: 'list', O: 'create update setActive' },
  categories: { OH: 'list create', O: 'update setActive deleteUnused' },
  subcategories: { OH: 'list create', O: 'update setActive' },
  products: {
    OH: 'list create receipts unitConversions selectCsv importCsv',
    O: 'update setActive deleteUnused saveUnitConversion disableUnitConversion',
  },
  catalog: { OS: 'listSellable' },
  menu: { 'O menu': 'list create update setActive getRecipe setRecipe' },
  preparedMenu: { 'OS menu': 'produce get save submit', 'O menu': 'reopen list' },
  pricing: { O: 'update history' },
  inventory: { OH: 'adjust movements' },
  suppliers: { O: 'list create update setActive deleteUnused receipts', OH: 'allActive' },
  payables: { 'OH debts': 'list get recordPayment' },
  sales: { OS: 'complete', O: 'list get' },
  orders: { 'OS menu': 'list get create update updateStationStatus markServed recordTicketPrint cancel' },
  credit: {
    'OS debts': `accounts account collectAccount exportInvoice exportStatement exportCollectionReceipt list
      get recordPayment`,
    'O debts': 'accountsSummary',
  },
  control: {
    OS: `activeShift openShift cashMovement closeShift listShifts saleLookup previewReturn returnSale
      recordReprint`,
    O: `approveShift cancelStockCount restartStockCount reconcileStockCount closingPreview closeDay
      exportClosing lossSummary`,
    'O password': 'voidSale',
    OH: `createStockCount listStockCounts getStockCount updateStockCountItem submitStockCount
      createReceipt listReceipts`,
  },
  staffOperating: { O: 'policy savePolicy decide', OSH: 'options history', SH: 'createCategory record finalize' },
  purchasingAdvances: { OSH: 'list reconcile', O: 'issue' },
  finance: {
    O: `categories allCategories createCategory updateCategory setCategoryActive deleteCategory
      createExpense updateExpense revisions listExpenses summary`,
    'O password': 'voidExpense',
  },
  audit: { O: 'list' },
  dashboard: { O: 'get' },
  intelligence: { O: 'dismiss' },
  reports: { O: 'get exportCsv exportExcel exportPdf' },
  online: {
    O: `status importProvisioning setPolicy sendVerification confirmVerification sendTestReport
      sendReportNow sendPeriodReport pulse backupNow`,
    OSH: 'sendReportToOwner',
  },
  continuity: {
    O: `status importEnrollment exportRecoveryKey importRecoveryKey setPolicy backupNow listBackups`,
    'O password': 'restore',
  },
  backup: { O: 'create openFolder list setRetention', 'O password': 'restore delete restoreFile' },
  tenderPolicy: { OSH: 'get', O: 'save' },
  documentIntake: { intake: 'extract' },
  tenders: {
    'draft tenders': 'customers beginRevision saveLine setStatus importRequirements document',
    'source tenders': `suppliers purchaseRequirements supplierQuote reserve releaseReservations dispatch
      deliveryStatus transitLoss`,
    OSH: 'taxProfiles',
    O: 'saveTaxProfile',
    'view tenders': 'list get dashboard exportOriginal',
    'draft newTenders': 'create',
    'financial tenders': 'invoice collection',
    'O tenders': 'correctInvoice',
    'cost tenders': 'cost',
    'view tenders price': 'exportPdf exportDocument',
  },
  quotations: {
    'OS quotations': 'list get updateDraft transition exportPdf exportDocument exportOriginal',
    'OS newQuotations': 'createCustomer create',
  },
  customerOrders: {
    'view tenders': 'list get sourcing returns links exportOriginal',
    'captureCustomerPo tenders': 'sources create',
    'O tenders': `amend cancel assignSourcing billingSummary creditInvoice refundInvoice eligibleSales
      linkSale`,
    'source tenders': `updateSourcing linkReceipt recordReturn returnAction dispatchWarehouse recordAcceptance
      allocateDelivery`,
    'financial tenders': 'billing issueInvoice collectInvoice linkInvoice exportPdf exportDocument',
  },
  syncV201: {
    O: `status syncNow forgetLocal enroll accountEnroll enrollmentBranches accountBranches devices
      setupOwnerCloudAccount updateCloudSharing reviewConfiguration acceptConfiguration
      publishConfiguration resolveBusinessName ownerRequests approveOwnerRequest masterConflict
      resolveMasterConflictUseRemote`,
  },
  recoveryV24: { O: 'status', 'O password': 'claim resume' },
  transfers: { OH: 'branches list create dispatch receive cancel linkItem' },
  mobile: { O: 'status exportBootstrapUat' },
}

/**
 * Turns the table into one flat entry per operation. The method lists are split at any run of
 * white space, so a long list may go over several lines, but it must not begin or end with white
 * space, or an empty method name comes out. The key of a rule is split at single spaces: "OH
 * taxOfProducts localTax" with "assign" under taxPolicy becomes the name "taxPolicy.assign" with
 * needs ["OH", "taxOfProducts", "localTax"]. The role, right or "anybody" has to stay first in the
 * key, because badInput.test.ts picks the token by needs[0]. A method written under two rules
 * would give two entries.
 */
export const accessTable = Object.entries(table).flatMap(([group, rules]) =>
  Object.entries(rules).flatMap(([rule, methods]) =>
    methods.split(/\s+/).map((method) => ({ group, method, name: `${group}.${method}`, needs: rule.split(' ') })),
  ),
)
