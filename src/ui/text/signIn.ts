/*
 * Words the sign-in screen in two languages, from entering a username and password through
 * rejected or repeated attempts to help for someone who is locked out. For an Owner the texts
 * describe a round trip: a request is exported and sent to the provider, an approval is imported,
 * and the Owner signs in with a temporary password. `index.ts` merges the object near the start of
 * its list, and `translator` returns the strings unchanged.
 */
import type { Texts } from './texts.ts'

/**
 * `tooManyAttempts` carries the placeholder `{seconds}`, which `translator` leaves as it stands,
 * so whoever reads the text has to put the number in: 30 gives "Try again in 30 seconds." The
 * placeholder must be spelled alike in both languages, though its place in the sentence differs,
 * and the compiler can't check this because a pair is just two strings. The key `signIn` inside
 * the object of the same name is an ordinary text; after the spread in `index.ts` it means the
 * label, not the dictionary.
 */
export const signIn = {
  language: ['Language', 'Ururimi'],
  offlineRetailSystem: ['Business management', 'Imicungire y’ubucuruzi'],
  secureSignIn: ['Secure offline sign-in', 'Kwinjira mu buryo burinzwe kandi offline'],
  sessionExpired: [
    'Your session has expired. Sign in again to continue.',
    'Igihe cyo gukoresha konti cyarangiye. Ongera winjire kugira ngo ukomeze.',
  ],
  username: ['Username', 'Izina ryo kwinjira'],
  password: ['Password', "Ijambo ry'ibanga"],
  showPassword: ['Show', 'Erekana'],
  hidePassword: ['Hide', 'Hisha'],
  capsLockOn: ['Caps Lock is on', 'Caps Lock irafunguye'],
  signIn: ['Sign in', 'Injira'],
  signingIn: ['Signing in…', 'Birimo kwinjira…'],
  invalidCredentials: ['Invalid username or password', 'Izina ryo kwinjira cyangwa ijambo ry’ibanga si byo'],
  tooManyAttempts: [
    'Too many sign-in attempts. Try again in {seconds} seconds.',
    'Kugerageza kwinjira byabaye byinshi. Ongera ugerageze nyuma y’amasegonda {seconds}.',
  ],
  accessHelp: ['Need help signing in?', 'Ukeneye ubufasha bwo kwinjira?'],
  accessHelpTitle: ['Access help', 'Ubufasha bwo kwinjira'],
  recoveryPrivacy: [
    'ORVANTA does not reveal account names or passwords on the sign-in screen.',
    'ORVANTA ntiyerekana amazina ya konti cyangwa amagambo y’ibanga kuri paji yo kwinjira.',
  ],
  forgotUsername: ['Forgot your username?', 'Wibagiwe izina ryo kwinjira?'],
  forgotUsernameHelp: [
    'Staff should ask the business Owner. Owners can see usernames in User management after signing in.',
    'Umukozi abaza Nyir’ubucuruzi. Nyir’ubucuruzi ashobora kubona amazina yo kwinjira mu gice cy’Abakozi amaze kwinjira.',
  ],
  forgotPassword: ['Forgot your password?', 'Wibagiwe ijambo ry’ibanga?'],
  forgotPasswordHelp: [
    'A business Owner can reset staff passwords from User management.',
    'Nyir’ubucuruzi ashobora guhindurira abakozi ijambo ry’ibanga mu gice cy’Abakozi.',
  ],
  ownerLockedOut: ['Owner locked out?', 'Nyir’ubucuruzi ntiyabashije kwinjira?'],
  ownerLockedOutHelp: [
    'Export an access recovery request and send it to your ORVANTA provider. The request carries this computer’s identity, never your password.',
    'Sohora icyifuzo cyo kugarura uburenganzira maze ucyohereze ku utanga ORVANTA. Icyifuzo kirimo umwirondoro w’iyi mudasobwa; ntikibamo ijambo ry’ibanga.',
  ],
  installationId: ['Installation ID', 'Kode y’iyi mudasobwa'],
  exportAccessRequest: ['Export access recovery request', 'Sohora icyifuzo cyo kugarura uburenganzira'],
  processing: ['Processing…', 'Birimo gukorwa…'],
  importAccessApproval: ['Import support recovery approval', 'Injiza icyemezo cyo kugarura uburenganzira'],
  accessRequestSaved: ['Access recovery request saved', 'Icyifuzo cyo kugarura uburenganzira cyabitswe'],
  accessRecovered: [
    'Owner access recovered. Use the username shown below and the temporary password provided by your ORVANTA provider.',
    'Uburenganzira bwa Nyir’ubucuruzi bwagaruwe. Koresha izina ryo kwinjira riri hasi n’ijambo ry’ibanga ry’agateganyo wahawe n’utanga ORVANTA.',
  ],
  offlineReady: ['Ready for business', 'Yiteguye gukoreshwa'],
  localDatabaseShort: ['Business data protected on this device', 'Amakuru y’ubucuruzi arinzwe kuri iki gikoresho'],
  businessRetail: ['Trading / retail / distribution', 'Ubucuruzi / iduka / ikwirakwiza'],
  businessCafe: ['Café / restaurant / food service', 'Café / restaurant / serivisi y’ibiribwa'],
  businessHybrid: ['Mixed retail + food service', 'Ubucuruzi buvanze + serivisi y’ibiribwa'],
} as const satisfies Texts
