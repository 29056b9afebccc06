import { useEffect, useEffectEvent, useRef, useState } from 'react'
import type { Answer, BusinessSettings } from '../../bridge.ts'
import { toast, useAction, useApi, useFailureText, useLoad, useText, useUnsaved } from '../../kit/index.ts'
import { translator } from '../../text/index.ts'

type Currency = Answer<'trading', 'currencies'>[number]

/** The working copy that the sections edit and one button saves. */
export interface SettingsForm {
  readonly values: BusinessSettings
  readonly set: (changes: Partial<BusinessSettings>) => void
  readonly field: <Name extends keyof BusinessSettings>(
    name: Name,
  ) => { value: BusinessSettings[Name]; onChange: (value: BusinessSettings[Name]) => void }
  readonly currencies: readonly Currency[]
  readonly setBase: (code: string) => void
  /** Enables these, and no others. */
  readonly setEnabled: (codes: readonly string[]) => void
  /** Does nothing while the tax editor holds something unsaved, and answers so: "Settings saved" would be taken for that. */
  readonly save: () => boolean
  readonly saving: boolean
  /** The last save went without what was typed while it was under way. */
  readonly hasUnsent: boolean
  /** A panel has changed the stored settings. What was typed and not yet saved stays. */
  readonly show: (settings: BusinessSettings) => void
  /** Another device has changed the stored settings. What was typed and not yet saved stays. */
  readonly reload: () => void
}

export function baseOf(currencies: readonly Currency[]): Currency | undefined {
  const enabled = currencies.filter(({ isEnabled }) => isEnabled)
  return enabled.find(({ isBase }) => isBase) ?? enabled[0]
}

/** What the owner has changed; all else stays as it is stored by the time of the save. */
interface Edits extends Partial<BusinessSettings> {
  readonly base?: string | undefined
  /** Of the currencies, by code. */
  readonly enabled?: ReadonlyMap<string, boolean> | undefined
}

/** A slow line leaves time to type on while some are being saved. */
function unsentOf(edits: Edits, sent: Edits, stored: Edits): Edits {
  const isUnsent = ([name, value]: [string, unknown]) =>
    value !== sent[name as keyof Edits] && value !== stored[name as keyof Edits]
  return Object.fromEntries(Object.entries(edits).filter(isUnsent))
}

function withEdits(stored: readonly Currency[], { base, enabled }: Edits): Currency[] {
  return stored.map((currency) => {
    const isBase = base === undefined ? currency.isBase : currency.code === base
    return { ...currency, isBase, isEnabled: isBase || (enabled?.get(currency.code) ?? currency.isEnabled) }
  })
}

/**
 * There is no form until the stored settings have arrived. Those of the sign-in won't do: a save writes every field,
 * and would take back what another device has changed since.
 */
export function useSettingsForm(onSettings: (settings: BusinessSettings) => void): SettingsForm | undefined {
  const api = useApi()
  const { l } = useText()
  const stored = useLoad(() => api.settings.get(), [api])
  const catalogue = useLoad(() => api.trading.currencies(), [api])
  const [edits, setEdits] = useState<Edits>({})
  const typed = useRef(edits)
  typed.current = edits
  const [hasUnsent, setHasUnsent] = useState(false)
  const [run, saving] = useAction()
  const failureText = useFailureText()
  const hasUnsavedTax = useUnsaved(false)
  const lastSave = useRef<Promise<unknown>>(undefined)
  const listed = catalogue.data ?? []

  const shownWith = (edits: Edits) => {
    const { base, enabled, ...changes } = edits
    // Emptied again, a field that had nothing holds an empty text.
    return JSON.stringify([{ ...stored.data, ...changes }, withEdits(listed, edits)], (_, value) => value ?? '')
  }
  const leave = useEffectEvent(async () => {
    await lastSave.current
    // Where the session has ended, this too waits for the same person to come back.
    await api.system.appInfo().catch(() => {})
    if (!hasUnsavedTax() && shownWith(typed.current) === shownWith({})) return
    toast.info(
      l(
        'What you changed in Settings was not saved: press “Save” there before you leave.',
        'Ibyo wahinduye mu Igenamiterere ntibyabitswe: kanda “Bika” mbere yo kuhava.',
      ),
    )
  })
  useEffect(() => () => void leave(), [])
  if (!stored.data) return undefined

  const { base, enabled, ...changes } = edits
  const values = { ...stored.data, ...changes }
  const currencies = (base ?? enabled) ? withEdits(listed, edits) : listed
  const set = (more: Edits) => setEdits((old) => ({ ...old, ...more }))
  const adopt = (settings: BusinessSettings) => {
    const unsent = unsentOf(typed.current, edits, settings)
    typed.current = unsent
    setEdits(unsent)
    setHasUnsent(Object.keys(unsent).length > 0)
    stored.show(settings)
    onSettings(settings)
  }

  const storeCurrencies = async () => {
    const wanted = withEdits(await api.trading.currencies(), edits)
    const base = baseOf(wanted)
    if (!base) {
      throw new Error(
        l(
          'Enable at least one currency and choose a base currency.',
          'Hitamo nibura ifaranga rimwe n’ifaranga ry’ibanze.',
        ),
      )
    }
    const enabledCurrencies = wanted.filter(({ isEnabled }) => isEnabled)
    await api.trading.configureCurrencies({ baseCurrency: base.code, enabledCurrencies })
  }
  const store = async () => {
    if (base ?? enabled) await storeCurrencies()
    // The page may have stood open for hours: what the owner did not touch is saved as it is stored now.
    const latest = { ...values, ...(await api.settings.get()), ...changes }
    const { cloudSettingsNotice, ...saved } = await api.settings.update(latest)
    await catalogue.reload()
    adopt(saved)
    if (cloudSettingsNotice) toast.hint(failureText(cloudSettingsNotice))
    else toast.success(translator(saved.language)('settingsSaved'))
  }
  // After a refusal the form shows what holds, not what was wished for.
  const storeOrReload = () =>
    store().catch(async (refusal) => {
      const settings = await api.settings.get().catch(() => null)
      await catalogue.reload()
      if (settings) adopt(settings)
      throw refusal
    })
  const reload = async () => {
    const settings = await api.settings.get().catch(() => null)
    if (!settings) return
    stored.show(settings)
    onSettings(settings)
    await catalogue.reload()
  }

  return {
    values,
    set,
    field: (name) => ({ value: values[name], onChange: (value) => set({ [name]: value }) }),
    currencies,
    setBase: (base) => set({ base }),
    setEnabled(codes) {
      const switched = currencies.filter(({ code, isEnabled }) => codes.includes(code) !== isEnabled)
      // One that is switched back stays among them: a save that is under way may have stored it the other way round.
      set({ enabled: new Map([...(enabled ?? []), ...switched.map((row) => [row.code, !row.isEnabled] as const)]) })
    },
    save() {
      if (hasUnsavedTax()) return false
      lastSave.current = run(storeOrReload)
      return true
    },
    saving,
    hasUnsent,
    show: stored.show,
    reload,
  }
}
