import './signIn.css'
import { type FormEvent, useState } from 'react'
import { APP_VERSION } from '../../shared/version.ts'
import { type BusinessSettings, type LoginResult, quillMart } from '../bridge.ts'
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
  usePageError,
  useText,
} from '../kit/index.ts'
import { type Translate, translations } from '../text/index.ts'
import type { Bilingual } from '../text/texts.ts'
import { AccessHelp } from './AccessHelp.tsx'
import { Brand, EntryCard, LanguageChoice } from './EntryCard.tsx'

interface LoginScreenProps {
  readonly settings: BusinessSettings | null
  /** The last session ended by itself. */
  readonly expired: boolean
  readonly onSignedIn: (result: LoginResult) => void
}

export function LoginScreen(props: LoginScreenProps) {
  const businessLanguage: Language = props.settings?.language === 'rw' ? 'rw' : 'en'
  const [language, setLanguage] = useState(businessLanguage)
  return (
    <TextProvider lang={language}>
      <SignIn {...props} onLanguage={setLanguage} />
    </TextProvider>
  )
}

function SignIn({
  settings,
  expired,
  onSignedIn,
  onLanguage,
}: LoginScreenProps & { readonly onLanguage: (language: Language) => void }) {
  const { t, l } = useText()
  const [username, setUsername] = useState('')
  const [password, setPassword] = useState('')
  const { error } = usePageError()
  const [run, busy] = useAction()

  const submit = (event: FormEvent) => {
    event.preventDefault()
    if (!username.trim() || !password) return
    run(async () => onSignedIn((await quillMart.auth.login({ username: username.trim(), password })) as LoginResult))
  }
  const recovered = (owner: string) => {
    setUsername(owner)
    setPassword('')
  }
  const model = settings?.businessType

  return (
    <EntryCard
      brand={
        <Brand logo={<BusinessLogo settings={settings} className="entry-mark" />} tagline={t('offlineRetailSystem')}>
          <LanguageChoice label={t('language')} onChange={onLanguage} />
        </Brand>
      }
      title={settings?.shopName || 'ORVANTA'}
      subtitle={t('secureSignIn')}
    >
      {error ? (
        <Notice message={refusalText(error, t, l)} />
      ) : (
        expired && <Notice type="info" message={t('sessionExpired')} />
      )}
      <form className="entry-form" onSubmit={submit}>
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
          label={t('password')}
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

const throttled = new RegExp(
  `^${translations.en.tooManyAttempts.replaceAll('.', '\\.').replace('{seconds}', '(\\d+)')}$`,
)

/** What somebody can do whom a desktop with shared staff turns away. */
const sharedStaffAdvice: readonly (readonly [RegExp, Bilingual])[] = [
  [
    /^SHARED_STAFF_REFRESH_REQUIRED$|authority watermark mismatch/,
    [
      'Staff access on this device needs renewal. Connect to the Internet and sign in again; if it continues, ask the Owner to review access.',
      'Uburenganzira bwo gukorera kuri iki gikoresho bukeneye kuvugururwa. Huza Internet wongere winjire; niba bikomeje, saba nyir’ubucuruzi gusuzuma uburenganzira.',
    ],
  ],
  [
    /staff clock rollback$/,
    [
      'This computer’s clock has been set back. Correct its date and time; if they are right, connect to the Internet and sign in again.',
      'Isaha y’iyi mudasobwa yasubijwe inyuma. Kosora itariki n’isaha; niba ari byo, huza Internet wongere winjire.',
    ],
  ],
  [
    /^Shared staff identity is disabled/,
    [
      'This account is disabled on this computer. Ask the Owner.',
      'Iyi konti yahagaritswe kuri iyi mudasobwa. Baza nyir’ubucuruzi.',
    ],
  ],
  [
    /^Offline staff too many attempts/,
    [
      'Too many sign-in attempts. Try again in half a minute.',
      'Wagerageje kwinjira inshuro nyinshi. Ongera ugerageze nyuma y’amasegonda 30.',
    ],
  ],
]

/** The back end refuses in English; what users meet daily is said in the screen's language. */
function refusalText(failure: unknown, t: Translate, l: (english: string, kinyarwanda: string) => string): string {
  const message = messageOf(failure)
  const advice = sharedStaffAdvice.find(([words]) => words.test(message))?.[1]
  if (advice) return l(...advice)
  if (message === 'Invalid username or password') return t('invalidCredentials')
  const seconds = throttled.exec(message)?.[1]
  return seconds ? t('tooManyAttempts').replace('{seconds}', seconds) : message
}
