/*
 * Lets the owner decide what goes to the Cloud, with one main switch and one for each category.
 * The same switches serve two places: the preview gives them no choice, so they stand off and
 * disabled, while the connected section gives them the policy from the shared status. A moved
 * switch hands the whole new choice upwards, and it is saved at once together with the revision of
 * the policy on screen. Until the status has been fetched again, the choice being saved is shown
 * in place of the old policy.
 */
import { useState } from 'react'
import { Notice, Switch, toast, useApi, useText } from '../../kit/index.ts'
import type { SectionProps } from './connection.ts'
import { Part } from './parts.tsx'
import { cloudSharingCategories } from './sharing.ts'
import type { SyncStatus } from './summary.ts'

/**
 * The part of the policy that the owner decides. The revision stays out of it, because it is read
 * from the policy when a save begins.
 */
type Choice = Pick<NonNullable<SyncStatus['cloudSharing']>, 'enabled' | 'domains'>

interface SwitchesProps {
  /** None before the business is connected: all are off. */
  readonly choice?: Choice
  /**
   * Goes under the main switch only. The categories bring their own help from the list.
   */
  readonly help: string
  readonly disabled: boolean
  /**
   * Receives the complete choice, not just the switch that moved, so the caller can save it
   * without merging anything.
   */
  readonly onChange?: (choice: Choice) => void
}

/**
 * Without a choice the handlers do nothing, because there are no domains to carry over. With one,
 * the main switch changes only `enabled` and keeps the domains, so a pause does not lose what was
 * selected. A category replaces its own entry: with sales and customers on, turning customers off
 * hands up sales on and customers off.
 */
function Switches({ choice, help, disabled, onChange }: SwitchesProps) {
  const { l } = useText()
  return (
    <div className="connected-switches">
      <Switch
        label={l('Enable Cloud sharing', 'Emerera gusangira amakuru na Cloud')}
        help={help}
        value={choice?.enabled ?? false}
        disabled={disabled}
        onChange={(enabled) => choice && onChange?.({ enabled, domains: choice.domains })}
      />
      {cloudSharingCategories.map(({ domain, name: [name, izina], help: [english, kinyarwanda] }) => (
        <Switch
          key={domain}
          label={l(name, izina)}
          help={l(english, kinyarwanda)}
          value={choice?.domains[domain] ?? false}
          disabled={disabled}
          onChange={(on) => choice && onChange?.({ ...choice, domains: { ...choice.domains, [domain]: on } })}
        />
      ))}
    </div>
  )
}

/**
 * Used by the preview and by the connected section, so the heading stays the same once the
 * business connects.
 */
const title = ['What to share with Cloud', 'Amakuru yo kohereza kuri Cloud'] as const

/** What the owner will be able to choose. */
export function SharingPreview() {
  const { l } = useText()
  return (
    <Part
      label={l('Cloud sharing preferences', 'Amahitamo yo gusangira')}
      title={l(...title)}
      description={l(
        'Once this business is connected, you choose what to share. Selling and stock work continue offline.',
        'Ubu bucuruzi nibumara guhuzwa, ni wowe uzahitamo ibyo usangira. Kugurisha no gucunga stock birakomeza nta interineti.',
      )}
    >
      <Switches disabled help={l('Available after this business connects', 'Biboneka ubu bucuruzi bumaze guhuzwa')} />
    </Part>
  )
}

/**
 * Needs a policy in the status to show any switch. Without one it shows only the notice about
 * connecting.
 */
export function SharingSection({ connection: { status, busy, run, refresh } }: SectionProps) {
  const api = useApi()
  const { l } = useText()
  // Holds a choice only while its save is under way. Without it the switch would show its old
  // position until the refreshed status arrived.
  const [saving, setSaving] = useState<Choice>()
  const { cloudSharing: policy, notShared } = status
  // The choice being saved comes first, then the policy. Both are undefined when no policy has
  // arrived and nothing is being saved.
  const choice = saving ?? policy

  // Meant to run inside `run`, which reports what it throws. The revision comes separately, from
  // the policy that was on screen when the switch moved.
  async function saveCloudSharing({ enabled, domains }: Choice, expectedRevision: number) {
    // Picks the two fields out, since a category's handler spreads the policy itself and so brings
    // its other fields along.
    setSaving({ enabled, domains })
    // The refresh follows a failed save as well as a good one, so after a failure the switches
    // return to the stored policy. It is awaited before anything below runs, so the message comes
    // when the new status is already there.
    const { setupWarning } = await api.syncV201
      .updateCloudSharing({ enabled, domains, expectedRevision })
      .finally(() => refresh().then(() => setSaving(undefined)))
    // The choice is already stored at this point. Throwing takes nothing back: it only puts the
    // warning where failures are shown and skips the success message.
    if (setupWarning)
      throw new Error(
        l(
          `Your sharing choice was saved. Employee access needs an automatic secure retry: ${setupWarning}`,
          `Amahitamo yabitswe. Konti z’abakozi zizongera kugerageza mu mutekano: ${setupWarning}`,
        ),
      )
    toast.success(
      l(
        'Cloud sharing updated. Offline operations remain available.',
        'Gusangira kuri Cloud byavuguruwe. Akazi katari kuri interineti karakomeza.',
      ),
    )
  }

  // Each warning is judged by itself, so several can show together. Sales on with customers off
  // gives the first, inventory on without finance the second. The third also looks at `enabled`:
  // with sharing paused it shows even if settings are selected.
  return (
    <Part
      title={l(...title)}
      description={l(
        'You control what leaves this computer. Offline work continues.',
        'Ni wowe uhitamo amakuru ava kuri iyi mudasobwa. Akazi kadakeneye interineti karakomeza.',
      )}
    >
      {policy && choice ? (
        <>
          <Switches
            choice={choice}
            disabled={busy}
            help={l(
              'Pause or resume sending the selected records. Previously shared Cloud history stays intact.',
              'Hagarika cyangwa ukomeze kohereza amakuru wahisemo. Amateka yoherejwe agumaho.',
            )}
            onChange={(choice) => run(() => saveCloudSharing(choice, policy.revision))}
          />
          <div className="connected-advice small">
            <p className="muted">
              {l(
                'Each switch saves immediately using your signed-in Owner access.',
                'Buri buto ihita ibika amahitamo ukoresheje konti ya Owner winjiriyemo.',
              )}
            </p>
            {choice.domains.sales !== choice.domains.customers && (
              <p className="warn">
                {l(
                  'Share sales and customers together, or other computers show wrong debts.',
                  'Ibyagurishijwe n’abakiriya bisangirwe hamwe, bitabaye ibyo izindi mudasobwa zerekana imyenda itari yo.',
                )}
              </p>
            )}
            {choice.domains.inventory && !choice.domains.finance && (
              <p className="warn">
                {l(
                  'Share finance with the inventory, or other computers show paid suppliers as still owed.',
                  'Imari isangirwe hamwe na stock, bitabaye ibyo izindi mudasobwa zerekana amadeni ya suppliers yishyuwe nk’atarishyurwa.',
                )}
              </p>
            )}
            {!(choice.enabled && choice.domains.settings) && (
              <p className="warn">
                {l(
                  'A computer that joins without the business settings sells without tax.',
                  'Mudasobwa yinjira itabonye igenamiterere ry’ubucuruzi igurisha itabaze umusoro.',
                )}
              </p>
            )}
          </div>
          {notShared > 0 && (
            <Notice
              type="info"
              message={l(
                `${notShared} local records are not shared under this policy.`,
                `${notShared} amakuru yo kuri mudasobwa ntiyoherezwa kubera aya mahitamo.`,
              )}
            />
          )}
        </>
      ) : (
        <Notice
          type="info"
          message={l(
            'Connect to Cloud to load sharing controls.',
            'Huza interineti kugira ngo igenamiterere rya Cloud riboneke.',
          )}
        />
      )}
    </Part>
  )
}
