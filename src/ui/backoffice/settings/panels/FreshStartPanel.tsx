/*
 * Offers the reset of the business data and asks for the owner's password and a typed phrase
 * before it runs. The panel holds nothing but whether the dialog is open; the dialog holds the two
 * inputs, calls the back end, shows where the backup lies and then has the page reloaded.
 */
import { useState } from 'react'
import {
  Button,
  Dialog,
  Field,
  Icon,
  Notice,
  PasswordField,
  reloadPageSoon,
  toast,
  useAction,
  useApi,
  useFields,
  useText,
} from '../../../kit/index.ts'

/** From the trial to the real business: everything goes, behind a safety backup. */
export function FreshStartPanel() {
  const { t } = useText()
  // The dialog is mounted only while this is true, so closing it throws away the typed password
  // and phrase.
  const [asking, setAsking] = useState(false)
  return (
    <>
      <p className="muted">{t('prepareLiveUseHelp')}</p>
      <div className="settings-box">
        <Icon name="backup" size={22} weight={1.75} />
        <div className="grow">
          <h3>{t('prepareLiveUse')}</h3>
          <p className="muted small">{t('resetBusinessWarning')}</p>
        </div>
        <Button look="danger" icon="alert" onClick={() => setAsking(true)}>
          {t('resetBusinessData')}
        </Button>
      </div>
      {asking && <ResetDialog onClose={() => setAsking(false)} />}
    </>
  )
}

function ResetDialog({ onClose }: { readonly onClose: () => void }) {
  const api = useApi()
  const { t, l } = useText()
  const { values, field } = useFields({ password: '', confirmation: '' })
  const [run, busy] = useAction()
  // The session is gone by then: nothing is left to do here but to wait for the page to start anew.
  const [done, setDone] = useState(false)
  // The phrase follows the language of the page. The typed text is trimmed and put in capitals
  // before the comparison, so " reset business " passes in English; a new wording must itself be
  // in capitals, or it could never match.
  const phrase = l('RESET BUSINESS', 'GUTANGIRA BUNDI BUSHYA')
  const reset = () =>
    run(async () => {
      const { backupPath } = await api.settings.resetBusiness(values)
      // Set after the call has succeeded, so a failed reset leaves the dialog usable for another
      // try. From here on the dialog stays busy, although the action itself ends before the
      // reload.
      setDone(true)
      toast.success(`${t('businessResetComplete')} · ${backupPath}`)
      reloadPageSoon(900)
    })
  return (
    <Dialog
      title={t('prepareLiveUse')}
      danger
      onClose={onClose}
      onSubmit={reset}
      submitLabel={t('resetBusinessData')}
      submitDisabled={!values.password || values.confirmation.trim().toUpperCase() !== phrase}
      busy={busy || done}
      busyLabel={l('Making the safety backup…', 'Backup iri gukorwa…')}
    >
      <Notice type="warning" message={t('resetBusinessWarning')} />
      <p>
        {l(
          'Taxes, mail and report settings stay: check them before the first sale. For mailed backups, export the recovery key again.',
          'Imisoro n’igenamiterere rya email na raporo bigumaho: bisuzume mbere yo kugurisha bwa mbere. Kuri backup zoherezwa kuri email, ongera ubike recovery key.',
        )}
      </p>
      <PasswordField label={t('ownerPassword')} {...field('password')} />
      <Field label={t('typeResetBusiness')} placeholder={phrase} spellCheck={false} {...field('confirmation')} />
    </Dialog>
  )
}
