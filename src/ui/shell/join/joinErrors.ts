/** A failed join is told in one sentence, with a code that the person can read out to the support. */
import { saysUnreachable, saysWrongClock } from '../../../shared/unreachable.ts'

/**
 * What is said about one kind of failure. The search hands on whole entries and only
 * describeJoinError makes a text of them, so a code cannot get parted from its sentence, whichever
 * table it came from.
 */
interface Explanation {
  /**
   * Only the part after “ORV-JOIN-”: “208-E” is shown as “ORV-JOIN-208-E”. It is text because of
   * such letters and because “001” would lose its zeros as a number. Each explanation has a code
   * of its own, the same in both languages, so the code alone leads back to its entry. A new entry
   * needs one that is not taken.
   */
  readonly code: string
  /**
   * Shown for every language except “rw”, so it is also the fallback. The code follows after a
   * space, so the text brings its own full stop and no space at the end.
   */
  readonly en: string
  /**
   * Shown for “rw” alone. It shares its code with the English text, so whoever hears the code
   * cannot tell which of the two was read. Both should therefore give the same advice, and a
   * change to one calls for a change to the other.
   */
  readonly rw: string
}

/**
 * Explanations by a word that is looked for in the text of the failure. Any word may be asked for,
 * and one without an entry gives undefined, which the search uses to go on to the next table. The
 * table of the server's words is checked with satisfies instead of being declared as this type: so
 * its keys stay known, and invalid_credentials can be named directly as a certain entry.
 */
type Catalogue = Readonly<Record<string, Explanation>>

/** By the server's word for its refusal. The first that is found counts. */
const joinErrorCatalog = {
  invalid_business_code: {
    code: '101',
    en: 'Check the business code provided by your Owner.',
    rw: 'Suzuma kode y’ubucuruzi wahawe na nyir’ubucuruzi.',
  },
  invalid_credentials: {
    code: '102',
    en: 'This sign-in was not accepted. Verify the account on the first Desktop. If it works there, ask the Owner to save Cloud sharing choices to prepare protected staff access, then retry. Do not reset the business.',
    rw: 'Kwinjira ntibyemewe. Genzura konti kuri mudasobwa ya mbere. Niba ihakora, saba Owner kubika amahitamo yo guhuza Cloud kugira ngo konti z’abakozi zitegurwe, wongere ugerageze. Ntusibe ubucuruzi.',
  },
  staff_authentication_disabled: {
    code: '103',
    en: 'Staff sign-in has not been prepared for this business. Contact Velkor support.',
    rw: 'Kwinjira kw’abakozi ntibirategurwa. Menyesha ubufasha bwa Velkor.',
  },
  staff_device_join_disabled: {
    code: '104',
    en: 'Joining additional computers is not yet available for this business. Contact Velkor support.',
    rw: 'Guhuza izindi mudasobwa ntibiraboneka kuri ubu bucuruzi. Menyesha Velkor.',
  },
  staff_auth_credentials_incomplete: {
    code: '105',
    en: 'Your business is still preparing employee access. Ask the Owner to check Corvanet readiness.',
    rw: 'Kwinjira kw’abakozi biracyategurwa. Saba nyir’ubucuruzi kugenzura uko guhuza bihagaze.',
  },
  staff_auth_credentials_unavailable: {
    code: '106',
    en: 'Shared staff access is not yet ready. Ask the Owner to check this business.',
    rw: 'Kwinjira kw’abakozi hamwe ntibirategurwa. Saba nyir’ubucuruzi kubigenzura.',
  },
  business_configuration_pending: {
    code: '107',
    en: 'Business settings have not reached Velkor Cloud. The first computer must complete its initial synchronization.',
    rw: 'Igenamiterere ntiriragera kuri Velkor Cloud. Mudasobwa ya mbere igomba kubanza guhuza amakuru.',
  },
  join_device_identity_conflict: {
    code: '110',
    en: 'A different join request already exists for this computer. Contact Velkor support; do not reinstall or reset business data.',
    rw: 'Iyi mudasobwa ifite ikindi cyifuzo cyo guhuza. Menyesha Velkor; ntusibe amakuru y’ubucuruzi.',
  },
  staff_device_requests_limit: {
    code: '111',
    en: 'There are too many pending join requests. Ask the Owner to review device approvals.',
    rw: 'Hari ibyifuzo byinshi byo guhuza bitegereje. Saba nyir’ubucuruzi kubisuzuma.',
  },
  staff_device_request_expired: {
    code: '112',
    en: 'Your approval request expired. Submit the join request again.',
    rw: 'Icyifuzo cyo kwemezwa cyarangiye. Ongera usabe guhuza.',
  },
  invalid_staff_entry: {
    code: '114',
    en: 'The business employee directory needs attention on the first computer. Contact Velkor support.',
    rw: 'Urutonde rw’abakozi rukeneye gukosorwa kuri mudasobwa ya mbere. Menyesha Velkor.',
  },
  staff_provisioning_pending: {
    code: '115',
    en: 'The Owner’s approved staff access is being prepared. Continue after it is ready.',
    rw: 'Kwinjira kw’abakozi byemejwe na nyir’ubucuruzi biracyategurwa. Ongera ugerageze nyuma.',
  },
  business_not_synced: {
    code: '116',
    en: 'This business has not completed its first Cloud synchronization. Ask the Owner to connect the main Desktop before joining another computer.',
    rw: 'Ubu bucuruzi ntiburangiza guhuza amakuru bwa mbere kuri Cloud. Saba nyir’ubucuruzi guhuza mudasobwa ya mbere.',
  },
  business_sharing_not_ready: {
    code: '117',
    en: 'The Owner has not enabled sharing of Business Settings. Enable it and publish the staff accounts and settings before joining.',
    rw: 'Nyir’ubucuruzi ntiyemereye igenamiterere kujya kuri Cloud. Banza ubyemerere kandi wohereze konti z’abakozi n’igenamiterere.',
  },
  cloud_sharing_disabled: {
    code: '118',
    en: 'The Owner paused Cloud sharing. Local work continues; the Owner can change the decision in Settings.',
    rw: 'Nyir’ubucuruzi yahagaritse gusangira amakuru na Cloud. Gukorera kuri mudasobwa birakomeza; ashobora kubihindura mu Igenamiterere.',
  },
} satisfies Catalogue

/** By the step of the join that failed. */
const joinStageErrors: Catalogue = {
  AUTH: {
    code: '201',
    en: 'The employee sign-in verification did not complete. Verify that protected staff access is published from the first Desktop. If repeated attempts were made, allow the sign-in lockout to clear.',
    rw: 'Kwemeza konti y’umukozi ntibyarangiye. Genzura ko konti z’abakozi zoherejwe kuri Cloud. Niba mwagerageje kenshi, tegereza ko gufunga konti birangira.',
  },
  BRANCHES: {
    code: '202',
    en: 'The authorized business locations could not be confirmed. Check staff branch access from the first Desktop.',
    rw: 'Amashami yemewe ntiyabonetse. Genzura uburenganzira bw’umukozi ku mashami kuri mudasobwa ya mbere.',
  },
  TRUST: {
    code: '203',
    en: 'This computer could not prepare protected staff access. Keep its existing data and contact Velkor support.',
    rw: 'Iyi mudasobwa ntiyashoboye gutegura uburenganzira burinzwe bw’abakozi. Bika amakuru asanzwe, menyesha Velkor.',
  },
  REQUEST: {
    code: '204',
    en: 'The request to approve this device was not accepted. Ask the Owner to review the sharing of Business Settings and the staff permissions in Quorvel.',
    rw: 'Icyifuzo cyo kwemeza iki gikoresho nticyakiriwe. Saba Owner gusuzuma isangira ry’igenamiterere n’uburenganzira bw’abakozi muri Quorvel.',
  },
  APPROVAL: {
    code: '205',
    en: 'The device approval status could not be retrieved. Check Quorvel → Settings → Devices. Do not submit a new business or reinstall.',
    rw: 'Uko icyifuzo cy’igikoresho gihagaze ntibyasuzumwe. Reba Quorvel → Ibikoresho. Ntukore ubucuruzi bushya cyangwa ngo wongere ushyiremo porogaramu.',
  },
  RECEIPT: {
    code: '206',
    en: 'The approved, encrypted device package could not be verified. Do not clear the device or bypass its signature. Contact Velkor support.',
    rw: 'Dosiye y’igikoresho yemejwe kandi irinzwe ntiyagenzuwe neza. Ntusibe igikoresho cyangwa ngo wirengagize umukono w’umutekano. Menyesha Velkor.',
  },
  BOOTSTRAP: {
    code: '207',
    en: 'Cloud could not confirm the approved business/device identity or app compatibility. Verify the installed version and device state.',
    rw: 'Cloud ntiyemeje umwirondoro w’ubucuruzi n’igikoresho cyangwa ubwuzuzanye bwa porogaramu. Genzura verisiyo n’uko igikoresho gihagaze.',
  },
  STAFF: {
    code: '208',
    en: 'Protected staff access could not be installed safely on this Desktop. Existing local records must be preserved. Contact Velkor.',
    rw: 'Konti z’abakozi zirinzwe ntizashoboye gushyirwa kuri iyi mudasobwa. Bika amakuru yayo. Menyesha Velkor.',
  },
  SHARING: {
    code: '210',
    en: 'The Owner’s Cloud-sharing policy could not be downloaded. Verify Owner sharing settings and Cloud connection.',
    rw: 'Amahitamo ya Owner yo gusangira amakuru ntiyabonetse kuri Cloud. Genzura igenamiterere n’interineti.',
  },
  CONFIGURATION: {
    code: '211',
    en: 'The optional shared Business Settings could not be verified. Ask the Owner to review the published revision.',
    rw: 'Igenamiterere ry’ubucuruzi risangiwe ntiryagenzuwe. Saba Owner kugenzura verisiyo yoherejwe.',
  },
  FIRST_SYNC: {
    code: '212',
    en: 'The initial business record download did not complete. Leave this Desktop intact and retry after checking connectivity.',
    rw: 'Gukurura amakuru ya mbere ntibyarangiye. Ntusibe iyi mudasobwa, ongera ugerageze umaze kugenzura interineti.',
  },
  READINESS: {
    code: '213',
    en: 'Local business setup has not completed its protected readiness checks. Do not create another business or reset this one. Contact Velkor support.',
    rw: 'Gutegura ubucuruzi hano ntibirarangiza igenzura ry’umutekano. Ntukore ubucuruzi bushya cyangwa ngo usibe ubu. Menyesha Velkor.',
  },
}

/**
 * Stands apart from the table because two ways lead to it: the check of the text that opens the
 * search, and the cause TIME_OR_LEASE_INVALID. Both must give the same code. It has to be declared
 * above the table of causes, which reads it while the module loads; further down, that would
 * throw.
 */
const wrongClock: Explanation = {
  code: '208-E',
  en: 'The signed staff access lease or computer clock is outside the allowed range. Enable automatic Windows date/time synchronization and retry; contact Velkor if it remains blocked.',
  rw: 'Igihe cy’uruhushya rw’abakozi cyangwa isaha ya mudasobwa ntibihuye. Fungura uburyo Windows ihita ivugurura itariki n’isaha, wongere ugerageze.',
}

/** By the reason why the staff's sign-ins could not be installed. */
const staffSetupCauseErrors: Catalogue = {
  LOCAL_USERNAME_CONFLICT: {
    code: '208-A',
    en: 'This PC already has a separate local user with the same username. ORVANTA did not replace that account or its records. Velkor must reconcile the protected identity on this device; do not reset or rename users yourself.',
    rw: 'Iyi mudasobwa ifite indi konti ifite izina rimwe. ORVANTA ntiyayisimbuye cyangwa ngo isibe amakuru. Velkor igomba guhuza umwirondoro mu mutekano; ntusibe cyangwa ngo uhindure amazina y’abakoresha.',
  },
  CANONICAL_BINDING_CONFLICT: {
    code: '208-B',
    en: 'This device has a conflicting protected staff-to-local account binding. Existing identities remain unchanged. Contact Velkor for a controlled identity review, not a reset.',
    rw: 'Umwirondoro w’umukozi ugenwe na Cloud ntuhuza n’uwo kuri iyi mudasobwa. Nta wahinduwe. Menyesha Velkor ngo igenzure, ntusibe amakuru.',
  },
  SIGNED_AUTHORITY_INVALID: {
    code: '208-C',
    en: 'The signed staff authority did not pass a security check on this computer. Do not bypass verification or copy credentials between devices. Contact Velkor.',
    rw: 'Uruhushya rw’abakozi rwasinywe ntirwatsinze igenzura ry’umutekano. Ntukirengagize cyangwa ngo ukoporore amakuru y’indi mudasobwa. Menyesha Velkor.',
  },
  AUTHORITY_RENEWAL_REQUIRED: {
    code: '208-D',
    en: 'The previous protected staff authority cannot be replayed. A newly approved, signed authority is required; do not clear local state or reuse an old package. Contact Velkor.',
    rw: 'Uruhushya rwa mbere ntirushobora kongera gukoreshwa. Harakenewe urundi rushya rwemejwe kandi rwasinywe; ntusibe amakuru. Menyesha Velkor.',
  },
  TIME_OR_LEASE_INVALID: wrongClock,
  WINDOWS_PROTECTION_UNAVAILABLE: {
    code: '208-F',
    en: 'Windows protected credential storage could not secure the staff account on this PC. Use the original Windows user profile and contact Velkor; do not export passwords.',
    rw: 'Windows ntiyashoboye kurinda amakuru y’ibanga y’uyu mukozi. Koresha konti isanzwe ya Windows, menyesha Velkor; ntusohore amajambobanga.',
  },
  LOCAL_MARKER_CONFLICT: {
    code: '208-G',
    en: 'This device’s protected staff marker does not match its business authority. A controlled recovery is needed; do not remove marker files or delete the business.',
    rw: 'Ikimenyetso cy’umutekano cy’iyi mudasobwa ntigihuye n’uburenganzira bw’ubucuruzi. Harakenewe kugarura mu mutekano; ntusibe dosiye cyangwa ubucuruzi.',
  },
  LOCAL_SCHEMA_CONFLICT: {
    code: '208-H',
    en: 'The local business database cannot safely complete staff setup. Preserve its data and contact Velkor for a non-destructive schema repair.',
    rw: 'Ububiko bw’amakuru bwo kuri iyi mudasobwa ntibushobora kurangiza konti z’abakozi mu mutekano. Bika amakuru, menyesha Velkor.',
  },
  REVIEW_REQUIRED: {
    code: '208-Z',
    en: 'A local staff setup check needs Velkor review. No protected identity was intentionally overwritten; preserve this device and its data.',
    rw: 'Hari igenzura ry’ibikoresho rikeneye ubufasha bwa Velkor. Ntihigeze hafatwa icyemezo cyo gusimbuza konti; bika iyi mudasobwa n’amakuru.',
  },
}

/**
 * Belongs to no table, because it is recognised by saysUnreachable and not by a marker. It is
 * decided before the tables are asked: a text that says the cloud was unreachable and also names
 * the stage BRANCHES gives 001 and not 202. The person is then told to look at the internet, not
 * at the staff's branch access.
 */
const unreachable: Explanation = {
  code: '001',
  en: 'Velkor Cloud cannot be reached. Check the internet and try again.',
  rw: 'Internet ntiyabonetse. Reba umurongo wongere ugerageze.',
}

/**
 * The last resort, which makes sure that each failure gets a sentence and a code. It is reached
 * when the text speaks of neither clock nor connection, holds no known marker or server word, and
 * does not look like a refused sign-in. A stage that has no entry in the table ends here too,
 * unless something else in its text is recognised. The failure's own wording is not shown, so the
 * code is all that the person can pass on.
 */
const unexplained: Explanation = {
  code: '900',
  en: 'Business setup could not finish. Share this support code with Velkor, never your password.',
  rw: 'Guhuza ubu bucuruzi ntibyashobotse. Menyesha Velkor iyi kode, ntutangaze ijambobanga.',
}

/** From the most telling to the least. */
function explanationOf(text: string): Explanation {
  // The cloud makes a receipt anew at every asking. One that seems out of date comes of this computer's clock.
  if (saysWrongClock(text) || text.includes('Join receipt scope or expiry is invalid')) return wrongClock
  // Asked after the clock, so a text that fits both is put down to the clock. Asked before the
  // tables, because a stage tells only where the join stopped, while a lost connection tells why.
  if (saysUnreachable(text)) return unreachable
  // Looks up the word that the first group of the marker catches; with no match, or a word without
  // an entry, the result is undefined and the next source is tried. “ORV_JOIN_STAGE_STAFF:
  // ORV_JOIN_STAFF_CAUSE_LOCAL_USERNAME_CONFLICT” gives 208-A. The cause must be asked for before
  // the stage, as the same text also fits the stage STAFF and would end at the general 208. That
  // is just what happens to a cause that is not in the table, if no server word is found first.
  const marked = (catalogue: Catalogue, marker: RegExp) => catalogue[marker.exec(text)?.[1] ?? '']
  // A broad guess from the wording, so it counts only after all the tables. A text with
  // “ORV_JOIN_STAGE_AUTH:” and “unauthorized” gives 201; “unauthorized” alone gives 102. Case does
  // not matter, and the s flag lets “invalid” and “password” stand on different lines. The words
  // of the server's table, in contrast, are found only in their exact case.
  const isRejectedSignIn = /unauthorized|login_failed|invalid.*(password|credential)/is.test(text)
  return (
    marked(staffSetupCauseErrors, /ORV_JOIN_STAGE_STAFF:\s*ORV_JOIN_STAFF_CAUSE_([A-Z_]+)/) ??
    Object.entries(joinErrorCatalog).find(([word]) => text.includes(word))?.[1] ??
    marked(joinStageErrors, /ORV_JOIN_STAGE_([A-Z_]+):/) ??
    (isRejectedSignIn ? joinErrorCatalog.invalid_credentials : unexplained)
  )
}

/**
 * Takes whatever a request was rejected with and always returns a text, because the search ends in
 * a fallback. The join form puts that text into a new Error, which then takes the place of the
 * original one. A language other than “rw” is no mistake here: it gets the English sentence.
 */
export function describeJoinError(failure: unknown, language: string): string {
  // Of an Error only the message is searched, not its name or stack. Anything else is turned into
  // text first, with null and undefined as empty text and not as the words “null” and “undefined”.
  // The words and markers are looked for anywhere in it, so a message that wraps the server's
  // answer in words of its own is still understood.
  const { code, en, rw } = explanationOf(failure instanceof Error ? failure.message : String(failure ?? ''))
  // With “en”, a message that contains staff_device_requests_limit, and nothing that is asked for
  // earlier, becomes “There are too many pending join requests. Ask the Owner to review device
  // approvals. (ORV-JOIN-111)”. With “rw” the sentence changes and the part in brackets stays the
  // same.
  return `${language === 'rw' ? rw : en} (ORV-JOIN-${code})`
}
