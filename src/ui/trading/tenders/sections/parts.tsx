/** What the sections of a tender are made of. */
import type { ComponentProps, FormEvent, ReactNode, Ref } from 'react'
import type { TenderLine } from '../../../../shared/tenders/records.ts'
import type { TenderDocumentType } from '../../../../shared/tenders/vocabulary.ts'
import {
  askConfirm,
  Button,
  type Option,
  Panel,
  RateField,
  SelectField,
  useText,
  useUnsaved,
} from '../../../kit/index.ts'
import { precisionOf } from '../../precision.ts'
import { rateText } from '../amounts.ts'
import type { CurrencyValues } from '../suggestions.ts'
import { useTenderText } from '../words.tsx'
import { useWorkspace, type Workspace } from '../workspace.ts'

/**
 * A button that waits while any command runs. The next step is on the screen before a double click ends, so its second
 * half is ignored: it would pay the rest of an invoice, or accept goods that have only just left.
 */
export function Command({ disabled, ...button }: ComponentProps<typeof Button>) {
  const { busy } = useWorkspace()
  return <Button {...button} disabled={busy || disabled} waitsWhenNew />
}

/**
 * Asks before a step that fixes the tender as it is stored, where a form still holds something. Only a person can tell
 * whether that matters, so it never refuses. The answer is whether to go on.
 */
export function useUnsavedQuestion() {
  const { t, l } = useText()
  const holdsUnsaved = useUnsaved(false)
  return async (step: string) =>
    !holdsUnsaved() ||
    askConfirm({
      title: step,
      message: l(
        'Something typed in this tender isn’t saved. Continue without it?',
        'Hari ibyanditse muri iri soko bitabitswe. Gukomeza utabibitse?',
      ),
      confirmLabel: t('continue'),
      danger: true,
    })
}

interface ExportProps {
  readonly kind: TenderDocumentType
  readonly recordId?: number
  /** In a table's row the chosen format is word enough. */
  readonly children?: ReactNode
}

export function ExportButton({ kind, recordId, children }: ExportProps) {
  const { format, exportPaper } = useWorkspace()
  return (
    <Command look="text" icon="download" onClick={() => exportPaper(kind, recordId)}>
      {children ?? format.toUpperCase()}
    </Command>
  )
}

interface EditorProps {
  readonly title: string
  readonly description?: string
  readonly submitLabel: string
  readonly onSubmit: (event: FormEvent<HTMLFormElement>) => void
  /** False while something is missing. */
  readonly ready?: boolean
  /** Its fields can't be changed, though it can be sent. */
  readonly locked?: boolean
  /** It takes one entry after another, also while the last ones are on their way. */
  readonly open?: boolean
  /** Of `useEntries`. */
  readonly refusals?: ReactNode
  /** Not the next step: its button isn't filled. */
  readonly aside?: boolean
  /** In front of its own button. */
  readonly actions?: ReactNode
  readonly ref?: Ref<HTMLFormElement>
  readonly children: ReactNode
}

export function Editor(props: EditorProps) {
  const { submitLabel, onSubmit, ready = true, locked, open, refusals, aside, actions, ref, children, ...head } = props
  const { busy, guided } = useWorkspace()
  const waits = busy && !open
  const submit = (event: FormEvent<HTMLFormElement>) => {
    event.preventDefault()
    onSubmit(event)
  }
  return (
    <form
      ref={ref}
      className={guided && !aside ? 'tender-editor alone' : 'tender-editor'}
      aria-label={head.title}
      onSubmit={submit}
    >
      <Panel {...head} flush>
        <fieldset className="stack bare tender-fields" disabled={waits || locked}>
          {children}
        </fieldset>
        <footer className="row wrap">
          <Button
            type="submit"
            className="last"
            look={aside ? 'plain' : 'primary'}
            disabled={waits || !ready}
            waitsWhenNew
          >
            {submitLabel}
          </Button>
          {actions}
        </footer>
        {refusals}
      </Panel>
    </form>
  )
}

export const lineName = ({ lineNo, description }: TenderLine) => `${lineNo}. ${description}`

/** The tender's rate is no guess for its own currency; any other must be typed. */
export function knownRate({ tender, choices }: Workspace, currencyCode: string): string {
  if (currencyCode === choices.baseCode) return '1'
  return currencyCode === tender.currencyCode ? rateText(tender.exchangeRateScaled) : ''
}

/**
 * How many decimals a currency has. The tender's own may have been switched on after the page asked for the others, and
 * its dollars would be taken for cents.
 */
export function decimalsOf({ tender, choices }: Workspace, currencyCode: string): number {
  return currencyCode === tender.currencyCode ? tender.currencyPrecision : precisionOf(choices, currencyCode)
}

interface CurrencyProps {
  readonly values: CurrencyValues
  readonly set: (changes: Partial<CurrencyValues>) => void
  /** A rate and an amount are another currency's no longer: the form says what becomes of them. */
  readonly onCurrency: (currencyCode: string) => void
}

export function CurrencyFields({ values: { currencyCode, fxRate }, set, onCurrency }: CurrencyProps) {
  const { say } = useTenderText()
  const { choices } = useWorkspace()
  // The tender's own may have been switched off since: the field still shows what would be sent.
  const codes = new Set([...choices.currencies.map(({ code }) => code), currencyCode])
  return (
    <>
      <SelectField
        label={say('Currency')}
        options={[...codes].map((code): Option => [code, code])}
        value={currencyCode}
        onChange={onCurrency}
      />
      {currencyCode !== choices.baseCode && (
        <RateField label={say('FX rate')} value={fxRate} onChange={(fxRate) => set({ fxRate, rateSource: 'MANUAL' })} />
      )}
    </>
  )
}
