/*
 * Puts the whole connection panel together and gives its sections one shared connection. Until the
 * first status arrives there is only a placeholder, or the error if there is one. After that the
 * status headline and the sharing controls stay in view, while the remaining sections sit in a
 * fold. A task pressed in the headline opens that fold and moves to its section. Settings that
 * arrive from the cloud are passed on to the parent, so that its form can follow.
 */
import './connected.css'
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { Disclosure, Notice, usePageError, useText } from '../../kit/index.ts'
import { BusinessNameSection } from './BusinessNameSection.tsx'
import { ConflictSection } from './ConflictSection.tsx'
import { ConnectSection } from './ConnectSection.tsx'
import { CreditReviewSection } from './CreditReviewSection.tsx'
import { type SectionProps, useConnection } from './connection.ts'
import { DevicesSection } from './DevicesSection.tsx'
import { DiagnosticsSection } from './DiagnosticsSection.tsx'
import { OwnerRequestsSection } from './OwnerRequestsSection.tsx'
import { Part } from './parts.tsx'
import { ForgetConnection, RecoverySection } from './RecoverySection.tsx'
import { SharedSettingsSection } from './SharedSettingsSection.tsx'
import { SharingPreview, SharingSection } from './SharingSection.tsx'
import { StatusSection } from './StatusSection.tsx'
import { StockReviewSection } from './StockReviewSection.tsx'
import type { TaskId } from './tasks.ts'
import { WorkspacesSection } from './WorkspacesSection.tsx'

interface Props {
  readonly onReviewStock: () => void
  /** The stored settings have been replaced from the cloud. */
  readonly onSettingsArrived: () => void
}

/** How this desktop stands with the cloud and the business's other devices. A section has a file of its own. */
export function SyncConnectionPanel(props: Props) {
  // Made once here and handed down, so all sections see the same status and the same busy state. A
  // second call would poll and lock on its own.
  const connection = useConnection()
  const { error } = usePageError()
  // Once a status is there, a later error no longer replaces the panel. The status section shows
  // it instead.
  if (connection) return <Sections connection={connection} {...props} />
  return error === undefined ? <span className="bone connected-waiting" /> : <Notice message={error} />
}

/** Unfolds whatever hides the section. */
function reveal(id: TaskId): void {
  // Null if the section is not on the page at the moment. Every step below then does nothing.
  const section = document.getElementById(id)
  // Works outwards through nested folds. The search goes on from the parent because `closest` also
  // matches the element it starts at, and would find the same fold again without end.
  for (let fold = section?.closest('details'); fold; fold = fold.parentElement?.closest('details')) fold.open = true
  // Comes after the unfolding, since content in a closed fold has no place to scroll to.
  section?.scrollIntoView({ block: 'center' })
  // Moves keyboard and reader focus along. The scroll is suppressed so that the centred position
  // is kept.
  section?.focus({ preventScroll: true })
}

/** Calls the listener whenever the value has changed, but not for the first. */
function useChange(value: string, listener: () => void): void {
  // Starts with the first value, so the effect's first run finds no difference and stays silent.
  const seen = useRef(value)
  // Lets the effect call the newest listener without depending on it. A listener made anew at each
  // render therefore does not run the effect again.
  const tell = useEffectEvent(listener)
  useEffect(() => {
    if (seen.current !== value) tell()
    // Remembered after each comparison, so one change is told once.
    seen.current = value
  }, [value])
}

/**
 * Before enrolment the owner gets the sharing preview and the connect section in place of the
 * sections that need a connected business. The last four sections are there in both cases.
 */
function Sections({ connection, onReviewStock, onSettingsArrived }: Props & SectionProps) {
  const { l } = useText()
  // Counts the syncs that were answered. The number goes to the devices section as a prop that
  // differs after each one.
  const [passes, setPasses] = useState(0)
  // The digest and the local name are joined into one string below, so a change in either of them
  // reports new settings.
  const { enrolled, businessConfiguration: shared, businessDisplayName: name } = connection.status
  // The form above saves every field: with stale ones it would take back what has just arrived.
  useChange(`${shared.digest} ${name.localName}`, onSettingsArrived)
  return (
    <div className="connected stack">
      <Part
        eyebrow={l('Owner · Velkor connection', 'Nyir’ubucuruzi · Ihuza rya Velkor')}
        title={l('Corvanet', 'Ubucuruzi buhujwe')}
        description={l(
          'ORVANTA keeps working offline. Velkor adds secure device and location synchronization when connectivity is available.',
          'Ubucuruzi bwawe burakomeza n’iyo internet idahari. Velkor yongeraho guhuza ibikoresho, amashami no gusubizaho amakuru mu buryo bwizewe.',
        )}
      />
      <StatusSection connection={connection} onTask={reveal} onSynced={() => setPasses((count) => count + 1)} />
      {enrolled ? <SharingSection connection={connection} /> : <SharingPreview />}
      <Disclosure
        title={l(
          'Connection help, devices and recovery — Velkor support',
          'Ubufasha bw’ihuza, ibikoresho no gusubizaho — Velkor support',
        )}
      >
        <div className="stack">
          {enrolled ? (
            <>
              <ForgetConnection connection={connection} />
              <SharedSettingsSection connection={connection} onAccepted={onSettingsArrived} />
              <BusinessNameSection connection={connection} />
              <StockReviewSection connection={connection} onReviewStock={onReviewStock} />
              <CreditReviewSection connection={connection} />
              <OwnerRequestsSection connection={connection} />
              <DevicesSection passes={passes} />
            </>
          ) : (
            <ConnectSection connection={connection} />
          )}
          <WorkspacesSection connection={connection} />
          <ConflictSection connection={connection} />
          <DiagnosticsSection connection={connection} />
          <RecoverySection connection={connection} />
        </div>
      </Disclosure>
    </div>
  )
}
