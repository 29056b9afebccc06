/*
 * Signs a user in and stands in for the session after it has ended. The outer component holds the
 * language and provides it to the inner one, which holds the typed name and password. Submitting
 * sends them to the login and passes the result to onSignedIn; a refusal appears as a notice above
 * the form. Help with access sits below, and a recovered username comes back from it into the
 * form.
 */
import './signIn.css'
import { type FormEvent, type KeyboardEvent, useRef, useState } from 'react'
import { APP_VERSION } from '../../shared/version.ts'
import { type BusinessSettings, type LoginResult, quillMart } from '../bridge.ts'
import { formatDay, formatLocalDate, todayIsoDate } from '../kit/format/dates.ts'
import {
  BusinessLogo,
  Button,
  Field,
  type Language,
  messageOf,
  Notice,
  PasswordField,
  TextProvider,
  useAction,
  useNewDay,
  usePageError,
  useText,
} from '../kit/index.ts'
import { AccessHelp } from './AccessHelp.tsx'
import { Brand, EntryCard, LanguageChoice } from './EntryCard.tsx'

interface LoginScreenProps {
  readonly settings: BusinessSettings | null
  /** The last session ended by itself. */
  readonly expired: boolean
  readonly onSignedIn: (result: LoginResult) => void
}

/**
 * The language has to be kept above SignIn, because useText there reads it from the provider
 * rendered here.
 */
export function LoginScreen(props: LoginScreenProps) {
  // Anything but 'rw' gives English, also when there are no settings yet.
  const businessLanguage: Language = props.settings?.language === 'rw' ? 'rw' : 'en'
  // The business's language is only the starting value; a later choice holds for this screen and
  // is not saved.
  const [language, setLanguage] = useState(businessLanguage)
  return (
    <TextProvider lang={language}>
      <SignIn {...props} isOwnLanguage={language === businessLanguage} onLanguage={setLanguage} />
    </TextProvider>
  )
}

function SignIn({
  settings,
  expired,
  onSignedIn,
  isOwnLanguage,
  onLanguage,
}: LoginScreenProps & {
  /** The screen stands in the business's language. */
  readonly isOwnLanguage: boolean
  readonly onLanguage: (language: Language) => void
}) {
  const { t, l } = useText()
  // Kept in state because the screen may stand open past midnight. The new day then renders it
  // again, and the warning about the computer's date is judged afresh.
  const [today, setToday] = useState(todayIsoDate)
  useNewDay((_ended, day) => setToday(day))
  const [username, setUsername] = useState('')
  const [password, setPassword] = useState('')
  const passwordField = useRef<HTMLInputElement>(null)
  const { error } = usePageError()
  const [run, busy] = useAction()

  /** What is typed next is a password, and takes the place of one that is refused. */
  const toPassword = () => passwordField.current?.select()
  const press = ({ key, target }: KeyboardEvent) => {
    // Enter in the username moves on to the password. Presses on buttons are let through, since
    // their target is no input.
    if (key === 'Enter' && target instanceof HTMLInputElement) toPassword()
  }
  const submit = (event: FormEvent) => {
    // Without this the browser would submit the form itself and load the page anew.
    event.preventDefault()
    // The same condition disables the button; here it also covers a submit that does not come from
    // a press on it.
    if (!username.trim() || !password) return
    // Done before the request, so the refused password is already selected when the answer
    // arrives.
    toPassword()
    // Spaces around the username are dropped, but the password goes as typed, since spaces can
    // belong to it. If the login throws, onSignedIn is not reached.
    run(async () => onSignedIn((await quillMart.auth.login({ username: username.trim(), password })) as LoginResult))
  }
  // Fills in the name that was recovered and empties the password, so that one typed for another
  // try is not sent with it.
  const recovered = (owner: string) => {
    setUsername(owner)
    setPassword('')
  }
  // Decides only the words in the footer. Anything but 'cafe' and 'hybrid', a missing type
  // included, is shown as retail.
  const model = settings?.businessType

  return (
    <EntryCard
      brand={
        <Brand logo={<BusinessLogo settings={settings} className="entry-mark" />} tagline={t('offlineRetailSystem')}>
          <LanguageChoice label={t('language')} english="EN" kinyarwanda="RW" onChange={onLanguage} />
        </Brand>
      }
      title={settings?.shopName || 'ORVANTA'}
      subtitle={
        isOwnLanguage
          ? t('secureSignIn')
          : `${t('secureSignIn')}. ${l(
              'An owner chooses the language of the other pages in Settings.',
              'Ururimi rw’izindi mpapuro ruhitwamo na nyir’ubucuruzi mu Igenamiterere.',
            )}`
      }
    >
      {today < dayOfBuild() && (
        <Notice
          type="warning"
          message={l(
            `This computer’s date is wrong: ${formatDay(today)}. Correct it before you sell, or the sales stay on that day.`,
            `Itariki y’iyi mudasobwa si yo: ${formatDay(today)}. Yikosore mbere yo kugurisha, bitabaye ibyo ibyagurishijwe bizaguma kuri uwo munsi.`,
          )}
        />
      )}
      {error ? (
        <Notice
          // The general words for this refusal speak of the owner's name and password.
          message={messageOf(error) === 'Invalid username or password' ? t('invalidCredentials') : error}
        />
      ) : (
        expired && (
          <Notice
            type="info"
            message={`${t('sessionExpired')} ${l(
              'If a sale was still open, it was not recorded.',
              'Niba hari igurisha ryari ritararangira, ntiryanditswe.',
            )}`}
          />
        )
      )}
      <form className="entry-form" onSubmit={submit} onKeyDown={press}>
        <Field
          label={t('username')}
          value={username}
          onChange={setUsername}
          autoFocus
          required
          maxLength={40}
          autoComplete="username"
          autoCapitalize="none"
          spellCheck={false}
          className="large"
        />
        <PasswordField
          ref={passwordField}
          label={t('password')}
          data-replaced
          value={password}
          onChange={setPassword}
          required
          minLength={8}
          maxLength={256}
          autoComplete="current-password"
          className="large"
        />
        <Button
          type="submit"
          look="primary"
          size="large"
          full
          busy={busy}
          busyLabel={t('signingIn')}
          disabled={!username.trim() || !password}
        >
          {t('signIn')}
        </Button>
      </form>
      <AccessHelp onRecovered={recovered} />
      <footer className="entry-foot">
        <p>
          <span>
            <i className="status-dot" />
            {t('offlineReady')}
          </span>{' '}
          · <span>{t('localDatabaseShort')}</span>
        </p>
        <p>
          ORVANTA v{APP_VERSION} ·{' '}
          {t(model === 'cafe' ? 'businessCafe' : model === 'hybrid' ? 'businessHybrid' : 'businessRetail')}
        </p>
      </footer>
    </EntryCard>
  )
}

/** When this page was made. With an empty battery the clock of an old computer begins years before that. */
const dayOfBuild = () => formatLocalDate(new Date(document.lastModified))
