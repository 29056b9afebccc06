/*
 * Keeps the closing count of batch-prepared food: one report per business day, with a line for
 * each counted item. A report goes from new to draft at its first save, from draft to submitted,
 * and back to draft when the owner reopens it. Saving combines the system's own figures with what
 * the person counted and stores both; submitting totals those stored lines without working the
 * figures out again. Viewing a day, in contrast, takes fresh figures and lays the stored count
 * over them. Each change of a report checks its status and writes its audit entry within the same
 * transaction.
 */
import { menuMode } from '../../business/settings/guards.ts'
import { localDateIso, sqlTime } from '../../db/clock.ts'
import { all, type Db, get, insert, tx, update } from '../../db/sql.ts'
import { audit } from '../../gateway/audit.ts'
import { asText, idOf, oneOf, optionalText, quantityForUnit, reportRange, safeText } from '../../gateway/input.ts'
import { type Access, operation, type Request, type Untrusted } from '../../gateway/operation.ts'
import {
  type CountedServings,
  closingTotals,
  countVariance,
  type PreparedMenuDisposition,
  preparedMenuDispositions,
  remainingSince,
} from '../../shared/preparedFood.ts'
import { batchesOf, produceBatch, readBusinessDate } from './batches.ts'
import { type BatchFigures, batchFigures } from './batchFigures.ts'
import { activeMenuItem } from './items.ts'

/** The count of prepared food at the end of a day. Once it is submitted, only the owner can open it again. */
interface Report {
  readonly id: number
  /**
   * The state without a saved report, 'new', isn't stored; getDay makes it up for its answer.
   */
  readonly status: 'draft' | 'submitted'
  readonly notes: string | null
  readonly startedBy: string
  readonly submittedBy: string | null
  readonly submittedAt: string | null
  /**
   * Stays after the report is submitted again, since submitting doesn't touch it.
   */
  readonly reopenReason: string | null
}

/**
 * Holds the system's figures as they stood at the save, beside what was counted. Later sales or
 * batches don't alter a stored line.
 */
interface ReportLine extends CountedServings {
  readonly menuItemId: number
  readonly name: string
  readonly unit: string
  readonly expectedRemaining: number
  readonly varianceQuantity: number
  readonly disposition: PreparedMenuDisposition
  readonly wasteReason: string | null
  readonly note: string | null
}

/**
 * The subject type that the audit entries for saving, submitting and reopening share.
 */
const type = 'prepared_menu_report'

/**
 * The aliases have to match the fields of ReportLine, as rows are used without further mapping. A
 * query that includes this text must name the lines table `l`.
 */
const lineColumns = `l.menu_item_id AS menuItemId, l.menu_item_name AS name, l.unit_snapshot AS unit,
  l.carried_in_quantity AS carriedInQuantity, l.prepared_quantity AS preparedQuantity, l.sold_quantity AS soldQuantity,
  l.expected_remaining AS expectedRemaining, l.physical_remaining AS physicalRemaining,
  l.waste_quantity AS wasteQuantity, l.variance_quantity AS varianceQuantity, l.disposition,
  l.waste_reason AS wasteReason, l.note`

/**
 * The submitter is joined with LEFT JOIN because a draft has none; an inner join would hide
 * drafts, and a save would then try to start a second report for the day.
 */
function reportOf(db: Db, businessDate: string): Report | undefined {
  return get<Report>(
    db,
    `SELECT r.id, r.status, r.notes, starter.full_name AS startedBy, submitter.full_name AS submittedBy,
       r.submitted_at AS submittedAt, r.reopen_reason AS reopenReason
     FROM prepared_menu_reports r
     JOIN users starter ON starter.id = r.started_by
     LEFT JOIN users submitter ON submitter.id = r.submitted_by
     WHERE r.business_date = ?`,
    businessDate,
  )
}

function savedLines(db: Db, reportId: number): ReportLine[] {
  return all<ReportLine>(db, `SELECT ${lineColumns} FROM prepared_menu_report_lines l WHERE l.report_id = ?`, reportId)
}

/**
 * Renames the batch figures to the fields of a report line. What is available by the system's
 * reckoning is what the count is expected to find.
 */
function systemFigures({ carried, prepared, sold, available }: BatchFigures) {
  return { carriedInQuantity: carried, preparedQuantity: prepared, soldQuantity: sold, expectedRemaining: available }
}

/**
 * A line for every item that is prepared in batches: the day's figures as they are now, and what its count has left. Until
 * it is counted, its leftovers get what was chosen for them at the last count.
 */
function getDay({ db }: Request, input: Untrusted<{ date?: string }>) {
  const businessDate = readBusinessDate(input.date)
  const report = reportOf(db, businessDate)
  // Without a report the map is built from undefined, which gives an empty map, so each item below
  // is treated as uncounted.
  const saved = new Map(report && savedLines(db, report.id).map((line) => [line.menuItemId, line]))
  const figuresOf = batchFigures(db, businessDate, 'ordered')
  // The inner query looks at days strictly before this one, so the choice offered doesn't come
  // from the report being shown. It takes drafts into account as well as submitted reports. Items
  // that are archived or made to order get no line here, even if the day's report has one stored.
  const items = all<{ id: number; name: string; unit: string; lastDisposition: PreparedMenuDisposition | null }>(
    db,
    `SELECT id, name, unit, (
       SELECT l.disposition FROM prepared_menu_reports r
       JOIN prepared_menu_report_lines l ON l.report_id = r.id AND l.menu_item_id = products.id
       WHERE r.business_date < ? ORDER BY r.business_date DESC LIMIT 1
     ) AS lastDisposition
     FROM products WHERE item_type = 'menu' AND is_active = 1 AND menu_production_mode = 'batch_prepared'
     ORDER BY name COLLATE NOCASE`,
    businessDate,
  )
  // An uncounted item shows 0 left, which isn't a finding that nothing remains. The disposition is
  // taken from this day's line, else from the latest earlier one, else 'expires_today'.
  const lines = items.map(({ id, name, unit, lastDisposition }) => {
    const counted = saved.get(id)
    const figures = figuresOf(id)
    return {
      menuItemId: id,
      name,
      unit: unit || 'serving',
      productionMode: 'batch_prepared' as const,
      ...systemFigures(figures),
      physicalRemaining: counted ? remainingSince(counted, figures) : 0,
      wasteQuantity: counted?.wasteQuantity ?? 0,
      varianceQuantity: counted?.varianceQuantity ?? 0,
      disposition: counted?.disposition ?? lastDisposition ?? 'expires_today',
      wasteReason: counted?.wasteReason ?? '',
      note: counted?.note ?? '',
    }
  })
  // A day without a report still gets a full answer: status 'new', a null id and empty texts in
  // place of missing values.
  return {
    businessDate,
    status: report?.status ?? ('new' as const),
    reportId: report?.id ?? null,
    notes: report?.notes ?? '',
    startedBy: report?.startedBy ?? '—',
    submittedBy: report?.submittedBy ?? '',
    submittedAt: report?.submittedAt ?? '',
    reopenReason: report?.reopenReason ?? '',
    lines,
    productions: batchesOf(db, businessDate),
  }
}

interface CountInput {
  readonly menuItemId: number
  readonly physicalRemaining?: number
  readonly wasteQuantity?: number
  readonly disposition?: PreparedMenuDisposition
  readonly wasteReason?: string
  readonly note?: string
}

/**
 * A missing or null quantity is read as 0, so a line may leave out its waste.
 */
const servings = (given: unknown, name: string) => quantityForUnit(given ?? 0, 'serving', name, true)

/**
 * Takes from the request the count, the waste, the disposition and the remarks; name, unit and the
 * system's figures come from the database. The item is checked again because it may have been
 * archived or changed to made to order since the person opened the day.
 */
function readLine(db: Db, figuresOf: (menuItemId: number) => BatchFigures, input: Untrusted<CountInput>): ReportLine {
  const item = activeMenuItem(db, input.menuItemId, 'A menu item in this report is no longer active')
  if (item.productionMode !== 'batch_prepared')
    throw new Error(`${item.name} is no longer configured as batch-prepared`)
  const counted = {
    ...systemFigures(figuresOf(item.id)),
    physicalRemaining: servings(input.physicalRemaining, 'Physical remaining'),
    wasteQuantity: servings(input.wasteQuantity, 'Waste quantity'),
  }
  // The variance is worked out here from the same figures that are stored with it, so a line
  // agrees with itself.
  return {
    menuItemId: item.id,
    name: item.name,
    unit: item.unit || 'serving',
    ...counted,
    varianceQuantity: countVariance(counted),
    disposition: oneOf(preparedMenuDispositions, input.disposition, 'expires_today'),
    wasteReason: optionalText(input.wasteReason, 200),
    note: optionalText(input.note, 300),
  }
}

/**
 * Adds the item's line or overwrites the one it has, so saving a draft repeatedly doesn't pile up
 * lines. If a request names an item twice, the later line wins.
 */
function writeLine(db: Db, reportId: number, line: ReportLine, userId: number): void {
  const row = {
    menu_item_name: line.name,
    unit_snapshot: line.unit,
    carried_in_quantity: line.carriedInQuantity,
    prepared_quantity: line.preparedQuantity,
    sold_quantity: line.soldQuantity,
    expected_remaining: line.expectedRemaining,
    physical_remaining: line.physicalRemaining,
    waste_quantity: line.wasteQuantity,
    variance_quantity: line.varianceQuantity,
    disposition: line.disposition,
    waste_reason: line.wasteReason,
    note: line.note,
    updated_by: userId,
    updated_at: sqlTime(),
  }
  // Report and item together identify a line. Both are left out of `row`, because an update
  // doesn't change them.
  const known = get<{ id: number }>(
    db,
    'SELECT id FROM prepared_menu_report_lines WHERE report_id = ? AND menu_item_id = ?',
    reportId,
    line.menuItemId,
  )
  if (known) update(db, 'prepared_menu_report_lines', known.id, row)
  else insert(db, 'prepared_menu_report_lines', { report_id: reportId, menu_item_id: line.menuItemId, ...row })
}

/** Lines that the request doesn't name stay as they are. */
function saveReport(
  { db, session }: Request,
  input: Untrusted<{ businessDate?: string; notes?: string; lines: readonly CountInput[] }>,
) {
  const businessDate = readBusinessDate(input.businessDate)
  // The owner may save a count for another day, too.
  if (session.role === 'salesperson' && businessDate !== localDateIso())
    throw new Error('Salespersons can only report the current business day')
  return tx(db, () => {
    // Read inside the transaction, so that the status that permits the save belongs to the same
    // unit of work as the writes.
    const report = reportOf(db, businessDate)
    if (report?.status === 'submitted')
      throw new Error('This prepared-menu report is already submitted. Ask the Owner to reopen it for correction.')
    if (!Array.isArray(input.lines) || input.lines.length === 0)
      throw new Error(
        'No batch-prepared menu items are configured. Set Cupcake, Chapati, Mandazi or another prepared item to “Prepared in batches” in Menu settings first.',
      )
    const notes = optionalText(input.notes, 500)
    const figuresOf = batchFigures(db, businessDate, 'ordered')
    // All lines are read and checked before the first write, so one bad line refuses the whole
    // save. A null entry is treated as an empty line, which then has no item to find.
    const lines = input.lines.map((line) => readLine(db, figuresOf, line ?? {}))
    const time = sqlTime()
    // The first save creates the report and fixes who started it; later ones reuse its id. The
    // update that follows sets the notes in both cases, replacing the earlier ones.
    const id =
      report?.id ??
      insert(db, 'prepared_menu_reports', { business_date: businessDate, started_by: session.userId, created_at: time })
    update(db, 'prepared_menu_reports', id, { notes, updated_at: time })
    for (const line of lines) writeLine(db, id, line, session.userId)
    const details = { businessDate, lines: lines.length }
    audit(db, { user: session.userId, action: 'PREPARED_MENU_REPORT_SAVED', type, id, details })
    return { ok: true, id, lines }
  })
}

/** Submits the figures of the last save: they are what the person saw when counting. */
function submitReport({ db, session }: Request, input: Untrusted<{ businessDate?: string }>) {
  // Unlike saving, this doesn't check the form of the date: a text that matches no report ends in
  // the request to save first.
  const businessDate = asText(input.businessDate) || localDateIso()
  if (session.role === 'salesperson' && businessDate !== localDateIso())
    throw new Error('Salespersons can only submit the current business day')
  return tx(db, () => {
    const report = reportOf(db, businessDate)
    if (!report) throw new Error('Save the prepared-menu report before submitting it')
    if (report.status === 'submitted') throw new Error('This prepared-menu report is already submitted')
    const { id } = report
    // Every stored line counts, including lines from earlier saves of the draft that the last one
    // didn't name.
    const lines = savedLines(db, id)
    if (lines.length === 0) throw new Error('The prepared-menu report has no lines')
    const time = sqlTime()
    // From here on saveReport refuses the day, until reopenReport sets the status back to draft.
    update(db, 'prepared_menu_reports', id, {
      status: 'submitted',
      submitted_by: session.userId,
      submitted_at: time,
      updated_at: time,
    })
    // The totals go both to the audit entry and to the caller; the list of the most wasted items
    // goes to the audit entry alone.
    const totals = { businessDate, ...closingTotals(lines) }
    const details = { ...totals, topWaste: mostWasted(lines) }
    audit(db, { user: session.userId, action: 'PREPARED_MENU_REPORT_SUBMITTED', type, id, details })
    return { ok: true, id, ...totals }
  })
}

/**
 * Waste of 3, 0 and 5 gives the items with 5 and 3: zeros are dropped and at most eight entries
 * stay. The sort works on a new array, so the caller's lines keep their order.
 */
function mostWasted(lines: readonly ReportLine[]): { name: string; waste: number }[] {
  return lines
    .map(({ name, wasteQuantity }) => ({ name, waste: wasteQuantity }))
    .filter(({ waste }) => waste > 0)
    .sort((one, other) => other.waste - one.waste)
    .slice(0, 8)
}

/** Until it is submitted again, the report carries nothing into the next day. */
function reopenReport({ db, session }: Request, input: Untrusted<{ reportId: number; reason: string }>): { ok: true } {
  const reason = safeText(input.reason, 'Reopen reason', 300)
  const id = idOf(input.reportId)
  return tx(db, () => {
    const report = get<{ businessDate: string; status: Report['status'] }>(
      db,
      'SELECT business_date AS businessDate, status FROM prepared_menu_reports WHERE id = ?',
      id,
    )
    if (!report) throw new Error('Prepared-menu report not found')
    if (report.status !== 'submitted') throw new Error('Only a submitted report can be reopened')
    // Submitter and time are cleared, so the draft doesn't look submitted. The stored lines stay
    // and can be corrected one by one.
    update(db, 'prepared_menu_reports', id, {
      status: 'draft',
      reopened_by: session.userId,
      reopen_reason: reason,
      submitted_by: null,
      submitted_at: null,
      updated_at: sqlTime(),
    })
    const details = { businessDate: report.businessDate, reason }
    audit(db, { user: session.userId, action: 'PREPARED_MENU_REPORT_REOPENED', type, id, details })
    return { ok: true }
  })
}

/**
 * A report line with the data of its report repeated on it, so that each row can stand alone in a
 * list.
 */
type ListedLine = ReportLine &
  Pick<Report, 'status' | 'submittedAt' | 'submittedBy'> & { readonly reportId: number; readonly businessDate: string }

/**
 * Both ends of the range are included, and drafts are listed beside submitted reports. A report
 * without lines doesn't appear, as each row stands for a line.
 */
function listLines({ db }: Request, input: Untrusted<{ from?: string; to?: string }>): ListedLine[] {
  const { from, to } = reportRange(input)
  return all<ListedLine>(
    db,
    `SELECT r.id AS reportId, r.business_date AS businessDate, r.status, r.submitted_at AS submittedAt,
       u.full_name AS submittedBy, ${lineColumns}
     FROM prepared_menu_reports r
     JOIN prepared_menu_report_lines l ON l.report_id = r.id
     LEFT JOIN users u ON u.id = r.submitted_by
     WHERE r.business_date BETWEEN ? AND ?
     ORDER BY r.business_date DESC, l.menu_item_name COLLATE NOCASE`,
    from,
    to,
  )
}

/**
 * The roles decide who may call an operation. Which day a salesperson may save or submit is
 * checked in the functions themselves.
 */
const staff: Access = { roles: ['owner', 'salesperson'], checks: [menuMode] }
const owner: Access = { roles: ['owner'], checks: [menuMode] }

export const preparedMenu = {
  produce: operation(staff, produceBatch),
  get: operation(staff, getDay),
  save: operation(staff, saveReport),
  submit: operation(staff, submitReport),
  reopen: operation(owner, reopenReport),
  list: operation(owner, listLines),
}
