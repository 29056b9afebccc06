/*
 * Gathers the business into the single object that a phone starts from. buildMobileBootstrap first
 * holds the stored versions against the constants here, then adds profile, owner, lists, reports,
 * pulse, activity and devices. Missing settings, an unconfirmed owner address or the lack of an
 * active owner stops it with an error. Reading also writes, since records without a global id get
 * one on the way.
 */
import { localDateIso, now, sqlTime, utcDateIso } from '../../db/clock.ts'
import { ensureEntityGlobalIdV24 } from '../../db/globalIds.ts'
import { type Db, get, tx, value } from '../../db/sql.ts'
import { asText } from '../../gateway/input.ts'
import { reportData } from '../../reports/data/record.ts'
import { businessPulseNow } from '../../reports/pulse.ts'
import { reportSettings } from '../../services/mail/record.ts'
import { flag, form, globalId, optional, records, text, textOrNone, time } from './fields.ts'
import { customerCreditLists, masterLists, nameOfUser, supplierLists, tradeLists } from './lists.ts'

/**
 * This and the schema version must equal the numbers stored in business_identity. Raised here
 * alone, they make buildMobileBootstrap refuse.
 */
const MOBILE_SYNC_PROTOCOL_VERSION = 1
const MOBILE_BOOTSTRAP_SCHEMA_VERSION = 1
const MOBILE_BOOTSTRAP_FORMAT = 'Quillmart-Mobile-Bootstrap'

interface MobileIdentity {
  readonly businessId: string
  readonly storeId: string
  readonly dataEpoch: number
  readonly protocolVersion: number
  readonly bootstrapSchemaVersion: number
}

export function mobileIdentity(db: Db): MobileIdentity {
  const identity = get<MobileIdentity>(
    db,
    `SELECT business_id AS businessId, store_id AS storeId, data_epoch AS dataEpoch,
       sync_protocol_version AS protocolVersion, bootstrap_schema_version AS bootstrapSchemaVersion
     FROM business_identity WHERE id = 1`,
  )
  if (!identity) throw new Error('Mobile Access business identity is not initialized')
  return identity
}

/** A phone is linked through the address that the owner confirmed for the reports. */
export function ownerAddress(db: Db) {
  // Blank text becomes null, so callers can test for a missing address or time by truth alone.
  const { report_verified_email, report_verified_at } = reportSettings(db)
  return { verifiedEmail: textOrNone(report_verified_email), verifiedAt: textOrNone(report_verified_at) }
}

function businessProfile(db: Db) {
  // Columns are named one by one: a new setting doesn't reach the phones until it is added here.
  const [business] = records(db, 'business_settings WHERE id = 1', {
    shopName: text('shop_name'),
    language: text('language'),
    currency: text('currency'),
    primaryColor: text('primary_color'),
    secondaryColor: text('secondary_color'),
    backgroundTheme: text('background_theme'),
    businessType: text('business_type'),
    debtsEnabled: flag('debts_enabled'),
    businessLogoDataUrl: optional('business_logo_data_url'),
    contactPhone: optional('contact_phone'),
    contactEmail: optional('contact_email'),
    tin: optional('tin'),
    address: optional('address'),
    updatedAt: optional('updated_at'),
  })
  if (!business) throw new Error('Business settings are not initialized')
  return business
}

function ownerOf(db: Db) {
  const address = ownerAddress(db)
  if (!address.verifiedEmail || !address.verifiedAt)
    throw new Error('Verify the Owner email before preparing Mobile Access')
  // With several active owners, the one with the lowest id is sent.
  const [owner] = records(db, "users t WHERE role = 'owner' AND is_active = 1 ORDER BY t.id LIMIT 1", {
    ownerId: globalId('staff', 't.id'),
    fullName: text('full_name'),
  })
  if (!owner) throw new Error('An active Owner account is required for Mobile Access')
  return { ...owner, ...address }
}

/**
 * Counts calendar days, and Date carries a day below 1 into the month before: 3 March less 5 days
 * is day -2, which is 26 February outside a leap year.
 */
function midnightBefore(days: number): Date {
  const today = now()
  return new Date(today.getFullYear(), today.getMonth(), today.getDate() - days)
}

/** The phone does without today's figures where they can't be worked out. */
function liveReport(db: Db): object[] {
  const day = utcDateIso()
  let payload: object
  try {
    payload = reportData(db, 'daily', day)
  } catch {
    return []
  }
  // Keyed by the UTC day, so a second bootstrap on that day asks for the same key. It stands
  // outside the try, so a failure to get an id does stop the bootstrap.
  const id = ensureEntityGlobalIdV24(db, 'report_snapshot', `live-${day}`)
  return [
    { id, reportType: 'business_update', periodStart: day, periodEnd: day, payload, createdAt: now().toISOString() },
  ]
}

/**
 * An empty summary is sent as an empty object, but one that isn't valid JSON stops the bootstrap.
 */
function closedDays(db: Db): object[] {
  const closing = {
    id: globalId('report_snapshot', 't.id'),
    reportType: text("'daily_closing'"),
    periodStart: text('business_date'),
    periodEnd: text('business_date'),
    payload: form((stored) => JSON.parse(asText(stored) || '{}'))('summary_json'),
    createdAt: time('closed_at'),
  }
  // From 90 days ago up to today there are 91 dates. If each has a closing, the limit drops the
  // oldest.
  const recent = 'business_day_closings t WHERE business_date >= ? ORDER BY business_date DESC LIMIT 90'
  return records(db, recent, closing, localDateIso(midnightBefore(90)))
}

function pulseOf(db: Db, dataEpoch: number) {
  const pulse = businessPulseNow(db)
  const createdAt = now().toISOString()
  // The index runs on from attention into positive and is part of the key: at epoch 2, a first
  // item titled Low stock has the key 2-0-Low stock.
  const items = [...(pulse?.attention ?? []), ...(pulse?.positive ?? [])].map((item, index) => ({
    id: ensureEntityGlobalIdV24(db, 'business_pulse', `${dataEpoch}-${index}-${item.title}`),
    severity: item.severity,
    title: item.title,
    message: item.detail,
    action: textOrNone(item.recommendedActions[0]?.label),
    createdAt,
  }))
  return { asOf: pulse?.asOf || createdAt, headline: pulse?.headline || 'No urgent business exceptions', items }
}

/**
 * PRICE_CHANGE becomes Price Change. Lowering comes first, or capitals inside a word would stay.
 */
function safeActionLabel(action: unknown): string {
  const words = asText(action).replaceAll('_', ' ').toLowerCase()
  return words.replace(/\b\w/g, (letter) => letter.toUpperCase()).slice(0, 120) || 'Activity'
}

function activityFeed(db: Db, cutoff: Date) {
  const entry = {
    id: globalId('activity', 't.id'),
    actorName: nameOfUser('t.user_id'),
    actorRole: optional('(SELECT role FROM users WHERE id = t.user_id)'),
    actionLabel: form(safeActionLabel)('action'),
    entityLabel: optional('entity_type'),
    occurredAt: time('created_at'),
  }
  // NOT INDEXED keeps SQLite off an index on created_at, after which it would have to sort the
  // matches by id to find the newest 250.
  return records(
    db,
    'audit_logs t NOT INDEXED WHERE created_at >= ? ORDER BY t.id DESC LIMIT 250',
    entry,
    sqlTime(cutoff),
  )
}

/**
 * Devices of whatever status are sent, while mobileSyncStatus counts the active ones.
 */
const connectedDevices = (db: Db) =>
  records(db, 'linked_devices ORDER BY registered_at', {
    deviceId: text('device_id'),
    deviceName: text('device_name'),
    platform: text('platform'),
    deviceRole: text('device_role'),
    status: text('status'),
    registeredAt: optional('registered_at'),
    lastSyncAt: optional('last_sync_at'),
  })

/** The business as a phone starts from it. One transaction, or each new global id would flush the disk. */
export function buildMobileBootstrap(db: Db, historyDays: number) {
  // Worked out once, so that the lists share one boundary even if midnight passes meanwhile.
  const cutoff = midnightBefore(historyDays)
  return tx(db, () => {
    const { protocolVersion, bootstrapSchemaVersion, ...identity } = mobileIdentity(db)
    if (protocolVersion !== MOBILE_SYNC_PROTOCOL_VERSION || bootstrapSchemaVersion !== MOBILE_BOOTSTRAP_SCHEMA_VERSION)
      throw new Error('Mobile Sync protocol/schema mismatch')
    // An empty outbox gives checkpoint 0. Read in the same transaction as the lists, the number
    // and the records describe one state.
    return {
      format: MOBILE_BOOTSTRAP_FORMAT,
      schemaVersion: bootstrapSchemaVersion,
      protocolVersion,
      ...identity,
      checkpointSequence: value<number>(db, 'SELECT MAX(sequence) FROM sync_outbox') ?? 0,
      createdAt: now().toISOString(),
      historyDays,
      business: businessProfile(db),
      owner: ownerOf(db),
      ...masterLists(db),
      ...tradeLists(db, cutoff),
      ...customerCreditLists(db, cutoff),
      ...supplierLists(db, cutoff),
      reportSnapshots: [...liveReport(db), ...closedDays(db)],
      businessPulse: pulseOf(db, identity.dataEpoch),
      activityFeed: activityFeed(db, cutoff),
      connectedDevices: connectedDevices(db),
    }
  })
}

export type MobileBootstrap = ReturnType<typeof buildMobileBootstrap>
