/*
 * Holds the two-language wording of a setup that leads from the business through the Owner account
 * to the appearance and ends with an invitation to sign in. `index.ts` spreads it early, after
 * `shell` and `signIn`, so a later dictionary with one of these keys would replace the text here.
 * The object is read-only to the compiler, and the language given to `translator` decides which
 * half of a pair is shown.
 */
import type { Texts } from './texts.ts'

/**
 * `required` is a fragment that follows the name of a field, as in "Business name is required",
 * hence its lower case and missing subject. `passwordMinimum` merely states the range of 8–256
 * characters: editing it changes no check, and the numbers stand in both languages, so they have
 * to change together. `continue` is a reserved word, which may name a property but not a variable.
 * A string with a straight apostrophe is in double quotes; the typographic one can stand in single
 * quotes.
 */
export const setup = {
  businessSetup: ['Business setup', 'Gushyiraho ubucuruzi'],
  setupTitle: ['Set up your business', 'Tegura ubucuruzi bwawe'],
  setupSubtitle: [
    'Set up your business identity, Owner account and workspace. ORVANTA keeps your work available on this device and can connect securely across devices when you enable Corvanet.',
    'Shyiraho umwirondoro w’ubucuruzi, konti ya Nyir’ubucuruzi n’aho ukorera. ORVANTA ibika akazi kuri iki gikoresho kandi ishobora guhuza ibikoresho igihe Corvanet ifunguye.',
  ],
  stepBusiness: ['Business', 'Ubucuruzi'],
  stepOwner: ['Owner account', 'Konti ya nyir’ubucuruzi'],
  stepAppearance: ['Appearance', 'Imigaragarire'],
  chooseBusinessMode: ['Choose how this location operates.', 'Hitamo uko ubu bucuruzi bukora.'],
  businessName: ['Business name', 'Izina ry’ubucuruzi'],
  required: ['is required', 'birakenewe'],
  ownerAccountHelp: [
    'Create the primary administrator account. The owner creates all other users later.',
    'Kora konti nkuru ya nyir’ubucuruzi. Nyir’ubucuruzi ni we uzongera abandi bakoresha.',
  ],
  ownerFullName: ['Owner full name', "Amazina ya nyir'iduka"],
  passwordMinimum: ['8–256 characters', 'Inyuguti 8–256'],
  appearanceHelp: [
    'Choose the language and visual identity customers and staff will see.',
    'Hitamo ururimi n’imigaragarire abakozi bazabona.',
  ],
  primaryColor: ['Primary color', 'Ibara rya mbere'],
  secondaryColor: ['Secondary color', 'Ibara rya kabiri'],
  background: ['Background', "Amabara y'inyuma"],
  backgroundNeutral: ['Neutral', 'Asanzwe'],
  backgroundWarm: ['Warm', 'Asusurutse'],
  backgroundCool: ['Cool', 'Akonje'],
  showStockAtSetup: ['Show exact stock quantities to salespeople', 'Erekana abagurisha ingano nyayo y’ububiko'],
  showStockAtSetupHelp: [
    'You can change this later in Owner Settings.',
    'Ushobora kubihindura nyuma muri Igenamiterere rya nyir’ubucuruzi.',
  ],
  readyToCreate: ['Ready to create your business', 'Byiteguye gukora ubucuruzi'],
  readyToCreateHelp: [
    'You can change these appearance and business settings later as Owner.',
    'Nyir’ubucuruzi ashobora guhindura iyi miterere n’igenamiterere nyuma.',
  ],
  back: ['Back', 'Subira inyuma'],
  continue: ['Continue', 'Komeza'],
  finishSetup: ['Create business', 'Tangiza ubucuruzi'],
  creating: ['Creating…', 'Birimo gukorwa…'],
  setupCompleteTitle: ['ORVANTA is ready', 'ORVANTA iriteguye'],
  setupCompleteHelp: [
    'Your business workspace has been created. Sign in with the Owner account to add staff, products, suppliers and real opening stock.',
    'Ubucuruzi bwawe bwashyizweho. Injira nka Owner kugira ngo wongeremo abakozi, ibicuruzwa, suppliers n’ububiko nyabwo butangira.',
  ],
  businessType: ['Business operating model', 'Uburyo ubucuruzi bukora'],
  continueToSignIn: ['Continue to sign in', 'Komeza winjire'],
} as const satisfies Texts
