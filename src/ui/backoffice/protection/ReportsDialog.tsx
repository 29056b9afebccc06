/*
 * Edits where the owner's reports go, what they contain and when they are sent, and offers to send
 * some at once. One draft is shared by all sections, and `PolicyDialog` saves it. The address is
 * different: it is proved by its own two commands, first sending a code and then confirming it,
 * outside the saving of the draft. Whether the address is confirmed decides what may be switched
 * on, what may be saved and whether the buttons for sending now are usable.
 */
import { useState } from 'react'
import { Checkbox, Field, SelectField, Switch, useApi, useText } from '../../kit/index.ts'
import { LastError } from './parts.tsx'
import { type MailDialogProps, PolicyDialog, type PolicyDraft, usePolicyDraft } from './policy.tsx'
import { ReportSchedule } from './ReportSchedule.tsx'
import { TransactionAlerts } from './TransactionAlerts.tsx'
import { TaskButton, type Work } from './work.tsx'

/** What is mailed to the owner and when. Nothing is switched on for an address that the owner hasn't proved. */
export function ReportsDialog({ status, work, onClose }: MailDialogProps) {
  const { l } = useText()
  const draft = usePolicyDraft(status)
  const { values, field } = draft
  // The address in the draft differs from the stored one, so the stored proof says nothing about
  // it.
  const redirected = status.reportRecipient !== values.reportRecipient
  // The proof belongs to the stored address. Typing another one takes the confirmation away at
  // once, and typing the old one again brings it back without a new code.
  const confirmed = status.reportVerified && !redirected
  /** What was on before needs no address to be saved: the rest of the dialog would be locked with it. */
  const begins = (name: 'reportsEnabled' | 'transactionEmailsEnabled') => values[name] && (redirected || !status[name])
  // Looks at the stored proof and not at `confirmed`, so merely typing another address over a
  // proved one doesn't bring up the warning.
  const silent = !status.reportVerified && (values.reportsEnabled || values.transactionEmailsEnabled)
  // Kept here and not in `Address`, because the dialog itself has to know of a code that was typed
  // but not confirmed.
  const [code, setCode] = useState('')
  // Take reports that are stored as on with an unproved address. While the address is unchanged,
  // `begins` is false and other settings can be saved. Once another address is typed, `begins`
  // becomes true and saving is refused until that address is confirmed or the reports are switched
  // off.
  return (
    <PolicyDialog
      title={l('Owner email reports', 'Raporo za Owner')}
      work={work}
      onClose={onClose}
      draft={draft}
      savable={confirmed || !(begins('reportsEnabled') || begins('transactionEmailsEnabled'))}
      // "Save" doesn't confirm it, and no report would leave.
      waitsFor={
        !confirmed && code
          ? l('First confirm the typed code, or clear it.', 'Banza wemeze kode wanditse, cyangwa uyisibe.')
          : undefined
      }
    >
      <Address draft={draft} work={work} confirmed={confirmed} code={code} setCode={setCode} />
      <Switch
        label={l('Receive reports by email', 'Akira raporo kuri email')}
        help={
          silent ? (
            <span className="warn">
              {l(
                'No report or alert is sent until this address is confirmed.',
                'Nta raporo cyangwa ubutumwa byoherezwa iyi email itaremezwa.',
              )}
            </span>
          ) : (
            l(
              'Automatic while ORVANTA is running and internet is available',
              'Mu buryo bwikora iyo ORVANTA iri gukora kandi internet ihari',
            )
          )
        }
        disabled={!confirmed && !values.reportsEnabled}
        {...field('reportsEnabled')}
      />
      <div className="fields">
        <SelectField
          label={l('Report language', 'Ururimi rwa raporo')}
          help={l('Controls the email body and the attached PDF.', 'Rugena ururimi rwa email na PDF iyifatanye.')}
          options={[
            ['follow', l('Follow ORVANTA language', 'Kurikiza ururimi rwa ORVANTA')],
            ['en', 'English'],
            ['rw', 'Kinyarwanda'],
          ]}
          {...field('reportLanguage')}
        />
      </div>
      <Pulse draft={draft} />
      <ReportSchedule draft={draft} />
      <TransactionAlerts draft={draft} confirmed={confirmed} />
      <section className="protection-part">
        <LastError message={status.reportLastError} />
        <SendNow work={work} disabled={!confirmed} />
      </section>
    </PolicyDialog>
  )
}

interface AddressProps {
  readonly draft: PolicyDraft
  readonly work: Work
  readonly confirmed: boolean
  /**
   * Digits only, six at most: the field strips the rest, so "12 34-567" becomes "123456". The
   * confirm button waits for all six.
   */
  readonly code: string
  readonly setCode: (code: string) => void
}

/**
 * Proves the address in two steps: one button has a code sent to it, the other hands the code back
 * together with the same address. Once the address is confirmed, the first button is disabled and
 * shows the result, and the code field disappears.
 */
function Address({ draft: { values, set, forget }, work, confirmed, code, setCode }: AddressProps) {
  const api = useApi()
  const { l } = useText()
  // Both commands use the address from the draft, so it can be proved before the policy is saved.
  const email = values.reportRecipient
  /** Both commands store the address, in small letters. */
  const forgetAddress = () => forget({ reportRecipient: email })
  /** A refused code goes, too: it would lock the other settings. */
  const confirm = () => api.online.confirmVerification({ email, code }).finally(() => setCode(''))
  // `confirm` clears the code with `finally`, which passes a rejection on. The button therefore
  // still learns that the confirmation failed, although the field is already empty.
  return (
    <div className="protection-address">
      <Field
        label={l('Report email', 'Email yakira raporo')}
        type="email"
        value={email}
        onChange={(typed) => {
          // Trimmed while typing, so that a pasted space doesn't make the stored address look like
          // a new, unproved one.
          set({ reportRecipient: typed.trim() })
          // A code goes with the address it was sent to. Left in place, it would also keep the
          // dialog waiting for a confirmation.
          setCode('')
        }}
      />
      <TaskButton
        work={work}
        disabled={!email || confirmed}
        call={() => api.online.sendVerification({ email })}
        after={forgetAddress}
        done={l('Confirmation code sent.', 'Kode yo kwemeza yoherejwe.')}
      >
        {confirmed ? `✓ ${l('Confirmed', 'Yemejwe')}` : l('Send confirmation code', 'Ohereza kode')}
      </TaskButton>
      {!confirmed && (
        <>
          <Field
            label={l('Enter the 6-digit code sent to that address.', 'Andika kode y’imibare 6 yoherejwe kuri email.')}
            inputMode="numeric"
            placeholder="000000"
            value={code}
            onChange={(typed) => setCode(typed.replace(/\D/g, '').slice(0, 6))}
          />
          <TaskButton
            work={work}
            disabled={code.length !== 6}
            call={confirm}
            after={forgetAddress}
            done={l('Email confirmed.', 'Email yemejwe.')}
          >
            {l('Confirm', 'Emeza')}
          </TaskButton>
        </>
      )}
    </div>
  )
}

/**
 * Each entry holds a policy field and its label in both languages. `as const` keeps the names
 * literal, so `field(name)` is checked against the policy.
 */
const pulsePlaces = [
  ['businessPulseDashboard', 'Show on Owner Dashboard', 'Yerekane muri Incamake ya Owner'],
  ['businessPulseEmail', 'Include in email body', 'Shyira muri email'],
  ['businessPulsePdf', 'Include in PDF', 'Shyira muri PDF'],
] as const

function Pulse({ draft: { values, field } }: { readonly draft: PolicyDraft }) {
  const { l } = useText()
  // Taken from the draft, so the controls below follow the switch before anything is saved. They
  // are just disabled: their values stay in the draft.
  const off = !values.businessPulseEnabled
  return (
    <section className="protection-part">
      <Switch
        label="Zedarado Rivod"
        help={l(
          'These decision-support insights are optional. Normal reports continue without them.',
          'Aya makuru afasha gufata ibyemezo si ngombwa. Raporo zisanzwe zirakomeza n’iyo afunze.',
        )}
        {...field('businessPulseEnabled')}
      />
      <SelectField
        label={l('Insight level', 'Urwego rw’amakuru')}
        options={[
          ['important', l('Important only — recommended', 'Iby’ingenzi gusa — ni byo byiza')],
          [
            'full',
            l('Full — attention, opportunities and positive trends', 'Byose — ibibazo, amahirwe n’ibiri kugenda neza'),
          ],
        ]}
        disabled={off}
        {...field('businessPulseMode')}
      />
      <div className="fields three">
        {pulsePlaces.map(([name, english, kinyarwanda]) => (
          <Checkbox key={name} label={l(english, kinyarwanda)} disabled={off} {...field(name)} />
        ))}
      </div>
    </section>
  )
}

/**
 * The four buttons share one `work` and one condition. They are disabled as soon as another
 * address is typed, even if the stored one is proved.
 */
function SendNow(shared: { readonly work: Work; readonly disabled: boolean }) {
  const { online } = useApi()
  const { l } = useText()
  // None of these calls is given the draft, so changes that haven't been saved aren't handed over
  // with them.
  return (
    <div className="row wrap">
      <TaskButton
        {...shared}
        call={() => online.sendTestReport()}
        done={l('Test report sent.', 'Raporo yo kugerageza yoherejwe.')}
      >
        {l('Send test report', 'Ohereza raporo yo kugerageza')}
      </TaskButton>
      <TaskButton
        {...shared}
        call={() => online.sendPeriodReport({ kind: 'weekly' })}
        done={l('Weekly report sent.', 'Raporo y’icyumweru yoherejwe.')}
      >
        {l('Send weekly now', 'Ohereza iy’icyumweru ubu')}
      </TaskButton>
      <TaskButton
        {...shared}
        call={() => online.sendPeriodReport({ kind: 'monthly' })}
        done={l('Monthly report sent.', 'Raporo y’ukwezi yoherejwe.')}
      >
        {l('Send monthly now', 'Ohereza iy’ukwezi ubu')}
      </TaskButton>
      <TaskButton
        {...shared}
        call={() => online.sendReportNow()}
        done={l('Business Update sent.', 'Incamake y’Ubucuruzi yoherejwe.')}
      >
        {l('Send Business Update', 'Ohereza Incamake')}
      </TaskButton>
    </div>
  )
}
