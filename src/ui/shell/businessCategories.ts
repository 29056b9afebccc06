/*
 * Lists business categories with their activities in English and Kinyarwanda, and uses the list to
 * suggest and translate what an owner enters. Entries have no id: a text is recognised by its
 * wording in either language, whatever its case or outer spaces. Both exported functions first
 * look up the category and work from its activities, and both have an answer ready for a category
 * that is not listed.
 */
import type { Bilingual } from '../text/texts.ts'

interface BusinessCategory {
  /**
   * English first, Kinyarwanda second: translateProfile picks by position. The name is also the
   * identity, so of two categories with the same name only the first would be found.
   */
  readonly name: Bilingual
  /**
   * Compared only within their own category, so the same activity may stand under several.
   */
  readonly activities: readonly Bilingual[]
}

/** Suggestions only: an owner may type a category and an activity of their own. */
export const businessCategories: readonly BusinessCategory[] = [
  {
    name: ['Trading & distribution', 'Ubucuruzi & ikwirakwiza'],
    activities: [
      ['General trading & tenders', 'Ubucuruzi rusange & amasoko'],
      ['Wholesale & distribution', 'Wholesale & ikwirakwiza'],
      ['Import & export', 'Kwinjiza & kohereza ibicuruzwa'],
      ['Construction supplies', 'Ibikoresho by’ubwubatsi'],
      ['Food & FMCG supplies', 'Ibiribwa & ibicuruzwa bya FMCG'],
      ['Office & IT supplies', 'Ibikoresho byo mu biro & IT'],
    ],
  },
  {
    name: ['Retail & supermarket', 'Amaduka & supermarket'],
    activities: [
      ['Supermarket', 'Supermarket'],
      ['Mini market', 'Mini market'],
      ['General shop', 'Iduka rusange'],
      ['Electronics', 'Electronics'],
      ['Fashion & clothing', 'Imyenda & fashion'],
    ],
  },
  {
    name: ['Services & professional', 'Serivisi & ubunyamwuga'],
    activities: [
      ['Consulting', 'Ubujyanama'],
      ['ICT services', 'Serivisi za ICT'],
      ['Cleaning services', 'Serivisi z’isuku'],
      ['Repair & maintenance', 'Gusana & maintenance'],
      ['Security services', 'Serivisi z’umutekano'],
    ],
  },
  {
    name: ['Manufacturing & production', 'Inganda & umusaruro'],
    activities: [
      ['Consumer goods', 'Ibicuruzwa byo mu rugo'],
      ['Food processing', 'Gutunganya ibiribwa'],
      ['Packaging', 'Gupakira'],
      ['Textile & garments', 'Imyenda & textile'],
    ],
  },
  {
    name: ['Hospitality & food', 'Amahoteli & ibiribwa'],
    activities: [
      ['Restaurant', 'Restaurant'],
      ['Café', 'Café'],
      ['Hotel / lodge', 'Hotel / lodge'],
      ['Catering', 'Catering'],
    ],
  },
  {
    name: ['Beauty & personal care', 'Ubwiza & kwita ku mubiri'],
    activities: [
      ['Salon', 'Salon'],
      ['Beauty products', 'Ibicuruzwa by’ubwiza'],
      ['Barbershop', 'Barbershop'],
    ],
  },
  {
    name: ['Healthcare & medical supplies', 'Ubuzima & ibikoresho bya medical'],
    activities: [
      ['Medical supplies', 'Ibikoresho bya medical'],
      ['Clinic services', 'Serivisi za clinic'],
      ['Pharmacy retail', 'Pharmacy retail'],
    ],
  },
  {
    name: ['Agriculture & agro-trade', 'Ubuhinzi & ubucuruzi bw’ubuhinzi'],
    activities: [
      ['Farm inputs', 'Ibikoresho by’ubuhinzi'],
      ['Produce trading', 'Ubucuruzi bw’umusaruro'],
      ['Livestock', 'Ubworozi'],
    ],
  },
  {
    name: ['Transport & logistics', 'Ubwikorezi & logistics'],
    activities: [
      ['Delivery & courier', 'Delivery & courier'],
      ['Freight & logistics', 'Freight & logistics'],
      ['Fleet services', 'Serivisi z’imodoka'],
    ],
  },
  {
    name: ['Technology & electronics', 'Ikoranabuhanga & electronics'],
    activities: [
      ['Software & IT', 'Software & IT'],
      ['Devices & accessories', 'Ibikoresho bya electronics'],
      ['Telecom services', 'Serivisi za telecom'],
    ],
  },
  {
    name: ['Education & training', 'Uburezi & amahugurwa'],
    activities: [
      ['School supplies', 'Ibikoresho by’amashuri'],
      ['Training services', 'Serivisi z’amahugurwa'],
      ['Learning centre', 'Ikigo cy’amahugurwa'],
    ],
  },
  {
    name: ['Real estate & property', 'Imitungo itimukanwa'],
    activities: [
      ['Property management', 'Gucunga imitungo'],
      ['Rentals', 'Ubukode'],
      ['Property supplies', 'Ibikoresho by’inyubako'],
    ],
  },
]

/**
 * Checks both languages, because the text may have been picked before the language changed. “
 * restaurant ” matches “Restaurant”. Only the typed side is trimmed, so entries in the list must
 * have no outer spaces.
 */
const same = (typed: string, [english, kinyarwanda]: Bilingual) => {
  const text = typed.trim().toLowerCase()
  return text === english.toLowerCase() || text === kinyarwanda.toLowerCase()
}

function knownCategory(typed: string): BusinessCategory | undefined {
  return businessCategories.find(({ name }) => same(typed, name))
}

/** The activities to suggest: those of a known category, else all. */
export function activitiesOf(category: string): readonly Bilingual[] {
  // An empty or unlisted category gets the activities of every category, in the order of the list.
  return knownCategory(category)?.activities ?? businessCategories.flatMap(({ activities }) => activities)
}

/** Both texts in the other language, where they are ours; what the owner thought up stays. */
export function translateProfile(category: string, activity: string, language: 'en' | 'rw'): [string, string] {
  const side = language === 'rw' ? 1 : 0
  const known = knownCategory(category)
  // Sought only under a known category. With a category of the owner's own, even an activity from
  // the list stays as it is.
  const knownActivity = known?.activities.find((name) => same(activity, name))
  // With “rw”, “Retail & supermarket” and “General shop” become “Amaduka & supermarket” and “Iduka
  // rusange”. With “Florist” as the activity, only the category changes. A known text also takes
  // on the spelling of the list.
  return [known?.name[side] ?? category, knownActivity?.[side] ?? activity]
}
