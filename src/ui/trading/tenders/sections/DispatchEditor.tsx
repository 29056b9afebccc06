/*
 * Records the delivery of one requirement line of a won tender. The fields start from a draft
 * suggested from the tender, the chosen line is looked up among those still to deliver, and
 * build() turns the entered texts into a request. That request is retained: while it is locked,
 * the form offers to retry it, or to drop it and edit the details.
 */
import { formatQuantity } from '../../../../shared/format/numbers.ts'
import type { Dispatch } from '../../../../tenders/supply/deliveries.ts'
import { smallestAmount } from '../../../kit/format/numbers.ts'
import { Field, NumberField, type Option, SelectField, useApi } from '../../../kit/index.ts'
import { useRetainedRequest } from '../../useRetainedRequest.ts'
import { parseTenderAmountMinor, remainingOf } from '../amounts.ts'
import { linesToDeliver, suggestDelivery, withId } from '../suggestions.ts'
import { useSuggestedDraft } from '../useSuggestedDraft.ts'
import { useTenderText } from '../words.tsx'
import { useWorkspace } from '../workspace.ts'
import { Command, Editor, lineName } from './parts.tsx'

export function DispatchEditor() {
  const api = useApi()
  const { l, say } = useTenderText()
  const { tender, offers, change, reloadProducts } = useWorkspace()
  const { values, field, choose, sent } = useSuggestedDraft(tender, suggestDelivery)
  // This hook has to stay above the early return below, since React needs the same hooks in the
  // same order on every render. That return also reads its locked state.
  const request = useRetainedRequest((dispatch: Dispatch) => api.tenders.dispatch(dispatch))
  const open = linesToDeliver(tender)
  // A request whose answer was lost stays in reach, even where it turns out to have been the last delivery.
  if (tender.status !== 'won' || !offers('dispatch') || (open.length === 0 && !request.locked)) return null

  // Searched among the open lines only, so a line that has nothing left to deliver can't be sent.
  // The empty first choice finds no line either, and build() then throws.
  const line = withId(open, values.lineId)
  // The request id is handed in by the retained request and not made here. Number() turns an empty
  // quantity into 0 rather than an error, so the required mark on that field matters.
  const build = (requestId: string): Dispatch => {
    if (!line) throw new Error('Choose a requirement to deliver')
    const { recipientName, notes } = values
    const actualUnitCostBase = parseTenderAmountMinor(values.actualUnitCost, tender.basePrecision)
    const lines = [{ lineId: line.id, quantity: Number(values.quantity), actualUnitCostBase }]
    return { requestId, tenderId: tender.id, recipientName, notes, lines }
  }
  // Quantity and notes belong to this one delivery, so they are the fields reported as sent. The
  // recipient isn't among them. Products are reloaded because a dispatch can change their stock.
  const dispatched = () => {
    sent('quantity', 'notes')
    reloadProducts()
  }
  return (
    <Editor
      title={say('Record delivery')}
      submitLabel={request.locked ? l('Retry delivery', 'Ongera ugerageze itangwa') : say('Record delivery')}
      locked={request.locked}
      onSubmit={() => change(say('Delivery dispatched'), () => request.send(build), dispatched)}
      actions={
        request.locked && (
          <Command onClick={request.drop}>{l('Edit delivery details', 'Hindura amakuru y’itangwa')}</Command>
        )
      }
    >
      <div className="fields">
        <SelectField
          label={say('Requirement')}
          options={[
            ['', say('Choose line')],
            ...open.map(
              (one): Option => [
                String(one.id),
                `${lineName(one)} ${say('· remaining')} ${formatQuantity(remainingOf(one))} ${one.unit}`,
              ],
            ),
          ]}
          value={values.lineId}
          onChange={(lineId) => choose({ lineId }, 'quantity')}
        />
        <NumberField label={say('Quantity')} required {...field('quantity')} />
        {line?.lineKind === 'service' && (
          <NumberField
            label={`${say('Actual unit cost (')}${tender.baseCurrency})`}
            step={smallestAmount(tender.basePrecision)}
            {...field('actualUnitCost')}
          />
        )}
        <Field label={say('Recipient')} {...field('recipientName')} />
        <Field label={say('Delivery note')} {...field('notes')} />
      </div>
    </Editor>
  )
}
