/*
 * Tells the page what it needs for its first screen and carries out the one-time setup of a
 * business. The bootstrap answer is put together from the open database and the list of
 * workspaces. createOwner reads the whole form first and only then opens a transaction, so a
 * refused field leaves the database as it was. Both sides take a row in users as the sign that
 * setup is done, and both treat a pending staff join as a state of its own.
 */
import { dropStrayRecipient } from '../auth/managed/state.ts'
import { hashPassword } from '../auth/passwords.ts'
import { readSetting, type SettingsField } from '../business/settings/fields.ts'
import { type BusinessSettings, defaultWorkspaceSections, getSettings } from '../business/settings/record.ts'
import { pendingStaffBusinessJoinV24 } from '../connected/staff/joinProgress.ts'
import { sqlTime } from '../db/clock.ts'
import { installationIdentity } from '../db/identity.ts'
import { type Db, get, insert, run, tx } from '../db/sql.ts'
import { audit } from '../gateway/audit.ts'
import { isColour, safeText, safeUsername } from '../gateway/input.ts'
import { type OpenRequest, openOperation, type Untrusted } from '../gateway/operation.ts'
import { describeWorkspaces, type WorkspaceSummary } from './workspaces.ts'

/** What the page must know to choose its first screen. */
interface BootstrapPayload {
  /**
   * Also true while a staff join is pending, even when users exist already.
   */
  readonly needsSetup: boolean
  /** Another one after a recovery, which puts another database in the place of the one that was open. */
  readonly deviceId: string
  readonly settings: BusinessSettings | null
  /**
   * The open workspace. Its mode can differ from the one in the list below, because startState
   * replaces it for an only and empty workspace.
   */
  readonly workspace: WorkspaceSummary
  readonly workspaces: readonly WorkspaceSummary[]
}

function startState({ db }: OpenRequest): BootstrapPayload {
  const { current, workspaces } = describeWorkspaces()
  const { deviceId, dataEpoch } = installationIdentity(db)
  const isJoining = pendingStaffBusinessJoinV24(db)
  // A disabled account or one that is not an owner counts as well, as it does in createOwner.
  const isEmpty = !get(db, 'SELECT 1 FROM users LIMIT 1')
  // Whether to start or to join was only a click so far, and a wrong one must not bind the computer for good. A reset,
  // which alone raises the epoch here, has left no such choice: its owner starts anew.
  const isOnlyAndEmpty = isEmpty && !isJoining && workspaces.length === 1
  // With a sole empty workspace recorded as 'join', epoch 1 gives 'existing' and epoch 2 gives
  // 'start'. This changes only the answer: the registry keeps the recorded mode, and so does the
  // entry in workspaces.
  const mode = dataEpoch > 1 ? 'start' : 'existing'
  return {
    needsSetup: isEmpty || isJoining,
    deviceId,
    settings: getSettings(db),
    workspace: isOnlyAndEmpty ? { ...current, mode } : current,
    workspaces,
  }
}

interface OwnerSetup {
  readonly fullName: string
  readonly username: string
  readonly password: string
  readonly shopName: string
  readonly language?: string
  readonly primaryColor?: string
  readonly secondaryColor?: string
  readonly businessType?: string
  readonly salespersonShowStock?: boolean
  readonly salespersonPriceOverridePolicy?: string
  readonly backgroundTheme?: string
  readonly businessCategory?: string
  readonly businessSubcategory?: string | null
  readonly workspacePreset?: string
  /**
   * Only an exact true asks for the samples. The text 'true' or the number 1 does not.
   */
  readonly seedStarterData?: boolean
}

/**
 * Keyed by business type. A type without an entry here gets no units, since createOwner falls back
 * to an empty list.
 */
const unitsOf: Readonly<Record<string, readonly string[]>> = {
  cafe: ['pcs', 'cup', 'bottle', 'litre', 'ml', 'kg', 'g'],
  retail: ['pcs', 'pack', 'box', 'carton', 'bottle', 'kg', 'g', 'litre', 'ml'],
  hybrid: ['pcs', 'pack', 'box', 'carton', 'cup', 'bottle', 'kg', 'g', 'litre', 'ml'],
}

/** Fields are read in this order, so that the first refusal is the one of the topmost field. */
function readSetup(db: Db, input: Untrusted<OwnerSetup>) {
  // The name must be a key of the form and of the settings fields alike, so a misspelt one does
  // not compile.
  const setting = <Name extends keyof OwnerSetup & SettingsField>(name: Name) => readSetting(name, input[name], db)
  const owner = { fullName: safeText(input.fullName, 'Full name'), username: safeUsername(input.username) }
  // A colour that isColour turns down is replaced by its default and does not refuse the form.
  const business = {
    shopName: setting('shopName'),
    language: setting('language'),
    primaryColor: isColour(input.primaryColor) ? input.primaryColor : '#1D4ED8',
    secondaryColor: isColour(input.secondaryColor) ? input.secondaryColor : '#0F172A',
    businessType: setting('businessType'),
    salespersonShowStock: setting('salespersonShowStock'),
    salespersonPriceOverridePolicy: setting('salespersonPriceOverridePolicy'),
    backgroundTheme: setting('backgroundTheme'),
    businessCategory: setting('businessCategory'),
    businessSubcategory: setting('businessSubcategory'),
    workspacePreset: setting('workspacePreset'),
  }
  // The password is hashed here, after the other fields have been read and before createOwner
  // opens its transaction, so the hashing does not prolong the transaction.
  return {
    owner,
    business: {
      ...business,
      starterDataProfile: input.seedStarterData === true ? business.businessType : 'none',
      closingReportSections: defaultWorkspaceSections[business.workspacePreset],
    },
    password: hashPassword(input.password),
  }
}

/**
 * Must run inside the caller's transaction, after the owner is inserted, because the product names
 * that user as its creator.
 */
function seedStarterData(db: Db, businessType: string, ownerId: number): void {
  const time = sqlTime()
  run(db, 'INSERT OR IGNORE INTO categories (name, created_at) VALUES (?, ?)', '[Example] Starter', time)
  // Takes the category's id by its name within the same statement, so it does not matter whether
  // the insert above added the row or ignored it. If no category had that name, no product would
  // be added. The five zeros are both prices, the stock, the low-stock threshold and is_active, so
  // the sample starts out inactive.
  run(
    db,
    `INSERT INTO products (sku, name, category_id, item_type, unit, cost_price, selling_price, stock_quantity,
       low_stock_threshold, is_active, created_by, created_at, updated_at)
     SELECT 'EXAMPLE-001', ?1, id, 'retail', 'pcs', 0, 0, 0, 0, 0, ?2, ?3, ?3 FROM categories WHERE name = ?4`,
    businessType === 'cafe' ? '[Example] Ingredient — edit or archive' : '[Example] Product — edit or archive',
    ownerId,
    time,
    '[Example] Starter',
  )
}

/**
 * Refuses once any user exists or while a join is pending, before it looks at the form.
 */
function createOwner({ db }: OpenRequest, input: Untrusted<OwnerSetup>): { ok: true } {
  if (get(db, 'SELECT 1 FROM users LIMIT 1')) throw new Error('Initial setup has already been completed')
  // It may hold the business's identity and token already: whoever sits here would make himself its owner.
  if (pendingStaffBusinessJoinV24(db))
    throw new Error(
      'This workspace is joining a business. Finish the Join, or start the new business in another workspace.',
    )
  const { owner, business, password } = readSetup(db, input)
  // Owner, settings, units, samples and the audit entry stand or fall together. An owner without
  // settings would block a second try, because the check above finds the user.
  tx(db, () => {
    // Of a join that was given up before it had asked for approval.
    dropStrayRecipient({ db, scope: installationIdentity(db) })
    const time = sqlTime()
    // The new id is needed further down: as updated_by of the settings, as creator of the sample
    // product and as the user of the audit entry.
    const id = insert(db, 'users', {
      full_name: owner.fullName,
      username: owner.username,
      password_hash: password.hash,
      password_salt: password.salt,
      role: 'owner',
      created_at: time,
      updated_at: time,
    })
    // The settings are one row with id 1, the id under which the workspace list looks up the shop
    // name.
    insert(db, 'business_settings', {
      id: 1,
      shop_name: business.shopName,
      language: business.language,
      primary_color: business.primaryColor,
      secondary_color: business.secondaryColor,
      background_theme: business.backgroundTheme,
      business_type: business.businessType,
      business_category: business.businessCategory,
      business_subcategory: business.businessSubcategory,
      workspace_preset: business.workspacePreset,
      starter_data_profile: business.starterDataProfile,
      salesperson_show_stock: business.salespersonShowStock,
      salesperson_price_override_policy: business.salespersonPriceOverridePolicy,
      closing_report_sections: JSON.stringify(business.closingReportSections),
      updated_by: id,
      updated_at: time,
    })
    // Units are added whether or not samples were asked for. ?1 is used twice, so 'kg' becomes
    // both name and symbol.
    for (const unit of unitsOf[business.businessType] ?? [])
      run(db, 'INSERT OR IGNORE INTO units (name, symbol, created_at, updated_at) VALUES (?1, ?1, ?2, ?2)', unit, time)
    if (business.starterDataProfile !== 'none') seedStarterData(db, business.businessType, id)
    // Holds the choices made for the business, without the username and without the hash or salt
    // of the password.
    const details = {
      shopName: business.shopName,
      language: business.language,
      businessType: business.businessType,
      businessCategory: business.businessCategory,
      businessSubcategory: business.businessSubcategory,
      workspacePreset: business.workspacePreset,
      starterDataProfile: business.starterDataProfile,
      closingReportSections: business.closingReportSections,
      backgroundTheme: business.backgroundTheme,
      salespersonShowStock: business.salespersonShowStock,
      salespersonPriceOverridePolicy: business.salespersonPriceOverridePolicy,
    }
    audit(db, { user: id, action: 'INITIAL_SETUP', type: 'business_settings', id: 1, details })
  })
  return { ok: true }
}

/**
 * Neither operation names a role, since there may be no user yet who could have one. That is why
 * createOwner itself checks whether it may still run.
 */
export const bootstrap = { get: openOperation(startState) }
export const setup = { createOwner: openOperation(createOwner) }
