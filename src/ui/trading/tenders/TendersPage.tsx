/*
 * Shows one of three faces: the register of tenders, the dialog for a new one, or the workspace of
 * the selected one. The page owns the selection, the tab and the section, and hands them down with
 * callbacks. Opening a tender selects it, which starts its load; until the tender and the choices
 * are both there, a plain page with a notice or a retry button stands in for the workspace.
 * Answers from the workspace update the selected tender at once, while the register is read again
 * only on the way back.
 */
import './tenders.css'
import { useState } from 'react'
import { tenderAccessV24 } from '../../../shared/tenders/access.ts'
import type { ProjectedTender } from '../../../shared/tenders/submissions.ts'
import { Button, Kept, Notice, Page, useApi, useLoad, usePageError, useSession } from '../../kit/index.ts'
import { CreateTenderDialog, useNewTenderForm } from './CreateTenderDialog.tsx'
import { TenderRegister } from './TenderRegister.tsx'
import { BackButton, TenderWorkspace, useAnnouncement } from './TenderWorkspace.tsx'
import { type TenderSection, type TenderTab, tabOfSection } from './tabs.ts'
import { useTenderChoices } from './useTenderChoices.ts'
import { useTenderText } from './words.tsx'

/** Two faces: the register of all tenders, and the workspace of one. */
export function TendersPage() {
  const api = useApi()
  const { user, settings } = useSession()
  const { l, say } = useTenderText()
  const { error, clearError } = usePageError()
  const access = tenderAccessV24(settings, user.role)
  const announce = useAnnouncement(access)
  // `products` falls back to one shared array, so that `tryAgain` can tell a list that has not
  // loaded from one that loaded empty.
  const { choices, products = noProducts, ...reloads } = useTenderChoices(access)
  // Both reads form one load: if either fails, neither result is taken.
  const register = useLoad(async () => {
    const [tenders, dashboard] = await Promise.all([api.tenders.list(), api.tenders.dashboard()])
    return { tenders, dashboard }
  }, [api])
  const selection = useSelectedTender()
  const { tender } = selection
  const form = useNewTenderForm()
  const [face, setFace] = useState<'register' | 'create' | 'workspace'>('register')
  const [tab, setTab] = useState<TenderTab>('overview')
  /** None in the guided view. */
  const [section, setSection] = useState<TenderSection>()

  // Without `at` the section is cleared, which gives the guided view, and the tab stays as it was.
  // With `at` the tab follows the section, so the register later shows the tab that belongs to it.
  const open = (id: number, at?: TenderSection) => {
    clearError()
    selection.select(id)
    setSection(at)
    if (at) setTab(tabOfSection[at])
    setFace('workspace')
  }
  // The selection is kept, so the register can still mark the chosen tender. The reload is needed
  // because changes made in the workspace amend the selected tender alone, not the register's
  // list.
  const back = () => {
    clearError()
    setFace('register')
    register.reload()
  }
  // Only the id goes into the selection, so the workspace loads the full tender itself; the answer
  // from creating it serves the announcement.
  const created = (tender: ProjectedTender) => {
    open(tender.id)
    announce(say('Tender created'), tender)
  }
  // Choices and products are read again only if they are missing; the tender or the register,
  // whichever is on screen, is read again in any case.
  const tryAgain = () => {
    clearError()
    if (!choices) reloads.reloadChoices()
    if (products === noProducts) reloads.reloadProducts()
    return face === 'workspace' ? selection.reload() : register.reload()
  }
  // This is `false` when there is no error, which lets the waiting page fall back to its “Opening
  // tender…” notice.
  const retry = error !== undefined && face !== 'create' && (
    <div>
      <Button onClick={tryAgain}>{l('Try again', 'Ongera ugerageze')}</Button>
    </div>
  )

  return (
    <>
      <Kept shown={face === 'workspace' ? undefined : 'register'}>
        <Page
          eyebrow={l('Trading & contracts', 'Ubucuruzi & amasezerano')}
          title={l('Tenders', 'Amasoko')}
          subtitle={l(
            'Prepare, source, reserve, deliver and collect from one commercial workflow.',
            'Tegura isoko, shaka ibikenewe, bika stock, tanga ibyo watsindiye kandi ukurikirane ubwishyu.',
          )}
          actions={
            access.canCreate && (
              <Button
                look={tab === 'customer_pos' ? 'plain' : 'primary'}
                icon="add"
                disabled={!choices}
                onClick={() => setFace('create')}
              >
                {l('New tender', 'Isoko rishya')}
              </Button>
            )
          }
        >
          {retry}
          <TenderRegister
            {...register.data}
            choices={choices}
            tab={tab}
            onTab={setTab}
            chosen={tender?.id}
            onOpen={open}
          />
        </Page>
      </Kept>
      {face === 'create' && choices && (
        <CreateTenderDialog form={form} choices={choices} onCreated={created} onClose={() => setFace('register')} />
      )}
      {face === 'workspace' && !(tender && choices) && (
        <Page title={l('Tenders', 'Amasoko')} actions={<BackButton onBack={back} />}>
          {retry || <Notice type="info" message={l('Opening tender…', 'Isoko ririmo gufungurwa…')} />}
        </Page>
      )}
      <Kept shown={tender && choices && String(tender.id)}>
        {tender && choices && (
          <TenderWorkspace
            shown={face === 'workspace'}
            {...{ tender, access, choices, products, section, retry, ...reloads }}
            onChanged={selection.show}
            onSection={setSection}
            onTab={setTab}
            onBack={back}
          />
        )}
      </Kept>
    </>
  )
}

/**
 * It must stay a single constant outside the component: an array written in place would be a new
 * one at each render, and the comparison in `tryAgain` would never hold.
 */
const noProducts = [] as const

/** Read anew each time that it is opened. What arrives for a tender that is no longer the selected one is dropped. */
function useSelectedTender() {
  const api = useApi()
  const [selected, setSelected] = useState<{ readonly tenderId: number }>()
  // The dependency is the object, not the id inside it. With nothing selected the load yields
  // undefined and asks for nothing.
  const { data, reload, amend } = useLoad(async () => selected && api.tenders.get(selected), [api, selected])
  // After a change from tender 7 to tender 8, `data` may still hold 7; the ids differ, so no
  // tender is given out until 8 arrives. `show` compares revisions too: with revision 5 on screen,
  // an answer with revision 4 is ignored, and one with 5 or 6 replaces it.
  return {
    tender: data?.id === selected?.tenderId ? data : undefined,
    reload,
    // A new object each time, so selecting the same id again also counts as a change and reads the
    // tender anew.
    select: (tenderId: number) => setSelected({ tenderId }),
    /** One answer may overtake another. */
    show: (answer: ProjectedTender) =>
      amend((shown) => (shown?.id === answer.id && shown.revision <= answer.revision ? answer : shown)),
  }
}
