/** Where this desktop stands with the cloud, in the one sentence that matters most. */
import { saysWrongClock } from '../../../shared/unreachable.ts'
import type { Answer } from '../../bridge.ts'
import type { Bilingual } from '../../text/texts.ts'

/**
 * The answer of a sync, widened by what the panel adds. Both additions are optional because a
 * fresh answer does not carry them.
 */
export type SyncStatus = Answer<'syncV201', 'syncNow'> & {
  /** These two the panel asks for apart. */
  readonly recovering?: 'claimed' | 'restored' | undefined
  readonly openRequests?: number
}

/**
 * Decides the colour and sign of the headline. The status section may still turn good into warn
 * when tasks wait.
 */
export type SyncStatusTone = 'good' | 'info' | 'warn' | 'danger' | 'muted'

interface Headline {
  readonly tone: SyncStatusTone
  readonly title: Bilingual
  readonly detail: Bilingual
}

/**
 * A headline with its condition. The detail may be a function where the text needs a number or
 * message from the status; tone and title are fixed.
 */
interface Rule extends Omit<Headline, 'detail'> {
  readonly when: (status: SyncStatus) => boolean
  readonly detail: Bilingual | ((status: SyncStatus) => Bilingual)
}

/**
 * Looks in the code and the message together, so the words may stand in either. With no code and
 * the message "disk is full" the tested text is "null disk is full", which still matches. Letter
 * case counts. The patterns must not carry the global flag, as `test` would then remember its
 * position between calls.
 */
const mentions = ({ lastErrorCode, lastError }: SyncStatus, words: RegExp) =>
  words.test(`${lastErrorCode} ${lastError}`)

/**
 * Also used by the status section to choose its error text, so headline and error agree on when
 * activation is missing.
 */
export const awaitsQuotationActivation = (status: SyncStatus) =>
  mentions(status, /customer_quotation_capability_not_active/)

/** The first that holds is told. */
const rules: readonly Rule[] = [
  {
    // Stands first, so a desktop that is not enrolled gets this headline whatever else its status
    // says. Five pending changes, for example, do not show as waiting to sync.
    when: ({ enrolled }) => !enrolled,
    tone: 'muted',
    title: ['Working offline — Cloud not connected', 'Irakora nta interineti — Cloud ntirahuza'],
    detail: [
      'Your business records stay here until you choose what to share.',
      'Amakuru y’ubucuruzi aguma hano kugeza uhisemo ayo wohereza.',
    ],
  },
  {
    // Either sign is enough. `recovering` is missing from a plain sync answer, and there the
    // status word decides alone.
    when: ({ status, recovering }) => recovering !== undefined || status === 'recovery_syncing',
    tone: 'warn',
    title: ['Recovery in progress', 'Gusubizaho amakuru birakomeje'],
    detail: [
      'ORVANTA is restoring and catching up this replacement device before it can be declared current.',
      'ORVANTA iri gusubizaho amakuru no kuyahuza kuri iki gikoresho gishya mbere yo kwemeza ko byose bigezweho.',
    ],
  },
  {
    // Ranks above the errors and counts below: a paused device with four pending changes is told
    // to reconnect, not that changes wait.
    when: ({ authPaused }) => authPaused,
    tone: 'danger',
    title: ['Device connection needs repair', 'Ihuza ry’iki gikoresho rikeneye gukosorwa'],
    detail: [
      'Local selling and stock work continue. Velkor synchronization is paused until this device is reconnected.',
      'Kugurisha no gucunga stock birakomeza. Guhuza na Velkor byahagaze kugeza iki gikoresho cyongeye guhuzwa.',
    ],
  },
  {
    // Two fields can report this, and one of them is enough.
    when: ({ compatibilityState, status }) =>
      compatibilityState === 'upgrade_required' || status === 'upgrade_required',
    tone: 'danger',
    title: ['Upgrade required', 'Kuvugurura porogaramu birakenewe'],
    detail: [
      'Local ORVANTA remains available, but synchronization is paused until this Desktop supports the branch contract.',
      'ORVANTA yo kuri iyi mudasobwa irakomeza gukora, ariko guhuza amakuru byahagaze kugeza porogaramu ivuguruwe.',
    ],
  },
  {
    // Comes before the general attention rule, so a full disk gets its own advice even when the
    // status is `needs_attention`.
    when: (status) => mentions(status, /disk is full/),
    tone: 'danger',
    title: ['The disk of this computer is full', 'Disiki y’iyi mudasobwa yuzuye'],
    detail: [
      'Make some room on it. Nothing is lost, and synchronization then goes on by itself.',
      'Banza uyiboneremo umwanya. Nta makuru yatakaye, kandi guhuza amakuru bizahita bikomeza.',
    ],
  },
  {
    // The check takes a string, so a missing error is passed as empty text.
    when: ({ lastError }) => saysWrongClock(lastError ?? ''),
    tone: 'warn',
    title: ['Check this computer’s date and time', 'Reba itariki n’isaha by’iyi mudasobwa'],
    detail: [
      'Turn on automatic date and time in Windows. Nothing is lost, and synchronization then goes on by itself.',
      'Fungura uburyo Windows ihita ivugurura itariki n’isaha. Nta makuru yatakaye, kandi guhuza amakuru bizahita bikomeza.',
    ],
  },
  {
    // A special case of the next rule and therefore ahead of it. Both the status word and the
    // product code must be present; in the other order this advice would not be reached.
    when: (status) => status.status === 'waiting_dependency' && mentions(status, /MISSING_TRANSFER_PRODUCT/),
    tone: 'warn',
    title: ['A transfer line needs linking', 'Hari umurongo wa transfer ukeneye guhuzwa'],
    detail: [
      'Another computer of this branch received a stock transfer. Open Inventory → Transfers here and choose the product of each line that lacks one. Changes that came after it wait until then.',
      'Indi mudasobwa y’iri shami yakiriye stock yoherejwe n’irindi shami. Fungura Ububiko → Transfers hano, uhitemo igicuruzwa cya buri murongo utagifite. Impinduka zakurikiyeho zitegereje ko ubikora.',
    ],
  },
  {
    // Takes the waiting records that the rule above did not claim, where the owner has no line to
    // link.
    when: ({ status }) => status === 'waiting_dependency',
    tone: 'warn',
    title: ['Waiting for another record', 'Hari amakuru ategerejwe'],
    detail: [
      'An incoming business change is safely stored and is waiting for a related record before it can be applied.',
      'Impinduka y’ubucuruzi yabitswe neza kandi itegereje andi makuru ayifasha gushyirwa mu bikorwa.',
    ],
  },
  {
    // Matches the revision and the financial history conflict in lower case. The upper-case code
    // is listed separately because the pattern respects case.
    when: (status) =>
      mentions(status, /tender_snapshot_(revision|financial_history)_conflict|TENDER_SNAPSHOT_REVISION_CONFLICT/),
    tone: 'danger',
    title: ['Tender financial history needs review', 'Amateka y’imari y’Isoko akeneye gusuzumwa'],
    detail: [
      'An incoming Tender revision attempted to overwrite or remove previously synchronized invoices or collections. ORVANTA kept the original Tender history and blocked the conflicting update. Review the Tender on its source device and contact Velkor support for an audited resolution. Do not re-enter payments or reset this business.',
      'Revision nshya y’Isoko yagerageje guhindura cyangwa gusiba inyemezabwishyu n’ubwishyu byari byarahujwe. ORVANTA yagumanye amateka y’umwimerere kandi ihagarika ayo makuru atandukanye. Suzuma Isoko ku gikoresho cyaranditseho kandi ubaze support ya Velkor kugira ngo bikosorwe mu buryo bufite audit. Ntukongere kwandika ubwishyu cyangwa gusubizamo ubucuruzi.',
    ],
  },
  {
    // Compares the code exactly, unlike the rules that search the text. A message that merely
    // contains these words does not count.
    when: ({ lastErrorCode }) => lastErrorCode === 'stale_entity_version',
    tone: 'warn',
    title: ['A business record changed on another device', 'Hari amakuru yahinduwe ku kindi gikoresho'],
    detail: [
      'Review this master-data conflict before synchronization continues. Money and stock history are never resolved through this shortcut.',
      'Banza ugenzure aya makuru atandukanye mbere yo gukomeza guhuza. Amateka y’amafaranga na stock ntabwo akosorwa muri ubu buryo.',
    ],
  },
  {
    when: awaitsQuotationActivation,
    tone: 'warn',
    title: ['Owner activation needed for quotation sync', 'Owner agomba kwemerera guhuza Devis'],
    detail: [
      'This business branch has not activated customer_quotation (contract revision 9). In Quorvel, open the correct business branch and activate customer_quotation after checking connected device compatibility. ORVANTA continues locally; do not reset or erase pending work.',
      'Iri shami ntiryemereye guhuza Devis (customer_quotation, rev 9). Muri Quorvel, fungura ishami ry’ubucuruzi riboneye maze wemere customer_quotation nyuma yo kugenzura ibikoresho bihujwe. ORVANTA irakomeza gukorera hano; ntusibe amakuru ategereje guhuzwa.',
    ],
  },
  {
    // Holds only if every blocked record is an expired one. With 3 blocked and 3 expired this text
    // is told; with 3 blocked and 2 expired the next rule takes over, since expiry does not
    // explain them all.
    when: ({ financialProofExpired: expired, financialProofBlocked: blocked }) => expired > 0 && blocked === expired,
    tone: 'danger',
    title: ['Offline financial records require review', 'Amakuru y’imari yakozwe nta internet akeneye isuzuma'],
    detail: [
      'Financial entries on this PC reached Velkor after their authorization grant expired. They are saved here but NOT accepted in Cloud. Keep the original records and do not re-enter them or reset the business. Contact Velkor support for verified reconciliation.',
      'Amakuru y’imari yoherejwe kuri Velkor nyuma y’uko igihe cy’uburenganzira kirangiye. Yabitswe kuri iyi mudasobwa ariko NTIYEMEWE kuri Cloud. Gumana inyandiko z’umwimerere, ntuzongere kuyandika cyangwa gusubizamo ubucuruzi. Menyesha support ya Velkor kugira ngo isuzuma rikorwe neza.',
    ],
  },
  {
    // Reached when none or only some of the blocked records have expired. It has to follow the
    // narrower rule, whose cases would satisfy this one too.
    when: ({ financialProofBlocked }) => financialProofBlocked > 0,
    tone: 'danger',
    title: ['Financial records require secure review', 'Amakuru y’imari akeneye isuzuma ry’umutekano'],
    detail: [
      'A financial transaction was saved on this PC but rejected by Velkor authorization. It has NOT reached other devices or Quorvel. Do not enter it again, delete it, or reset this business. Contact Velkor support for safe reconciliation.',
      'Hari igikorwa cy’imari cyabitswe kuri iyi mudasobwa ariko nticyemewe na Velkor kubera uburenganzira. NTIKIRAGERA ku bindi bikoresho cyangwa kuri Quorvel. Ntukongere kucyandika, kugisiba cyangwa gusubizamo ubucuruzi bushya. Menyesha support ya Velkor kugira ngo kigirweho isuzuma ritekanye.',
    ],
  },
  {
    // The general word for trouble. It follows the rules that know a cause, so it speaks only when
    // none of them holds.
    when: ({ status, quarantined }) => status === 'needs_attention' || quarantined > 0,
    tone: 'danger',
    title: ['Sync needs attention', 'Guhuza amakuru bikeneye kwitabwaho'],
    detail: [
      'ORVANTA is still working locally. Review the issue below before connected history can continue.',
      'ORVANTA iracyakora kuri iyi mudasobwa. Reba ikibazo kiri hasi mbere y’uko guhuza amateka bikomeza.',
    ],
  },
  {
    // Below the general trouble rule: one quarantined record outranks any number of incoming ones
    // still to be applied.
    when: ({ inboxPending }) => inboxPending > 0,
    tone: 'warn',
    title: ['Incoming changes waiting', 'Impinduka zinjira zitegereje'],
    detail: [
      'Incoming business records are stored but have not finished applying. Check the error details before using shared stock.',
      'Amakuru yinjiye yabitswe ariko ntabwo ararangira gushyirwa mu bikorwa. Genzura amakosa mbere yo gukoresha stock isangiwe.',
    ],
  },
  {
    // Stands above the rule for pending changes, so 12 pending changes read as syncing while the
    // exchange runs, and as waiting afterwards. The troubles above still win during a sync.
    when: ({ status }) => status === 'syncing',
    tone: 'info',
    title: ['Syncing', 'Amakuru ari guhuzwa'],
    detail: [
      'ORVANTA is exchanging safely committed changes with Velkor.',
      'ORVANTA iri guhana na Velkor impinduka zabitswe neza.',
    ],
  },
  {
    // An error outranks the pending rule that follows, so a name that is both pending and refused
    // shows the error.
    when: ({ businessDisplayName }) => !!businessDisplayName.lastError,
    tone: 'warn',
    title: ['Business-name setting needs review', 'Izina ry’ubucuruzi rikeneye kugenzurwa'],
    // The message has no translation, so the same text fills both languages. The fallback is there
    // for the type only, as the condition already requires a message.
    detail: ({ businessDisplayName: { lastError } }) => [lastError ?? '', lastError ?? ''],
  },
  {
    // Reached only without a name error. It also comes before the count of pending changes, so the
    // name is mentioned first when both wait.
    when: ({ businessDisplayName }) => businessDisplayName.pending,
    tone: 'warn',
    title: ['Business name waiting to sync', 'Izina ry’ubucuruzi ritegereje guhuzwa'],
    detail: [
      'Your local name change is saved. Cloud and other devices may still show the previous name.',
      'Impinduka y’izina yabitswe hano. Velkor n’ibindi bikoresho bishobora kuba bigaragaza izina rya mbere.',
    ],
  },
  {
    // Checked before the good headline. A status of `up_to_date` with 2 pending changes is
    // therefore told as waiting.
    when: ({ pending }) => pending > 0,
    tone: 'warn',
    title: ['Changes waiting to sync', 'Hari impinduka zitegereje guhuzwa'],
    // A function, because the number is known only when the status is at hand.
    detail: ({ pending }) => [
      `${pending} changes are safely waiting on this PC. Local work can continue.`,
      `Impinduka ${pending} zabitswe neza kuri iyi mudasobwa kandi zitegereje guhuzwa. Akazi karakomeza.`,
    ],
  },
  {
    // The last rule, so the good headline needs both the status word and silence from every rule
    // above.
    when: ({ status }) => status === 'up_to_date',
    tone: 'good',
    title: ['Up to date', 'Amakuru agezweho'],
    detail: [
      'This Desktop has no known pending local or incoming changes.',
      'Iyi mudasobwa nta mpinduka zayo cyangwa ziyinjiramo zitegereje guhuzwa.',
    ],
  },
]

/**
 * Told when no rule holds: the desktop is enrolled, nothing that the rules look for is waiting or
 * wrong, and the status is none of the words they know. It is not in the list because it has no
 * condition.
 */
const offline: Headline = {
  tone: 'muted',
  title: ['Offline — working locally', 'Nta internet — ORVANTA irakora kuri iyi mudasobwa'],
  detail: [
    'Sales, stock and reports continue locally. Pending changes will synchronize when Velkor is reachable.',
    'Kugurisha, stock na raporo birakomeza. Impinduka zizahuzwa igihe Velkor izongera kuboneka.',
  ],
}

/**
 * Gives a headline for every status, so callers need no fallback of their own.
 */
export function syncStatusSummary(status: SyncStatus): Headline {
  // `find` stops at the first match, which makes the order of the rules their priority. Moving a
  // rule changes what the owner is told.
  const { tone, title, detail } = rules.find(({ when }) => when(status)) ?? offline
  // A detail that depends on the status is worked out here, so callers get plain text pairs and
  // need not know of the two forms.
  return { tone, title, detail: typeof detail === 'function' ? detail(status) : detail }
}

/** Nothing waits anywhere: only then is the owner told so. */
export function isUpToDate(status: SyncStatus): boolean {
  // Reads the raw fields and not the headline, since the headline names only one matter at a time.
  const { lastError, pending, inboxPending, quarantined, businessDisplayName: name } = status
  // Counts, flags and messages in one list, judged by truthiness: 0, false, null and undefined
  // mean nothing waits. One pending change or one name to review is enough to make the answer
  // false.
  const waiting = [lastError, pending, inboxPending, quarantined, name.pending, name.reviewRequired, name.lastError]
  // The status word alone does not suffice, as it may say `up_to_date` while one of the fields
  // above still holds something.
  return status.status === 'up_to_date' && !waiting.some(Boolean)
}
