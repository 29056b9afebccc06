import { useEffect, useEffectEvent, useState } from 'react'
import type { TenderDetail } from '../../../shared/tenders/records.ts'
import { type Draft, edited, freed, type Suggest, spent, suggested } from './suggestions.ts'

/** Like `useFields`, but each new reading of the tender fills in the fields that nobody has typed into. */
export function useSuggestedDraft<Values extends object>(tender: TenderDetail, suggest: Suggest<Values>) {
  const [draft, setDraft] = useState<Draft<Values>>(() => ({ values: suggest(tender).values, edited: [] }))
  const filled = (draft: Draft<Values>) => suggested(draft, suggest(tender, draft))
  const [seen, setSeen] = useState(tender)
  if (seen !== tender) {
    setSeen(tender)
    setDraft(filled)
  }

  // Also where the tender was only put out of sight: opened anew, it proposes the rest.
  const proposeAgain = useEffectEvent(() => setDraft((old) => filled(freed(old, old.edited))))
  useEffect(() => proposeAgain(), [])

  const set = (changes: Partial<Values>) => setDraft((old) => edited(old, changes))
  return {
    values: draft.values,
    set,
    field: <Name extends keyof Values>(name: Name) => ({
      value: draft.values[name],
      onChange: (value: Values[Name]) => set({ [name]: value } as unknown as Partial<Values>),
    }),
    /** Takes the line or invoice that the entry is for, and proposes its figure. */
    choose: (choice: Partial<Values>, figure: keyof Values) =>
      setDraft((old) => filled(freed(edited(old, choice), [figure]))),
    /** Call it before the changed tender is shown: the amount or quantity stays empty then, and the others start anew. */
    sent: (figure: keyof Values, ...names: (keyof Values)[]) =>
      setDraft((old) => spent(old, suggest(tender, old), figure, names)),
  }
}
