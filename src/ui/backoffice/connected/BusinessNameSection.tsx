/*
 * Lets the user settle which business name counts when this PC and the cloud differ. Without a
 * pending decision it shows at most the last sync problem. A choice is confirmed first, then sent
 * together with the cloud name and revision on display, and followed by a sync. Both calls run
 * inside the connection's `run`, and each answer goes to `show`.
 */
import { askConfirm, Button, toast, useApi, useText } from '../../kit/index.ts'
import type { SectionProps } from './connection.ts'
import { Cells, Part, StateBox } from './parts.tsx'

export function BusinessNameSection({ connection: { status, busy, run, show } }: SectionProps) {
  const api = useApi()
  const { l } = useText()
  const { lastError, reviewRequired, cloudName, cloudRevision, localName } = status.businessDisplayName
  const title = l('Which business name should everyone use?', 'Ni irihe zina ry’ubucuruzi twese dukwiye gukoresha?')
  // Built before the early return because it is needed in both cases: alone when there is nothing
  // to decide, and above the names when there is.
  const problem = lastError && (
    <StateBox
      tone="warn"
      title={l('Business-name sync needs attention', 'Guhuza izina ry’ubucuruzi bikeneye kwitabwaho')}
      detail={lastError}
    />
  )
  // Compares with `null` rather than testing for truth, so an empty name or a revision of 0 still
  // counts as known. Past this line both values are non-null for the call that sends them.
  if (!reviewRequired || cloudName === null || cloudRevision === null) return problem

  // The keys are also the values sent as `choice`, and `chooseBusinessName` takes its parameter
  // type from them.
  const choices = {
    cloud: {
      confirmLabel: l('Use Velkor name', 'Koresha izina rya Velkor'),
      message: l(
        'Use the business name from Velkor? The unsent name on this PC will be replaced. No sales or other records will be deleted.',
        'Koresha izina ry’ubucuruzi riri kuri Velkor? Izina ryari kuri iyi mudasobwa rirasimburwa. Nta byagurishijwe cyangwa andi makuru bizasibwa.',
      ),
    },
    local: {
      confirmLabel: l('Keep this PC name', 'Gumana izina ry’iyi mudasobwa'),
      message: l(
        'Keep the business name on this PC and publish it to Velkor? Other devices will receive it after syncing, unless the name changed again in the meantime.',
        'Komeza gukoresha izina riri kuri iyi mudasobwa maze uryohereze kuri Velkor? Ibindi bikoresho bizaryakira nyuma yo guhuza amakuru, keretse hari irindi hinduka ryabaye.',
      ),
    },
  }
  const chooseBusinessName = async (choice: keyof typeof choices) => {
    // The dialog is headed by the name that would win, or by the general question if this PC has
    // none. Declining leaves everything as it was.
    if (!(await askConfirm({ title: (choice === 'cloud' ? cloudName : localName) ?? title, ...choices[choice] })))
      return
    // The order matters: the decision is recorded first, so the sync that follows already works
    // with it. If either call fails, the success message isn't reached.
    await run(async () => {
      show(await api.syncV201.resolveBusinessName({ choice, cloudName, cloudRevision }))
      show(await api.syncV201.syncNow())
      toast.success(l('Your business-name decision was saved.', 'Icyemezo ku izina ry’ubucuruzi cyabitswe.'))
    })
  }

  return (
    <Part
      id="business-name"
      label={l('Business-name decision', 'Icyemezo ku izina ry’ubucuruzi')}
      title={title}
      description={l(
        'This PC and Velkor have different names. Choose once; other computers will follow after syncing.',
        'Iyi mudasobwa na Velkor bifite amazina atandukanye. Hitamo irikwiye, izindi mudasobwa zizaryakira nyuma yo guhuza amakuru.',
      )}
    >
      {problem}
      <Cells
        cells={[
          [l('This PC', 'Iyi mudasobwa'), localName || '—'],
          ['Velkor Cloud', cloudName],
        ]}
      />
      <div className="row wrap">
        <Button look="primary" disabled={busy} onClick={() => chooseBusinessName('local')}>
          {choices.local.confirmLabel}
        </Button>
        <Button disabled={busy} onClick={() => chooseBusinessName('cloud')}>
          {choices.cloud.confirmLabel}
        </Button>
      </div>
      <p className="muted small">
        {l(
          'Only the display name changes; your business identity, sales, stock and financial records remain unchanged.',
          'Izina ryerekana ubucuruzi ni ryo rihinduka gusa; umwirondoro w’ubucuruzi, ibyagurishijwe, stock n’amafaranga ntibihinduka.',
        )}
      </p>
    </Part>
  )
}
