/*
 * Keeps which currencies a business works with. The catalogue table holds name, symbol and
 * decimals by code, and a second table holds the enabled and base flags. The owner's request goes
 * through configureCurrencies, which wraps the configuration, the settings row and the audit entry
 * in one transaction. Lookups by code differ in strictness: some accept a code that is merely
 * catalogued, others only an enabled one, and they throw when nothing matches. A supplier's
 * preferred currency is stored apart and must be enabled when it is set.
 */
import { sqlTime } from '../../db/clock.ts'
import { all, type Db, get, run, tx, update, value } from '../../db/sql.ts'
import { audit } from '../../gateway/audit.ts'
import { asNumber, asText } from '../../gateway/input.ts'
import { operation, type Request, type Untrusted } from '../../gateway/operation.ts'
import { checkPrecision, normalizeCurrencyCodeV24 } from '../../shared/money.ts'

export interface BusinessCurrency {
  readonly code: string
  readonly name: string
  readonly symbol: string
  /** How many decimals its amounts have. */
  readonly decimalPrecision: number
  /**
   * False both for a currency switched off and for one that was never chosen.
   */
  readonly isEnabled: boolean
  readonly isBase: boolean
  /** Nothing for a currency that the business never chose. */
  readonly updatedAt: string | null
}

interface CurrencyConfigurationResult {
  readonly baseCurrency: string
  readonly enabledCurrencies: readonly string[]
  readonly currencies: readonly BusinessCurrency[]
}

interface CurrencyChoice {
  readonly code: string
  readonly name?: string
  readonly symbol?: string
  readonly decimalPrecision?: number
}

/** Every known currency: the base first, then the others that the business works with, then the rest. */
export function businessCurrenciesV24(db: Db): BusinessCurrency[] {
  // The left join keeps catalogue rows without a business row; COALESCE gives those 0 for both
  // flags, so they sort last. The flags come back from the database as 0 or 1 and become booleans
  // here.
  return all<Omit<BusinessCurrency, 'isEnabled' | 'isBase'> & { isEnabled: 0 | 1; isBase: 0 | 1 }>(
    db,
    `SELECT c.code, c.name, c.symbol, c.decimal_precision AS decimalPrecision,
       COALESCE(b.is_enabled, 0) AS isEnabled, COALESCE(b.is_base, 0) AS isBase, b.updated_at AS updatedAt
     FROM currency_catalog c LEFT JOIN business_currencies b ON b.currency_code = c.code
     ORDER BY isBase DESC, isEnabled DESC, c.code`,
  ).map((row) => ({ ...row, isEnabled: row.isEnabled === 1, isBase: row.isBase === 1 }))
}

export type CurrencyUnit = Pick<BusinessCurrency, 'code' | 'decimalPrecision'>

/**
 * Unfinished on purpose: callers append their own WHERE. The inner join finds a currency only if
 * it has a row in both tables.
 */
const chosenCurrency = `SELECT c.code, c.decimal_precision AS decimalPrecision
  FROM business_currencies b JOIN currency_catalog c ON c.code = b.currency_code`

/** The currency of the business's own books. */
export function baseCurrency(db: Db, refusal = 'Business base currency is not configured'): CurrencyUnit {
  const base = get<CurrencyUnit>(db, `${chosenCurrency} WHERE b.is_base = 1`)
  if (!base) throw new Error(refusal)
  return base
}

/** A currency that the business works with; new amounts may be in no other. */
export function enabledCurrency(db: Db, code: string, refusal = `Currency ${code} is not enabled`): CurrencyUnit {
  const currency = get<CurrencyUnit>(db, `${chosenCurrency} WHERE b.is_enabled = 1 AND c.code = ?`, code)
  if (!currency) throw new Error(refusal)
  return currency
}

/**
 * Looks in the catalogue alone, so a disabled currency is found too. That suits a conversion that
 * records nothing; code that records new amounts goes through enabledCurrency.
 */
export function knownCurrency(db: Db, code: string): CurrencyUnit {
  const currency = get<CurrencyUnit>(
    db,
    'SELECT code, decimal_precision AS decimalPrecision FROM currency_catalog WHERE code = ?',
    code,
  )
  if (!currency) throw new Error(`Currency ${code} is not configured`)
  return currency
}

/** Sets the currencies that the business works with. One left out is disabled, and everything written in it stays. */
export function configureBusinessCurrenciesV24(
  db: Db,
  input: {
    readonly baseCurrency: unknown
    /**
     * When missing, the base is the only currency left enabled.
     */
    readonly enabledCurrencies?: readonly Untrusted<CurrencyChoice>[]
    readonly updatedBy?: number | null
  },
): CurrencyConfigurationResult {
  const base = normalizeCurrencyCodeV24(input.baseCurrency)
  // Keyed by normalized code, so a currency listed twice is written once, with the details of its
  // last entry. Everything is read and checked here, before the transaction, so a bad code or
  // precision stops the call with no row changed.
  const chosen = new Map<string, ReturnType<typeof describe>>()
  for (const choice of input.enabledCurrencies ?? []) {
    const code = normalizeCurrencyCodeV24(choice?.code)
    chosen.set(code, describe(db, code, choice))
  }
  // The base is enabled even if the list omits it. The empty description keeps what the catalogue
  // has.
  if (!chosen.has(base)) chosen.set(base, describe(db, base, {}))

  const at = sqlTime()
  const by = input.updatedBy
  tx(db, () => {
    // Clears both flags on every row first; the loop then switches the chosen ones back on.
    // Without this the former base would stay marked beside the new one. Rows left out also get
    // the new time and user.
    run(db, 'UPDATE business_currencies SET is_base = 0, is_enabled = 0, updated_at = ?, updated_by = ?', at, by)
    for (const [code, { name, symbol, precision }] of chosen) {
      // On conflict created_at is left alone, so a known currency keeps its first date while its
      // name, symbol and decimals are replaced.
      run(
        db,
        `INSERT INTO currency_catalog (code, name, symbol, decimal_precision, created_at) VALUES (?, ?, ?, ?, ?)
         ON CONFLICT (code) DO UPDATE
           SET name = excluded.name, symbol = excluded.symbol, decimal_precision = excluded.decimal_precision`,
        code,
        name,
        symbol,
        precision,
        at,
      )
      // Enabled is a fixed 1 because the loop visits chosen currencies only; the base flag is true
      // for a single code.
      run(
        db,
        `INSERT INTO business_currencies (currency_code, is_enabled, is_base, updated_at, updated_by)
           VALUES (?, 1, ?, ?, ?)
         ON CONFLICT (currency_code) DO UPDATE
           SET is_enabled = 1, is_base = excluded.is_base, updated_at = excluded.updated_at,
             updated_by = excluded.updated_by`,
        code,
        code === base,
        at,
        by,
      )
    }
  })
  // The codes come in the order first given, with the base last if it had to be added. The full
  // list is read again after the writes, so it shows the new flags.
  return { baseCurrency: base, enabledCurrencies: [...chosen.keys()], currencies: businessCurrenciesV24(db) }
}

/** What was not given stays as the catalogue has it; a new currency is called by its code. */
function describe(db: Db, code: string, given: Untrusted<CurrencyChoice>) {
  const known = get<{ name: string; symbol: string; precision: number }>(
    db,
    'SELECT name, symbol, decimal_precision AS precision FROM currency_catalog WHERE code = ?',
    code,
  )
  // Uses ?? so that a given 0 counts: 0 against a catalogued 2 gives 0. With neither given nor
  // known, the precision is 2.
  const precision = asNumber(given.decimalPrecision ?? known?.precision ?? 2)
  checkPrecision(precision)
  // Here || is used instead, so an empty name or symbol falls back to the catalogue and then to
  // the code.
  return {
    name: (asText(given.name) || known?.name || '').trim() || code,
    symbol: (asText(given.symbol) || known?.symbol || '').trim() || code,
    precision,
  }
}

function configureCurrencies(
  { db, session }: Request,
  input: Untrusted<{ baseCurrency: string; enabledCurrencies: readonly CurrencyChoice[] }>,
): CurrencyConfigurationResult {
  // The settings row repeats the base currency, so it has to change together with the flags.
  return tx(db, () => {
    // An enabledCurrencies that is not an array counts as an empty list.
    const result = configureBusinessCurrenciesV24(db, {
      baseCurrency: input.baseCurrency,
      enabledCurrencies: Array.isArray(input.enabledCurrencies) ? input.enabledCurrencies : [],
      updatedBy: session.userId,
    })
    update(db, 'business_settings', 1, {
      currency: result.baseCurrency,
      updated_by: session.userId,
      updated_at: sqlTime(),
    })
    audit(db, {
      user: session.userId,
      action: 'BUSINESS_CURRENCIES_UPDATED',
      type: 'business_currency',
      id: result.baseCurrency,
      details: { baseCurrency: result.baseCurrency, enabledCurrencies: result.enabledCurrencies },
    })
    return result
  })
}

/** The currency that the delivery screen offers first for a supplier. */
export function setSupplierPreferredCurrencyV24(
  db: Db,
  supplierId: number,
  currency: unknown,
  updatedBy: number | null,
): string {
  const code = normalizeCurrencyCodeV24(currency)
  if (!value(db, 'SELECT 1 FROM suppliers WHERE id = ?', supplierId)) throw new Error('Supplier not found')
  // Called for its refusal; the returned unit is not needed.
  enabledCurrency(db, code)
  // A supplier has one preference, so a second choice overwrites the first.
  run(
    db,
    `INSERT INTO supplier_currency_preferences (supplier_id, currency_code, updated_at, updated_by) VALUES (?, ?, ?, ?)
     ON CONFLICT (supplier_id) DO UPDATE
       SET currency_code = excluded.currency_code, updated_at = excluded.updated_at, updated_by = excluded.updated_by`,
    supplierId,
    code,
    sqlTime(),
    updatedBy,
  )
  return code
}

/**
 * A supplier without a preference is no error: the delete then matches no row.
 */
export function clearSupplierPreferredCurrencyV24(db: Db, supplierId: number): void {
  run(db, 'DELETE FROM supplier_currency_preferences WHERE supplier_id = ?', supplierId)
}

/**
 * Three roles may read the list, but only the owner may change it.
 */
export const trading = {
  currencies: operation({ roles: ['owner', 'housekeeper', 'salesperson'] }, ({ db }) => businessCurrenciesV24(db)),
  configureCurrencies: operation({ roles: ['owner'] }, configureCurrencies),
}
