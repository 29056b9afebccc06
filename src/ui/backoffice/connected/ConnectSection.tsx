/*
 * Connects the business on this computer to the shared server, either with an account or with a
 * setup credential. The form gathers both kinds of input in one state, and submitting it enrols
 * the device through the matching call and passes the new status to the connection. Known refusals
 * are replaced by advice before the error reaches the page. Two further buttons create a separate
 * workspace for another business, which ends in a restart.
 */
import { type FormEvent, useState } from 'react'
import { quillMart } from '../../bridge.ts'
import {
  askConfirm,
  Button,
  Disclosure,
  Field,
  goOnByEnter,
  messageOf,
  PasswordField,
  Segmented,
  toast,
  useApi,
  useFields,
  usePageError,
  useText,
} from '../../kit/index.ts'
import type { Bilingual } from '../../text/texts.ts'
import { type SectionProps, untilRestart } from './connection.ts'
import { Part } from './parts.tsx'

/** Refusals after which an owner might begin anew and lose the books: each says what to do in its place. */
const enrolErrors: readonly (readonly [RegExp, Bilingual])[] = [
  [
    /tax groups/,
    [
      'This business uses tax groups, and they work on one computer only. If it were connected, it could no longer sell. Nothing was changed: go on selling here without the connection.',
      'Ubu bucuruzi bukoresha amatsinda y’imisoro, kandi akora kuri mudasobwa imwe gusa. Buhujwe, ntibwakongera kugurisha. Nta cyahindutse: komeza ugurishirize hano utabuhuje.',
    ],
  ],
  [
    /invalid_or_archived_branch/i,
    [
      'This Desktop’s branch is not registered for this business in Velkor Cloud. Ask Velkor support to open this business in Kelmora → Tarvik and verify this Desktop’s branch. Retry Connect afterward. Do not reset the database or create a second business.',
      'Ishami ry’iyi mudasobwa ntiryanditswe kuri Cloud y’ubu bucuruzi. Saba support ya Velkor gufungura ubu bucuruzi muri Kelmora → Tarvik no kugenzura ishami ry’iyi mudasobwa. Ongera ugerageze guhuza; ntusibe database cyangwa ngo ukore ubundi bucuruzi.',
    ],
  ],
  [
    /business.*mismatch|different business/is,
    [
      'This Desktop and the Cloud business have different identities. Ask Velkor to check this business; do not create another business or reinstall. If this business was begun here by mistake, change its name under Settings, then choose “Join another business” below.',
      'Iyi mudasobwa n’ubucuruzi bwo kuri Cloud ntibihuje umwirondoro. Saba Velkor kugenzura ubu bucuruzi; ntukore ubundi bucuruzi cyangwa ngo ushyireho porogaramu bundi bushya. Niba ubu bucuruzi bwatangijwe hano ku bw’ikosa, banza uhindure izina ryabwo mu Igenamiterere, hanyuma uhitemo “Injira mu bundi bucuruzi” hasi aha.',
    ],
  ],
]

/** Connects the business that is on this computer, with all its history. */
export function ConnectSection({ connection }: SectionProps) {
  const api = useApi()
  const { t, l } = useText()
  const { clearError } = usePageError()
  // The server address and device name belong to the connection, not to this form; the advanced
  // fields at the bottom change them through its setters.
  const { busy, run, show, serverUrl, deviceName, status } = connection
  const [method, setMethod] = useState<'account' | 'credential'>('account')
  // One state for both methods, so switching back and forth keeps what was typed.
  const { values, field } = useFields({ email: '', password: '', ownerToken: '' })
  // Only the email is trimmed here. Spaces can be part of a password, so it stays as typed.
  const [email, { password, ownerToken }] = [values.email.trim(), values]
  // Holds a text rather than a boolean and is only tested for truth. The account method needs
  // email and password, the other one just the credential; the server address is required for
  // both.
  const connectFormReady = serverUrl.trim() && (method === 'account' ? email && password : ownerToken.trim())
  const credential = l('Operator setup credential', 'Kode yo gutegura yatanzwe na Velkor')

  function enrollErrorText(failure: unknown): string {
    // The first matching pattern wins, so a new entry that overlaps another has to be placed with
    // care. The patterns have no `g` flag, which would make `test` remember its position between
    // calls. A message that matches none is shown in its own words.
    const advice = enrolErrors.find(([words]) => words.test(messageOf(failure)))?.[1]
    return advice ? l(...advice) : messageOf(failure)
  }

  // Handles no errors itself beyond rewording them: it has to be called through `run`, as `submit`
  // does.
  async function connectDesktop() {
    // `as const` keeps the mode as the literal “existing” instead of a plain string. The address
    // and name are trimmed once for both calls.
    const device = { serverUrl: serverUrl.trim(), name: deviceName.trim(), mode: 'existing' } as const
    // Only starts the request. Awaiting it below lets both methods share the same error handling.
    const enrolment =
      method === 'account'
        ? api.syncV201.accountEnroll({ ...device, email, password })
        : api.syncV201.enroll({ ...device, ownerToken })
    // A failure is thrown again with the advice as its message, so neither `show` nor the success
    // message is reached.
    show(await enrolment.catch((failure) => Promise.reject(new Error(enrollErrorText(failure)))))
    toast.success(
      l('This Desktop is securely connected to Orvanta.', 'Iyi mudasobwa yahujwe na Orvanta mu buryo bwizewe.'),
    )
  }

  // Without `preventDefault` the browser would submit the form itself and reload the page.
  const submit = (event: FormEvent) => {
    event.preventDefault()
    // The same condition that enables the button, checked again where the work starts.
    if (connectFormReady) run(connectDesktop)
  }
  /** Nothing takes a business off this computer again. */
  async function startOtherBusiness(mode: 'start' | 'join') {
    // One question for both modes, marked as dangerous because the step can't be taken back from
    // here.
    const question = {
      title: l('Put another business on this computer?', 'Gushyira ubundi bucuruzi kuri iyi mudasobwa?'),
      message: l(
        'Orvanta starts anew now, and from then on asks at each start which business to open.',
        'Orvanta irahita yongera gutangira, kandi kuva ubwo izajya ibaza ubucuruzi bwo gufungura buri uko itangiye.',
      ),
      confirmLabel: t('continue'),
      danger: true,
    }
    // The workspace is created only after the confirmation, and `mode` is all that tells starting
    // from joining. `untilRestart` wraps the call since the program is about to start anew.
    if (await askConfirm(question)) await run(() => untilRestart(quillMart.workspace.create({ mode })))
  }

  // The buttons for another business and the advanced fields stand outside the form, so using them
  // never submits it. The advice to make a new backup appears only while the status has no server
  // address.
  return (
    <Part
      id="connect"
      eyebrow={l('Corvanet', 'Ubucuruzi buhujwe')}
      title={l('Connect this existing business', 'Huza ubu bucuruzi busanzwe')}
      description={l(
        'The existing history stays on this PC and becomes the shared history of this business. Internet is optional after enrollment.',
        'Amateka asanzwe y’ubu bucuruzi aguma kuri iyi mudasobwa kandi ni yo ahuzwa. Internet ntiba ngombwa nyuma yo guhuza.',
      )}
    >
      <form className="stack" onSubmit={submit}>
        <fieldset className="connected-method" disabled={busy}>
          <legend>{l('Choose how to connect', 'Hitamo uko wihuza')}</legend>
          <Segmented
            label={l('Connection method', 'Uburyo bwo kwinjira')}
            options={[
              ['account', l('Business account', 'Konti y’ubucuruzi')],
              ['credential', credential],
            ]}
            value={method}
            onChange={(chosen) => {
              // An error from the other method would no longer fit the fields on screen, so it is
              // cleared together with the switch.
              setMethod(chosen)
              clearError()
            }}
          />
          <p className="muted small">
            {l(
              'Use your business account or the one-time credential issued by Velkor. Device details are set automatically.',
              'Koresha konti y’ubucuruzi cyangwa kode yatanzwe na Velkor. Amakuru y’igikoresho ashyirwaho ku buryo bwikora.',
            )}
          </p>
        </fieldset>
        {method === 'account' ? (
          <div className="fields">
            <Field
              label={l('Orvanta account email', 'Imeyili ya konti ya Orvanta')}
              type="email"
              autoComplete="username"
              placeholder="owner@example.com"
              {...field('email')}
              onKeyDown={goOnByEnter}
            />
            <PasswordField
              label={l('Password', 'Ijambo ry’ibanga')}
              autoComplete="current-password"
              {...field('password')}
            />
          </div>
        ) : (
          <PasswordField
            label={credential}
            autoComplete="off"
            placeholder={l('Paste one-time credential', 'Shyiramo kode yo gutegura')}
            {...field('ownerToken')}
          />
        )}
        <div className="row">
          <Button
            type="submit"
            look="primary"
            icon="join"
            busy={busy}
            busyLabel={l('Connecting…', 'Birimo guhuzwa…')}
            disabled={!connectFormReady}
          >
            {l('Connect this business', 'Huza ubu bucuruzi')}
          </Button>
          <p className="muted small grow">
            {l(
              'Afterwards everyone signs in once more, with the same password.',
              'Nyuma yaho buri wese yongera kwinjira rimwe, akoresheje ijambo ry’ibanga risanzwe.',
            )}{' '}
            {!status.serverUrl &&
              l(
                'Then create a backup: earlier ones can’t be restored here any more.',
                'Hanyuma ukore backup: iza mbere yaho ntizizaba zikigarurwa hano.',
              )}
          </p>
        </div>
      </form>
      <div className="row wrap">
        <Button icon="add" disabled={busy} onClick={() => startOtherBusiness('start')}>
          {l('Start another business', 'Tangira ubundi bucuruzi')}
        </Button>
        <Button icon="add" disabled={busy} onClick={() => startOtherBusiness('join')}>
          {l('Join another business', 'Injira mu bundi bucuruzi')}
        </Button>
      </div>
      <Disclosure title={l('Advanced / support', 'Ibisobanuro bya support')}>
        <div className="fields">
          <Field
            label={l('Server URL', 'Aderesi ya seriveri')}
            type="url"
            spellCheck={false}
            value={serverUrl}
            onChange={connection.setServerUrl}
          />
          <Field
            label={l('Device name (optional)', 'Izina ry’igikoresho (si ngombwa)')}
            placeholder={l('Identified automatically', 'Kimenyeshwa ku buryo bwikora')}
            value={deviceName}
            onChange={connection.setDeviceName}
          />
        </div>
      </Disclosure>
    </Part>
  )
}
