/*
 * Lets the owner settle differences between this desktop's business settings and the shared ones.
 * A comparison is fetched into `review`, drawn by `Differences`, and then decided by taking the
 * cloud's version; publishing the local version is also possible without one. Either decision
 * discards the review, and on success refreshes the connection. `Standing` explains the present
 * state from the same status, which also decides which controls are offered.
 */
import { useState } from 'react'
import type { Answer } from '../../bridge.ts'
import { adviceFor } from '../../kit/format/advice.ts'
import { askConfirm, Button, Disclosure, messageOf, Notice, toast, useApi, useText } from '../../kit/index.ts'
import type { Bilingual } from '../../text/texts.ts'
import { lacksFirstSettings, type SectionProps, sharesSettings } from './connection.ts'
import { Comparison, Part, StateBox } from './parts.tsx'
import type { SyncStatus } from './summary.ts'

type Review = Answer<'syncV201', 'reviewConfiguration'>

/**
 * The keys double as the type of the choice passed to `applySharedSettings`, so a new choice needs
 * both its label and its question here, and a branch there.
 */
const choices = {
  cloud: {
    label: ['Use reviewed Cloud settings', 'Koresha igenamiterere rya Cloud ryasuzumwe'],
    question: [
      'Replace the reviewed local settings with Cloud settings?',
      'Simbuza igenamiterere ryasuzumwe n’iryo kuri Cloud?',
    ],
  },
  local: {
    label: ['Share business settings', 'Sangira igenamiterere'],
    question: [
      'Publish these business settings to all connected devices?',
      'Ohereza iri genamiterere ku bikoresho byose bihujwe?',
    ],
  },
} as const

interface Props extends SectionProps {
  /**
   * Called after the cloud's settings were accepted, not after a publication, since only
   * acceptance changes the settings on this desktop.
   */
  readonly onAccepted: () => void
}

/** The owner compares this desktop's settings with the cloud's, and takes or publishes them. */
export function SharedSettingsSection({ connection: { status, busy, run, refresh }, onAccepted }: Props) {
  const api = useApi()
  const { l } = useText()
  // Undefined until a comparison succeeds. While it is set, the differences and the button for the
  // cloud's version are shown, and the publishing form is opened if sharing is on.
  const [review, setReview] = useState<Review>()
  const { revision, publicationPending } = status.businessConfiguration
  const isShared = sharesSettings(status)
  const say = ([english, kinyarwanda]: Bilingual) => l(english, kinyarwanda)

  // Runs inside `run`, which receives whatever is thrown here. An earlier review stays in place if
  // a new comparison fails.
  async function reviewSharedSettings() {
    try {
      setReview(await api.syncV201.reviewConfiguration())
    } catch (failure) {
      // The code may be part of a longer message, hence `includes`. Only this case is reworded,
      // because it has a remedy on this page; other failures go on unchanged.
      if (!messageOf(failure).includes('business_configuration_pending')) throw failure
      throw new Error(
        l(
          'No shared business settings have been published yet. Enable Business settings above, then confirm and save sharing choices using your online Owner account. Compare with Cloud after the first publication.',
          'Nta genamiterere ry’ubucuruzi riroherezwa kuri Cloud. Emerera Igenamiterere ry’ubucuruzi hejuru, wemeze konti ya Owner ubike amahitamo. Hanyuma ugereranye.',
        ),
      )
    }
  }

  async function applySharedSettings(choice: keyof typeof choices) {
    const { label, question } = choices[choice]
    // The review is kept when the owner cancels, so the comparison can still be read and decided.
    if (!(await askConfirm({ title: say(question), confirmLabel: say(label) }))) return
    // Publishing is offered without a comparison too, so there may be no review at this point. The
    // button for the cloud's version is drawn only beside one.
    const reviewId = review?.reviewId ?? ''
    // The method is taken off its object and called on its own, so both must work without `this`.
    const decide = choice === 'cloud' ? api.syncV201.acceptConfiguration : api.syncV201.publishConfiguration
    await run(async () => {
      // The review is dropped whether the decision succeeds or fails. After a failure the owner
      // has to compare again, and so cannot decide twice on the same `reviewId`.
      await decide({ reviewId }).finally(() => setReview(undefined))
      // Skipped when `decide` fails, as are the refresh and the toast, because the rejection
      // leaves this function.
      if (choice === 'cloud') onAccepted()
      await refresh()
      toast.success(l('Shared settings saved.', 'Igenamiterere rihuriweho ryabitswe.'))
    })
  }

  // Any pending publication changes this line, whereas the comparison button and the form below
  // test for exactly 1. At revision 0 with nothing pending there is no comparison button; at
  // revision 0 with 1 pending there is, provided sharing is on.
  const standing = publicationPending
    ? l('Local publication waiting', 'Impinduka zitegereje koherezwa')
    : l(
        'Owner changes can be reviewed and shared here.',
        'Impinduka za nyir’ubucuruzi zisuzumirwa kandi zigahurizwa hano.',
      )
  return (
    <Part
      id="shared-settings"
      title={l('Shared business settings', 'Igenamiterere ry’ubucuruzi rihuriweho')}
      description={`${l('Revision', 'Ivugurura')}: ${revision} · ${standing}`}
      action={
        // A first publication that the cloud refused can be settled only by a comparison.
        isShared &&
        (revision > 0 || publicationPending === 1) && (
          <Button disabled={busy} onClick={() => run(reviewSharedSettings)}>
            {l('Compare with Cloud', 'Gereranya n’ibiri kuri Cloud')}
          </Button>
        )
      }
    >
      <Standing status={status} />
      {review && (
        <>
          <Differences review={review} />
          <div className="row">
            <Button look="primary" disabled={busy} onClick={() => applySharedSettings('cloud')}>
              {say(choices.cloud.label)}
            </Button>
          </div>
        </>
      )}
      <Disclosure
        title={l('Share this device’s business settings', 'Sangira igenamiterere ry’iki gikoresho')}
        open={isShared && (lacksFirstSettings(status) || publicationPending === 1 || review !== undefined)}
      >
        <div className="row">
          <p className="muted grow">
            {l(
              'If business-settings sharing is on, ORVANTA publishes these settings using your current Owner login. Conflicting changes still require review.',
              'Niba gusangira igenamiterere bifunguye, ORVANTA iryohereza ukoresheje konti ya Owner winjiriyemo. Impinduka zitandukanye zisaba gusuzumwa.',
            )}
          </p>
          <Button disabled={busy || !isShared} onClick={() => applySharedSettings('local')}>
            {say(choices.local.label)}
          </Button>
        </div>
      </Disclosure>
    </Part>
  )
}

/**
 * Picks one explanation, and the order matters: sharing that is off comes first, then a missing
 * first publication, and only then the last error. Otherwise a desktop that shares nothing could
 * be told to publish.
 */
function Standing({ status }: { readonly status: SyncStatus }) {
  const { l } = useText()
  const { last_error } = status.businessConfiguration
  if (!sharesSettings(status))
    return (
      <StateBox
        tone="info"
        title={l('Business settings stay on this PC', 'Igenamiterere riguma kuri iyi mudasobwa')}
        detail={l(
          'Cloud sharing of Business settings is off. Turn it on above and save with the online Owner account only if you want other devices to receive these settings.',
          'Kohereza igenamiterere kuri Cloud birazimye. Bifungure hejuru kandi ubike ukoresheje konti ya Owner niba ushaka ko ibindi bikoresho biribona.',
        )}
      />
    )
  if (lacksFirstSettings(status))
    return (
      <StateBox
        tone="warn"
        title={l('First settings publication needed', 'Igenamiterere rya mbere rigomba koherezwa')}
        detail={l(
          'This computer has not confirmed its first published Business Settings revision. Use the expanded Publish local settings form below with your online Owner account. You do not need to change Cloud sharing choices or reset this business.',
          'Iyi mudasobwa ntiremeza igenamiterere rya mbere ryoherejwe kuri Cloud. Koresha ifishi ifunguye yo Kohereza igenamiterere hepfo ukoresheje konti ya Owner. Nta mpamvu yo guhindura amahitamo ya Cloud cyangwa gusiba ubucuruzi.',
        )}
      />
    )
  // The general text for an error that has no advice of its own.
  const needsReview = l(
    'A shared-setting update needs review. Compare both versions before replacing local changes.',
    'Hari igenamiterere rikeneye gusuzumwa. Banza ugereranye mbere yo gusimbuza ibyahinduwe hano.',
  )
  // Where something here keeps them from being shared, a comparison would fail by it, too.
  const reason = last_error && adviceFor(last_error) ? last_error : needsReview
  // Without a `last_error` the notice gets that empty value instead of the general text, so no
  // review is asked for when nothing went wrong.
  return <Notice type="warning" message={last_error && reason} />
}

/**
 * Display names for the section keys of a review. The lookup may miss: a key not listed here is
 * shown as it is, so a new section still appears, though untranslated.
 */
const sectionNames: Readonly<Record<string, Bilingual>> = {
  currencies: ['Currencies', 'Amafaranga akoreshwa'],
  expenseCategories: ['Expense categories', 'Ibyiciro bya dépenses'],
  expensePolicy: ['Staff spending rules', 'Amabwiriza y’amafaranga abakozi bakoresha'],
  profile: ['Business profile', 'Umwirondoro w’ubucuruzi'],
  tax: ['Taxes', 'Imisoro'],
  taxDelegations: ['Tax permissions', 'Uburenganzira ku misoro'],
  tenderPolicy: ['Tender permissions', 'Uburenganzira ku masoko'],
}

/**
 * Summarizes first, then goes into detail. Profile changes come as rows and fit one table of local
 * against cloud, while the other sections have no common shape and are shown side by side as text.
 */
function Differences({ review }: { readonly review: Review }) {
  const { l } = useText()
  const thisDevice = l('This device', 'Iki gikoresho')
  // Serves both the summary line and the headings of the sections, so a section bears the same
  // name in both. With no changed sections, the joined names are empty and the summary says
  // "None".
  const nameOf = (section: string) => l(...(sectionNames[section] ?? [section, section]))
  const changed = l('Changed sections', 'Ibyahindutse')
  return (
    <>
      <p>
        {l('Cloud revision', 'Ivugurura ryo kuri Cloud')}: {review.revision}. {changed}:{' '}
        <b>{review.changedSections.map(nameOf).join(', ') || l('None', 'Nta na kimwe')}</b>
      </p>
      {review.profileChanges.length > 0 && (
        <Comparison
          label={changed}
          heads={[l('Setting', 'Igenamiterere'), thisDevice, 'Cloud']}
          rows={review.profileChanges}
        />
      )}
      {review.sectionChanges.map(({ key, local, cloud }) => (
        <Disclosure key={key} title={nameOf(key)}>
          <div className="fields">
            <Version label={thisDevice} section={local} />
            <Version label="Cloud" section={cloud} />
          </div>
        </Disclosure>
      ))}
    </>
  )
}

/**
 * Takes a section of any shape, printed as JSON indented by two spaces. `JSON.stringify` returns
 * undefined for an undefined section, which becomes a dash; a null section is printed as `null`.
 */
function Version({ label, section }: { readonly label: string; readonly section: unknown }) {
  return (
    <figure className="connected-version">
      <figcaption>{label}</figcaption>
      <pre>{JSON.stringify(section, null, 2) ?? '—'}</pre>
    </figure>
  )
}
