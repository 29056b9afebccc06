/*
 * Connects a computer to an existing business in two requests. The first sends the code, username
 * and password and brings back the account with its branches; the second completes the join for
 * one branch. A single branch is taken at once, so one press makes both requests; otherwise the
 * person chooses first. While the answer is not ready, a text tells the stage and the same button
 * asks again. Any edit of the sign-in drops the preview and leads back to the first request.
 */
import './join.css'
import { type FormEvent, type KeyboardEvent, useEffect, useRef, useState } from 'react'
import { type Answer, quillMart } from '../../bridge.ts'
import { goToNext } from '../../kit/hands/nextField.ts'
import {
  Button,
  Facts,
  Field,
  Icon,
  type Language,
  Notice,
  PasswordField,
  SelectField,
  TextProvider,
  useAction,
  usePageError,
  useText,
} from '../../kit/index.ts'
import type { Bilingual } from '../../text/texts.ts'
import { Brand, LanguageChoice } from '../EntryCard.tsx'
import { describeJoinError } from './joinErrors.ts'

/**
 * Taken from the bridge, so that it changes along with the request's answer.
 */
type Preview = Answer<'join', 'onlinePreview'>

/**
 * By the stage that onlineComplete reports, English first, as each pair is spread into l. A stage
 * without an entry is shown by its bare name in both languages, so a new one does not break the
 * form.
 */
const stageTexts: Readonly<Record<string, Bilingual>> = {
  approval_pending: [
    'This computer’s approval is being secured: the Owner gives it in Quorvel → Settings → Devices. Keep this window open or choose Check and continue after reconnecting.',
    'Kwemeza iyi mudasobwa biri gukorwa mu mutekano: nyir’ubucuruzi abikorera muri Quorvel → Ibikoresho. Komeza ufungure cyangwa wongere ugenzure interineti igarutse.',
  ],
  history_pending: [
    'This computer would lack products and payments, and sell without tax. On the first one, in Corvanet & devices, turn on “Inventory and products” and “Business settings” and wait for “Up to date”. Choose Check and continue then, or again now to start without them.',
    'Iyi yabura ibicuruzwa, ubwishyu n’imisoro. Ku ya mbere, muri Guhuza ubucuruzi n’ibikoresho, fungura “Ububiko n’ibicuruzwa” na “Igenamiterere ry’ubucuruzi”, utegereze “Amakuru agezweho”. Hitamo Genzura ukomeze icyo gihe, cyangwa nonaha utangire bidahari.',
  ],
  downloading_records: [
    'Downloading business records. You can resume here after an interruption.',
    'Turimo gukurura amakuru y’ubucuruzi. Ushobora gukomereza hano interineti igarutse.',
  ],
  configuration_pending: [
    'This business chose to share Business Settings, and the initial signed settings are still synchronizing. ORVANTA will retry when the first Desktop is online.',
    'Ubu bucuruzi bwahisemo gusangira igenamiterere, ariko iryo kuri Cloud riracyoherezwa. ORVANTA izongera igerageze igihe mudasobwa ya mbere iri kuri interineti.',
  ],
  staff_access_pending: [
    'Protected employee login is being prepared locally. Keep this setup and check again; no additional Owner approval is needed.',
    'Turategura konti y’umukozi kuri iyi mudasobwa. Komeza gutegereza cyangwa wongere ugenzure; nta kindi cyemezo cya Owner gisabwa.',
  ],
  sync_attention: [
    'Device enrollment is complete, but initial synchronization needs attention. Check the connection and current device status; do not reset or create another business.',
    'Kwemeza byarangiye, ariko guhuza amakuru bwa mbere biracyafite ikibazo. Genzura interineti n’uko igikoresho gihagaze; ntusibe cyangwa ngo ukore ubucuruzi bushya.',
  ],
}

/**
 * These are shown as warnings; other stages, those without a text included, as information.
 */
const warnings = ['history_pending', 'sync_attention']

interface Props {
  readonly onDone: () => void
}

/** An employee brings a new computer into the business, with the sign-in that they use at work. */
export function JoinBusinessScreen({ onDone }: Props) {
  // Held above both parts, because the choice is made in the introduction and the form must follow
  // it.
  const [language, setLanguage] = useState<Language>('en')
  return (
    <TextProvider lang={language}>
      <div className="entry">
        <main className="entry-card join">
          <Introduction onLanguage={setLanguage} />
          <JoinForm onDone={onDone} />
        </main>
      </div>
    </TextProvider>
  )
}

function Introduction({ onLanguage }: { readonly onLanguage: (language: Language) => void }) {
  const { l } = useText()
  return (
    <>
      <Brand tagline={l('Corvanet', 'Ubucuruzi buhujwe')}>
        <LanguageChoice label="Language / Ururimi" english="English" kinyarwanda="Kinyarwanda" onChange={onLanguage} />
      </Brand>
      <div className="entry-title">
        <small className="eyebrow">{l('Join your existing business', 'Injira mu bucuruzi busanzwe')}</small>
        <h1>{l('Connect this Desktop', 'Huza iyi mudasobwa')}</h1>
        <p>
          {l(
            'Use your Business Code and the username and password you already use at work.',
            'Koresha kode y’ubucuruzi, izina ukoresha n’ijambobanga usanzwe ukoresha ku kazi.',
          )}
        </p>
        <aside className="join-offline">
          <Icon name="control" size={20} weight={1.75} />
          <div>
            <b>{l('Work offline', 'Kora nta interineti')}</b>
            <p>
              {l(
                'After the first secure sign-in, continue working offline with this account.',
                'Umaze kwinjira bwa mbere mu mutekano, komeza ukoreshe iyi konti nta interineti.',
              )}
            </p>
          </div>
        </aside>
      </div>
    </>
  )
}

/**
 * Preview and stage tell where the form stands. Without a preview it asks for the sign-in, with
 * one it asks for the branch, and with a stage it offers to check again.
 */
function JoinForm({ onDone }: Props) {
  const { l, lang } = useText()
  const { error, clearError } = usePageError()
  const [run, busy] = useAction()
  const [typed, setTyped] = useState({ businessCode: '', username: '', password: '' })
  const [preview, setPreview] = useState<Preview>()
  // Empty means that no branch is chosen yet.
  const [branchId, setBranchId] = useState('')
  const [stage, setStage] = useState('')
  // The code and username lose their outer spaces. The password goes as typed, since a space may
  // belong to it.
  const signIn = { ...typed, businessCode: typed.businessCode.trim(), username: typed.username.trim() }
  // Before the preview all three entries must be filled; a code of spaces alone is trimmed to
  // nothing and holds the button back. Afterwards only the branch counts, because editing an entry
  // drops the preview.
  const canGoOn = preview ? branchId !== '' : Object.values(signIn).every(Boolean)

  // What is locked during a request loses the focus. It gets it back, so that Enter tries again.
  const sender = useRef<Element>(null)
  // Runs when a request starts and when it ends, and acts only at the end. On the first render
  // there is no sender yet, so the field with autoFocus keeps the focus.
  useEffect(() => {
    if (!busy && sender.current instanceof HTMLElement) sender.current.focus()
  }, [busy])

  // Another code, name or password may be another business or person.
  const field = (name: keyof typeof typed) => ({
    value: typed[name],
    disabled: busy,
    spellCheck: false,
    onChange(text: string) {
      // Only the code is put in capitals. Case in the username and password is left to the person.
      setTyped({ ...typed, [name]: name === 'businessCode' ? text.toUpperCase() : text })
      // Preview, stage and error all belong to the old sign-in and go together. The branch may
      // stay: it counts for nothing without a preview, and begin sets it anew.
      setPreview(undefined)
      setStage('')
      clearError()
    },
  })

  // Takes the branch as an argument, because begin calls it before the state it has just set can
  // be read here.
  async function join(branchId: string) {
    const { ready, stage } = await quillMart.join.onlineComplete({ ...signIn, branchId })
    // Not ready is no failure. The password stays in the form, since the next press sends the same
    // sign-in again.
    if (!ready) return setStage(stage)
    // Set directly and not through field, whose onChange would also drop the preview.
    setTyped({ ...typed, password: '' })
    onDone()
  }

  async function begin() {
    const found = await quillMart.join.onlinePreview(signIn)
    const only = found.branches.length === 1 ? found.branches[0] : undefined
    // Kept before the join is tried. If that fails, the next press repeats only the join and not
    // the preview.
    setPreview(found)
    // One branch is chosen at once. With several, or none, this stays empty and the button is
    // locked until a choice is made.
    setBranchId(only?.branchId ?? '')
    if (only) await join(only.branchId)
  }

  const press = ({ key, target }: KeyboardEvent) => {
    // While something is missing, Enter moves on to the next field. Once all is there, it is left
    // to the browser, which submits the form.
    if (key === 'Enter' && !canGoOn && target instanceof HTMLInputElement) goToNext(target)
  }
  const submit = (event: FormEvent) => {
    event.preventDefault()
    // Noted before the request starts, because the fields are then disabled and the focus is lost.
    sender.current = document.activeElement
    // Rejects again instead of returning the text, so that run still sees a failure, now with a
    // readable message. The language is that of the moment of sending.
    const explained = (failure: unknown) => Promise.reject(new Error(describeJoinError(failure, lang)))
    // The catch stands around both ways, so a failed preview and a failed join are explained
    // alike.
    if (canGoOn) run(() => (preview ? join(branchId) : begin()).catch(explained))
  }
  const joinLabel = stage ? l('Check and continue', 'Genzura ukomeze') : l('Join business', 'Injira mu bucuruzi')

  return (
    <form className="join-form" onSubmit={submit} onKeyDown={press}>
      <Notice message={error} />
      <h2>{l('Sign in to the business', 'Injira mu bucuruzi')}</h2>
      <Field
        label={l('Business Code', 'Kode y’ubucuruzi')}
        placeholder="ZELQ-7K4M"
        autoCapitalize="characters"
        maxLength={20}
        autoFocus
        {...field('businessCode')}
      />
      <div className="fields">
        <Field
          label={l('Your existing username', 'Izina usanzwe ukoresha')}
          autoComplete="username"
          autoCapitalize="none"
          maxLength={40}
          {...field('username')}
        />
        <PasswordField
          label={l('Password', 'Ijambobanga')}
          data-replaced
          autoComplete="current-password"
          {...field('password')}
        />
      </div>
      {preview ? (
        <Account preview={preview} branchId={branchId} onBranch={setBranchId} locked={busy || stage !== ''} />
      ) : (
        <p className="muted small">
          {l(
            'Your existing business credentials are all you need. ORVANTA securely prepares this computer automatically; Owner data-sharing switches are independent.',
            'Konti usanzwe ukoresha mu bucuruzi irahagije. ORVANTA ihita itegura iyi mudasobwa; amahitamo yo gusangira amakuru atandukanye no kwinjira.',
          )}
        </p>
      )}
      {stage && (
        <Notice
          type={warnings.includes(stage) ? 'warning' : 'info'}
          message={l(...(stageTexts[stage] ?? [stage, stage]))}
        />
      )}
      <Button
        type="submit"
        look="primary"
        size="large"
        full
        busy={busy}
        busyLabel={preview ? l('Preparing…', 'Turategura…') : l('Verifying…', 'Turagenzura…')}
        disabled={!canGoOn}
      >
        {preview ? joinLabel : l('Continue', 'Komeza')}
      </Button>
    </form>
  )
}

interface AccountProps {
  readonly preview: Preview
  readonly branchId: string
  readonly onBranch: (branchId: string) => void
  /**
   * True during a request and as long as a stage is shown, so that checking again asks for the
   * same branch. Editing the sign-in clears the stage and with it the preview.
   */
  readonly locked: boolean
}

function Account({
  preview: { accountDisplayName, businessCode, branches },
  branchId,
  onBranch,
  locked,
}: AccountProps) {
  const { l } = useText()
  // The same rule as in begin, which has already chosen a single branch: it is shown as a fact,
  // without a list.
  const only = branches.length === 1 ? branches[0] : undefined
  return (
    <>
      <div className="join-account">
        <Facts
          rows={[
            [accountDisplayName, businessCode],
            [l('Location', 'Ishami'), only?.name],
          ]}
        />
      </div>
      {!only && (
        <SelectField
          label={l('Choose your location', 'Hitamo ishami ryawe')}
          options={[
            ['', l('Choose a location', 'Hitamo ishami')],
            ...branches.map(({ branchId, name }) => [branchId, name] as const),
          ]}
          value={branchId}
          onChange={onBranch}
          disabled={locked}
        />
      )}
    </>
  )
}
