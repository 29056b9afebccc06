/*
 * Gathers the day's trading, stock, debt and backup figures into one flat object. The day is fixed
 * once at the start and passed to the helpers that take a range, so their figures cover the same
 * day even if midnight passes meanwhile. Stock, open shifts and recent activity take no range and
 * show the present state. The backup warning is worked out apart and spread into the result, with
 * a date in it only when copies are late.
 */
import { getSettings } from '../business/settings/record.ts'
import { localDateIso, readSqlTime } from '../db/clock.ts'
import { type DayRange, oneDay } from '../db/localDay.ts'
import type { Db } from '../db/sql.ts'
import { customerAccountSummaryV24 } from '../sales/credit/accounts.ts'
import { cashDifferences, lossValue, stockVarianceValue } from '../sales/figures/losses.ts'
import { isLow, isStocked, stockValue } from '../sales/figures/stock.ts'
import { sums } from '../sales/figures/sums.ts'
import { tradingFigures, voidCount } from '../sales/figures/trading.ts'
import { continuityRow, isBackupDue } from '../services/backups/state.ts'
import { reportSettings } from '../services/mail/record.ts'
import { syncEnrollment } from '../sync/state.ts'
import { tenderPaymentSummaryV24 } from '../tenders/billing/payments.ts'
import { auditEntries } from './auditList.ts'
import { salesTrend, staffFigures } from './period/sales.ts'

/** Today so far. */
export function dashboardData(db: Db) {
  const today = oneDay(localDateIso())
  const settings = getSettings(db)
  const trading = tradingFigures(db, today)
  // Overages and shortages are separate positive sums. The cashVariance below is their difference,
  // so 200 over and 500 short show as -300.
  const tills = cashDifferences(db, today)
  // Each expression is summed over the stocked products: '1' counts them all, and a condition
  // counts those for which it holds.
  const stock = sums(
    db,
    { products: '1', low: isLow('p'), out: 'p.stock_quantity <= 0' },
    `products p WHERE ${isStocked('p')}`,
  )
  // customerAccounts is null when debts are switched off or no settings are stored, which keeps
  // that apart from a summary without debts.
  return {
    customerAccounts: settings?.debtsEnabled ? customerAccountSummaryV24(db) : null,
    tenderPayments: tenderPaymentSummaryV24(db),
    sales: trading.netSales,
    grossSales: trading.salesWithTax,
    grossSalesWithTax: trading.salesWithTax,
    salesTax: trading.salesTax,
    refundsTotal: trading.refundsTotal,
    taxRefunds: trading.taxRefunds,
    returns: trading.returns,
    transactions: trading.transactions,
    itemsSold: trading.itemsSold,
    grossProfit: trading.grossProfit,
    cogs: trading.cogs,
    products: stock.products,
    stockValue: stockValue(db),
    lowStock: stock.low,
    outOfStock: stock.out,
    damagedValue: lossValue(db, today, ['DAMAGE']),
    operatingExpenses: trading.operatingExpenses,
    priceVariance: trading.priceVariance,
    openShifts: sums(db, { shifts: '1' }, "shifts WHERE status = 'open'").shifts,
    voids: voidCount(db, today),
    cashVariance: tills.overages - tills.shortages,
    stockVarianceValue: stockVarianceValue(db, today),
    netOperatingProfit: trading.netOperatingProfit,
    performance: bestSellers(db, today),
    activity: latestActivity(db),
    trend: salesTrend(db, today),
    ...backupsElsewhere(db),
  }
}

/**
 * At most one of the two dates is filled, because switched-on mail ends the check before the vault
 * is read.
 */
interface BackupsElsewhere {
  readonly isBackupOn: boolean
  readonly noBackupMailedSince?: string | undefined
  readonly noVaultBackupSince?: string | undefined
}

/** The copies that leave this computer: they stop without a word, for many reasons. Mailed ones suffice. */
function backupsElsewhere(db: Db): BackupsElsewhere {
  const mail = reportSettings(db)
  if (mail.backup_enabled) {
    // Where none has left yet, the days count from the last settings.
    const last = mail.backup_last_success_at ?? mail.updated_at
    return { isBackupOn: true, noBackupMailedSince: lateSince(last, mail.backup_interval_hours) }
  }
  const vault = continuityRow(db)
  const { server_url, revoked_at } = syncEnrollment(db)
  // A connected vault has no address of its own, and stays switched on when the connection is forgotten.
  const hasServer = vault?.endpoint || (server_url && !revoked_at)
  // The vault counts only if it is switched on, has a place to send to and its recovery key was
  // exported. The date of that export also stands in below for a first success that hasn't come
  // yet.
  if (!vault?.enabled || !vault.recovery_key_exported_at || !hasServer) return { isBackupOn: false }
  const last = vault.last_success_at ?? vault.recovery_key_exported_at
  return { isBackupOn: true, noVaultBackupSince: lateSince(last, vault.interval_hours) }
}

/** An evening without internet is no alarm, nor is a weekend. */
const PATIENCE_HOURS = 3 * 24

/**
 * Returns a local date, or undefined while there is still time. With an interval of 24 hours,
 * isBackupDue is asked about 24 + 72 = 96 hours.
 */
function lateSince(last: string, intervalHours: number): string | undefined {
  return isBackupDue(last, intervalHours + PATIENCE_HOURS) ? localDateIso(readSqlTime(last)) : undefined
}

function bestSellers(db: Db, today: DayRange) {
  // Takes the first ten in the order of staffFigures. The named fields are picked out only to be
  // dropped.
  return staffFigures(db, today)
    .slice(0, 10)
    .map(({ role, isActive, returns, cashOverage, ...shown }) => shown)
}

function latestActivity(db: Db) {
  // The empty search binds no search parameters, but routine backup failures are still left out.
  return auditEntries(db, { search: '', pageSize: 10, offset: 0 }).map(({ id, entityId, ...shown }) => shown)
}
