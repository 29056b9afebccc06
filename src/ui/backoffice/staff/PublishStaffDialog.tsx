/*
 * Publishes the staff directory, in one round or more. When the answer isn't ok it carries a
 * review of changes, the dialog widens to show them, and the next submit sends that review's id as
 * approval. Email, checkbox and device belong to the caller through choices and onChoose; password
 * and review are state of this dialog and go when it closes.
 */
import { useState } from 'react'
import type { Answer } from '../../bridge.ts'
import {
  Checkbox,
  type Column,
  DataTable,
  Dialog,
  Field,
  goOnByEnter,
  Notice,
  PasswordField,
  SelectField,
  TwoLines,
  toast,
  useAction,
  useApi,
  useLoad,
  useText,
} from '../../kit/index.ts'

/**
 * Taken from the failing half of the answer, the one with ok: false, so the table below follows
 * the bridge's own type with no second definition to keep in step.
 */
type Review = Extract<Answer<'users', 'publishDirectory'>, { ok: false }>['review']
type Change = Review['changes'][number]

/** They stay from one opening of the dialog to the next. The password never does. */
export interface PublishChoices {
  readonly email: string
  readonly enableStaffAuthentication: boolean
  readonly targetDeviceId: string
}

/**
 * Serves both the confirmed and the proposed column. A change without a current record is a person
 * not confirmed before, shown as a new employee in place of name, role and branches.
 */
function Member({ member }: { readonly member: Change['current'] }) {
  const { t, l } = useText()
  if (!member) return <span className="muted">{l('New employee', 'Umukozi mushya')}</span>
  return (
    <>
      <TwoLines
        title={member.full_name}
        detail={`${t(member.role)} · ${t(member.is_active ? 'active' : 'disabled')}`}
      />
      <span className="muted small">{`${member.username} · ${member.branch_ids.join(', ')}`}</span>
    </>
  )
}

/**
 * The revision and the count of unchanged employees are shown even when the list of changes is
 * empty; just the table is left out then.
 */
function ReviewOfChanges({ review }: { readonly review: Review }) {
  const { t, l } = useText()
  const changed = l(
    'Business staff have changed. Review these proposed changes before publishing.',
    'Amakuru yo ku kigo yarahindutse. Banza usuzume impinduka z’abakozi.',
  )
  const kept = l('other employees keep their confirmed records.', 'bandi bakozi bagumana amakuru yabo.')
  const columns: Column<Change>[] = [
    { title: t('username'), cell: ({ proposed }) => proposed.username },
    { title: l('Confirmed', 'Amakuru yemejwe'), cell: ({ current }) => <Member member={current} /> },
    { title: l('Proposed', 'Impinduka'), cell: ({ proposed }) => <Member member={proposed} /> },
  ]
  return (
    <>
      <Notice type="warning" message={`${changed} · ${review.revision}`} />
      {review.changes.length > 0 && (
        <DataTable
          label={changed}
          columns={columns}
          rows={review.changes}
          empty={null}
          rowKey={({ proposed }) => proposed.staff_id}
        />
      )}
      <p className="muted">{`${review.unchangedRemote} ${kept}`}</p>
    </>
  )
}

interface Props {
  readonly choices: PublishChoices
  readonly onChoose: (choices: PublishChoices) => void
  readonly onClose: () => void
}

export function PublishStaffDialog({ choices, onChoose, onClose }: Props) {
  const api = useApi()
  const { t, l } = useText()
  const [run, busy] = useAction()
  // Until the devices arrive, and if none do, the list is empty and the select offers the
  // directory alone.
  const { data: devices = [] } = useLoad(() => api.syncV201.devices(), [], { silent: true })
  const [password, setPassword] = useState('')
  const [review, setReview] = useState<Review>()
  // Value and handler for one key of the choices. The handler copies the others along:
  // choice('email') given 'a' calls onChoose with the old checkbox and device and email 'a'.
  const choice = <Name extends keyof PublishChoices>(name: Name) => ({
    value: choices[name],
    onChange: (value: PublishChoices[Name]) => onChoose({ ...choices, [name]: value }),
  })

  const publish = () =>
    run(async () => {
      // The option for publishing the directory alone has the value '', which goes out as
      // undefined. The key must stand after the spread of choices, or the '' would win.
      const targetDeviceId = choices.targetDeviceId || undefined
      const answer = await api.users
        .publishDirectory({ ...choices, targetDeviceId, password, reviewId: review?.reviewId })
        .finally(() => {
          // Runs after success and failure alike. The empty password disables submit until it's
          // typed again, also for approving a review. After a thrown error the review is gone too,
          // so the next attempt sends no reviewId.
          setReview(undefined)
          setPassword('')
        })
      // By now the old review is cleared, so this one replaces it. If the staff changed again
      // between review and approval, another review can come back and the round repeats.
      if (!answer.ok) return setReview(answer.review)
      toast.success(l(`${answer.count} employees published`, `Abakozi ${answer.count} boherejwe`))
      onClose()
    })

  return (
    <Dialog
      title={l('Publish staff to business', 'Ohereza abakozi ku kigo')}
      description={l(
        'Sign in with the Owner portal email and password (not the Desktop username).',
        'Koresha konti ya nyir’ikigo yo kuri interineti.',
      )}
      size={review && 'wide'}
      onClose={onClose}
      onSubmit={publish}
      submitLabel={review ? l('Approve these changes and publish', 'Emeza impinduka zagaragajwe') : t('confirm')}
      submitDisabled={!choices.email || !password}
      busy={busy}
      busyLabel="…"
    >
      {review && <ReviewOfChanges review={review} />}
      <Checkbox
        label={l(
          'Enable staff business sign-in with their existing passwords',
          'Emera abakozi kwinjira ku kigo n’amagambo y’ibanga basanganywe',
        )}
        {...choice('enableStaffAuthentication')}
      />
      <div className="fields">
        <SelectField
          label={l(
            'Optional: send offline access to a connected device',
            'Igikoresho gihabwa uburenganzira bwo gukorera nta interineti',
          )}
          wide
          options={[
            ['', l('Publish directory only', 'Ohereza urutonde gusa')],
            ...devices
              .filter(({ revokedAt }) => !revokedAt)
              .map(({ deviceId, name }) => [deviceId, name || deviceId] as const),
          ]}
          {...choice('targetDeviceId')}
        />
        <Field
          label={l('Owner portal email', 'Imeyili ya konti ya nyir’ubucuruzi')}
          type="email"
          placeholder="owner@example.com"
          data-focus
          {...choice('email')}
          onKeyDown={goOnByEnter}
        />
        <PasswordField label={t('password')} autoComplete="off" value={password} onChange={setPassword} />
      </div>
    </Dialog>
  )
}
