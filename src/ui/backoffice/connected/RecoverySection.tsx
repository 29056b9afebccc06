/*
 * Holds the two drastic steps for a desktop's connection: dropping its local enrolment, and
 * restoring the business onto it from a backup. Both ask for confirmation before the destructive
 * call and run through the connection's `run`, whose `busy` disables their buttons. A recovery
 * starts with `claim` and, if it does not finish, goes on with `resume`; the recovery state in
 * `connection.status` decides which of the two is open. Back-end failures are reworded before they
 * reach `run`.
 */
import { useState } from 'react'
import {
  askConfirm,
  Button,
  Disclosure,
  Field,
  messageOf,
  Notice,
  PasswordField,
  toast,
  useApi,
  useFields,
  useText,
} from '../../kit/index.ts'
import type { Bilingual } from '../../text/texts.ts'
import { isCode, type SectionProps } from './connection.ts'
import { Part } from './parts.tsx'

/** Ends the enrolment on this desktop. It is also the way to a new one, once the cloud refuses the device. */
export function ForgetConnection({ connection: { run, busy, show } }: SectionProps) {
  const api = useApi()
  const { l } = useText()
  const label = l('Forget this PC connection', 'Kuraho ihuza ry’iyi mudasobwa')
  // The confirmation stands outside `run`, so cancelling leaves the connection untouched and not
  // busy.
  async function forgetLocalEnrollment(): Promise<void> {
    const message = l(
      'Forget only this PC’s local Velkor enrollment? This does not delete business history from Velkor. Connect it again within a day: after that, selling can stop here.',
      'Kuraho gusa ihuzwa rya Velkor kuri iyi mudasobwa? Ibi ntibisiba amateka y’ubucuruzi kuri Velkor. Ongera uyihuze bitarenze umunsi umwe: nyuma yaho kugurisha hano bishobora guhagarara.',
    )
    if (!(await askConfirm({ title: label, message, confirmLabel: label, danger: true }))) return
    await run(async () => {
      // The answer of `forgetLocal` is handed straight to `show`, so this step needs no separate
      // refresh. The success toast follows only if the call did not fail.
      show(await api.syncV201.forgetLocal())
      toast.success(l('Local enrollment was cleared.', 'Ihuza ryo kuri iyi mudasobwa ryakuweho.'))
    })
  }
  return (
    <div id="forget" className="connected-forget" tabIndex={-1}>
      <Button look="text danger" disabled={busy} onClick={forgetLocalEnrollment}>
        {label}
      </Button>
    </div>
  )
}

/** With the next step, where the back end's words leave that open. */
function failureOf(error: unknown): Bilingual {
  const message = messageOf(error)
  // Compared with the whole sentence, so a change to the back end's wording would lose this advice
  // and fall through to the general cases below.
  if (message === 'The imported recovery key does not match this backup')
    return [
      'This computer does not hold the recovery key of this backup. Import it under Data protection & reports → Business Continuity, then resume the recovery.',
      'Iyi mudasobwa ntifite recovery key y’iyi kopi. Yishyiremo muri Kubika amakuru & raporo → Business Continuity, hanyuma ukomeze gusubizaho amakuru.',
    ]
  // Readable messages pass through as they are; a bare code is wrapped in a sentence that tells
  // the user what to do with it.
  if (!isCode(message)) return [message, message]
  return [
    `Velkor did not accept this step of the recovery. Try again, or give Velkor support this code: ${message}`,
    `Velkor ntiyemeye iyi ntambwe yo gusubizaho amakuru. Ongera ugerageze, cyangwa uhe support ya Velkor iyi kode: ${message}`,
  ]
}

/**
 * `catchingUp` is not a failure: the restore is done, but the recovery must be resumed later to
 * complete.
 */
const outcomes = {
  completed: ['Replacement-device recovery completed.', 'Gusubizaho amakuru ku gikoresho gishya byarangiye.'],
  catchingUp: [
    'The backup is restored, but synchronization has not caught up yet. Resume the recovery once it has.',
    'Kopi yasubijweho, ariko guhuza amakuru ntibirarangira. Komeza gusubizaho amakuru nibirangira.',
  ],
} as const satisfies Record<string, Bilingual>

/** Makes this computer the successor of a lost one. */
export function RecoverySection({ connection }: SectionProps) {
  const api = useApi()
  const { l } = useText()
  const { run, busy, refresh, status } = connection
  // The grant and the password live only in this form's state and are emptied after a successful
  // step.
  const { values, field, set } = useFields({ grant: '', password: '' })
  // Names the step started from this form, so that just its own button shows progress. It also
  // hides the notice about an active recovery, which would otherwise appear in the middle of the
  // user's own attempt.
  const [started, setStarted] = useState<'claim' | 'resume'>()
  const { password } = values
  // A backup that can't be had needs another grant. Once it is in place, a second restore would undo what was sold since.
  const restored = status.recovering === 'restored'
  // Built anew at each render, so the button's checks and the request use the same trimmed values.
  // A server address of spaces alone becomes empty and keeps the claim button disabled, while a
  // blank device name gets the default. The password is not trimmed, as spaces may belong to it.
  const claim = {
    serverUrl: connection.serverUrl.trim(),
    claimToken: values.grant.trim(),
    deviceName: connection.deviceName.trim() || 'Replacement Shop Laptop',
    password,
  }
  const recoverLabel = l('Recover onto this device', 'Subiza amakuru kuri iki gikoresho')
  const working = l('Recovering…', 'Birasubizwaho…')

  // Shared by both buttons. Resuming needs the password alone, since the grant was already used by
  // the claim, and it asks no further question.
  const recover = (way: 'claim' | 'resume') =>
    run(async () => {
      setStarted(way)
      const outcome = way === 'claim' ? api.recoveryV24.claim(claim) : api.recoveryV24.resume({ password })
      // The failure is replaced by an error in the user's language, which `run` then receives.
      // `finally` clears the progress mark on either outcome; without it, a failed attempt would
      // leave the button looking busy.
      const { databaseReplaced, completed } = await outcome
        .catch((error) => Promise.reject(new Error(l(...failureOf(error)))))
        .finally(() => setStarted(undefined))
      // Reached only on success, so a failed attempt keeps both entries for another try. It comes
      // before the early return below, so the grant and password are cleared even when the
      // database was replaced.
      set({ grant: '', password: '' })
      // Everybody is signed out: the next poll leads to the sign-in screen.
      if (databaseReplaced) return
      // Refreshed before the toast, so the status, and with it the resume button, is up to date
      // when the result is announced.
      await refresh()
      if (completed) toast.success(l(...outcomes.completed))
      else toast.info(l(...outcomes.catchingUp))
    })
  async function claimRecovery(): Promise<void> {
    const message = l(
      'Recover this business onto this replacement device? A safety snapshot of current local data will be created first.',
      'Gusubiza ubu bucuruzi kuri iki gikoresho gishya? Mbere na mbere hazabikwa kopi y’umutekano y’amakuru ari kuri iyi mudasobwa.',
    )
    // Only the claim is confirmed here, because it is the step that begins replacing this
    // computer's data.
    if (await askConfirm({ title: recoverLabel, message, confirmLabel: recoverLabel, danger: true }))
      await recover('claim')
  }

  return (
    <Disclosure title={l('Advanced recovery / support', 'Gusubizaho amakuru / support')}>
      <Part
        id="recovery"
        eyebrow={l('Owner · Business continuity', 'Nyir’ubucuruzi · Gukomeza ubucuruzi')}
        title={l('Replace a failed PC safely', 'Simbuza mudasobwa yangiritse mu buryo bwizewe')}
        description={l(
          'Use a one-time recovery grant after importing the customer-held recovery key. ORVANTA safety-backs up this PC, restores the protected snapshot, adopts a new device identity and catches up to a recovery-specific server checkpoint.',
          'Koresha kode y’igihe gito nyuma yo kwinjiza urufunguzo rw’umutekano rw’umukiriya. ORVANTA ibanza kubika kopi y’umutekano, igasubizaho amakuru arinzwe, igaha igikoresho indangamuntu nshya kandi igahuza kugeza ku rwego rwemejwe na seriveri.',
        )}
      >
        {status.recovering && !started && (
          <Notice
            type="warning"
            message={l(
              'A recovery is already active. Resume it instead of claiming another grant.',
              'Gusubizaho amakuru birasanzwe biri gukorwa. Bikomeze aho gutangira indi kode.',
            )}
          />
        )}
        <div className="stack">
          <Field
            type="password"
            label={l('One-time recovery grant', 'Kode y’igihe gito yo gusubizaho amakuru')}
            placeholder={l('Paste recovery grant', 'Shyiramo kode yo gusubizaho')}
            disabled={restored}
            {...field('grant')}
          />
          <PasswordField
            label={l('Owner password', 'Ijambo ry’ibanga rya Nyir’ubucuruzi')}
            placeholder={l('Required for destructive restore', 'Rikenewe mbere yo gusimbuza amakuru')}
            autoComplete="current-password"
            {...field('password')}
          />
        </div>
        <div className="row wrap">
          <Button
            look="primary"
            disabled={busy || restored || !claim.serverUrl || !claim.claimToken || !password}
            busy={started === 'claim'}
            busyLabel={working}
            onClick={claimRecovery}
          >
            {recoverLabel}
          </Button>
          <Button
            disabled={busy || !status.recovering || !password}
            busy={started === 'resume'}
            busyLabel={working}
            onClick={() => recover('resume')}
          >
            {l('Resume recovery', 'Komeza gusubizaho amakuru')}
          </Button>
        </div>
      </Part>
    </Disclosure>
  )
}
