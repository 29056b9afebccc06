import {
  Activity,
  createContext,
  type ReactNode,
  useContext,
  useInsertionEffect,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'

/** A page or a tab since it was opened, with the long forms in it that hold something unsaved. */
interface Place {
  readonly id: number
  readonly name: string
  readonly unsaved: Set<object>
  /** The page of a tab. */
  readonly around: Place | undefined
}

const PlaceContext = createContext<Place | undefined>(undefined)

/**
 * For a form that takes long to type: as long as it holds something unsaved, a look at another page or tab, and the end
 * of the session, leave it as it is. Its effects end meanwhile, and begin anew when it comes back. The answer tells whether
 * its page or tab holds anything unsaved.
 */
export function useUnsaved(isUnsaved: boolean): () => boolean {
  const place = useContext(PlaceContext)
  // The one kind of effect that doesn't end when the form is hidden.
  useInsertionEffect(() => {
    if (!isUnsaved) return
    const form = {}
    for (let at = place; at; at = at.around) at.unsaved.add(form)
    return () => {
      for (let at = place; at; at = at.around) at.unsaved.delete(form)
    }
  }, [place, isUnsaved])
  return () => place !== undefined && place.unsaved.size > 0
}

interface Visit {
  /** The place that is shown. */
  readonly at?: string | undefined
  readonly places: readonly Place[]
}

let lastId = 0

interface KeptProps {
  /** The name of the page or tab that is shown; none for nothing at all. */
  readonly shown: string | undefined
  /** Its content. */
  readonly children: ReactNode
}

/** Shows one of several pages or tabs. One that is left is dropped, unless it holds something unsaved: then it is hidden. */
export function Kept({ shown, children }: KeptProps) {
  const around = useContext(PlaceContext)
  const [isInSight, setInSight] = useState(true)
  // With the page around it, its tab is left too.
  useLayoutEffect(() => {
    setInSight(true)
    return () => setInSight(false)
  }, [])
  const present = isInSight ? shown : undefined
  const [{ at, places }, setVisit] = useState<Visit>({ places: [] })
  if (at !== present) {
    const waiting = places.filter(({ unsaved }) => unsaved.size > 0)
    const isNew = present !== undefined && waiting.every(({ name }) => name !== present)
    if (isNew) lastId += 1
    const opened = isNew ? [{ id: lastId, name: present, unsaved: new Set<object>(), around }] : []
    setVisit({ at: present, places: [...waiting, ...opened] })
  }
  return places.map((place) => (
    <PlaceContext key={place.id} value={place}>
      <Hideable shown={place.name === present}>{children}</Hideable>
    </PlaceContext>
  ))
}

/** Hidden, it stays as it was drawn last. */
function Hideable({ shown, children }: { readonly shown: boolean; readonly children: ReactNode }) {
  const latest = useRef(children)
  if (shown) latest.current = children
  return <Activity mode={shown ? 'visible' : 'hidden'}>{latest.current}</Activity>
}
