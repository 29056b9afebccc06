/*
 * Records food that the kitchen made ahead and lists the batches of the day. The caller creates
 * the form state with the hook and hands it back as a prop, along with the day and a callback for
 * when a batch is recorded. A batch goes to the back end under the business date of the day shown,
 * and the form accepts entries only while that date is today. After a success comes a toast, then
 * the callback.
 */
import type { FormEvent } from 'react'
import { formatQuantity } from '../../../shared/format/numbers.ts'
import { formatDateTime, todayIsoDate } from '../../kit/format/dates.ts'
import { unitLabel } from '../../kit/format/units.ts'
import {
  Badge,
  Button,
  DataTable,
  EmptyState,
  Field,
  Notice,
  NumberField,
  Panel,
  SelectField,
  toast,
  useApi,
  useEntries,
  useSession,
} from '../../kit/index.ts'
import type { PreparedDay } from './preparedDay.ts'

/**
 * A function, so that each call gives a fresh object. An empty item means that no dish was chosen,
 * and the quantity stays text until it is used.
 */
const emptyBatch = () => ({ item: '', quantity: '', note: '' })

/**
 * Because the state sits with the caller, what was typed isn't lost when the form itself leaves
 * the screen.
 */
export const useBatchForm = () => useEntries(emptyBatch)

interface Props {
  readonly day: PreparedDay
  readonly form: ReturnType<typeof useBatchForm>
  readonly onRecorded: () => Promise<void>
}

/**
 * The form appears only if the day has at least one line, since its choices are built from them;
 * otherwise a hint tells how to set up such an item.
 */
export function ProductionPanel({ day, form, onRecorded }: Props) {
  const { l } = useSession()
  return (
    <section className="panel">
      <header>
        <div>
          <small className="eyebrow">{l('PRODUCTION', 'GUTEGURA')}</small>
          <h2>{l('Record what the kitchen made', 'Andika ibyo igikoni cyateguye')}</h2>
          <p>
            {l(
              'The recipe must already be configured in Menu. ORVANTA checks ingredient stock and deducts the exact recipe quantities when this batch is recorded.',
              'Recipe igomba kuba iri muri Menu. ORVANTA igenzura ububiko bw’ibigize, ikagabanya ingano za recipe iyo batch yanditswe.',
            )}
          </p>
        </div>
      </header>
      {day.lines.length > 0 ? (
        <BatchForm day={day} form={form} onRecorded={onRecorded} />
      ) : (
        <NoBatchItems
          description={l(
            'Owner: open Menu, create the item, record its ingredient recipe, then choose “Prepared in batches”.',
            'Owner: fungura Menu, ushyireho ikintu na recipe yacyo, hanyuma uhitemo “Bitegurwa mbere”.',
          )}
        />
      )}
    </section>
  )
}

/**
 * The description is optional, so the same empty state serves with or without advice.
 */
export function NoBatchItems(help: { readonly description?: string }) {
  const { l } = useSession()
  return (
    <EmptyState icon="menu" title={l('No batch-prepared menu items', 'Nta biri kuri menu bitegurwa mbere')} {...help} />
  )
}

function BatchForm({ day, form: { values, field, send, refusals }, onRecorded }: Props) {
  const api = useApi()
  const { l, lang } = useSession()
  // Nobody can take a batch back, so none is booked as the first dish of the list because the choice was skipped.
  const dish = day.lines.length === 1 ? day.lines[0] : day.lines.find((line) => String(line.menuItemId) === values.item)
  // 0 only fills the type while no dish is known. The select then shows an empty value instead of
  // "0".
  const menuItemId = dish?.menuItemId ?? 0
  // An empty field gives 0, which keeps the submit button off.
  const quantity = Number(values.quantity)
  const { businessDate } = day
  // For another day the fields are disabled, and the submit button and the warning about a
  // submitted count are not drawn.
  const isOpen = businessDate === todayIsoDate()
  // The name passed along is made of the dish and the amount with its unit, so an entry can be
  // told from others by what was made.
  const record = (event: FormEvent<HTMLFormElement>) =>
    send(event, {
      values,
      name: [dish?.name ?? '', `${formatQuantity(quantity)} ${unitLabel(dish?.unit ?? '', quantity, lang)}`],
      // Sends the id of the resolved dish, not the text of the select: with a single dish on the
      // list that text may still be empty.
      record: () => api.preparedMenu.produce({ businessDate, menuItemId, quantity, note: values.note }),
      recorded(batch) {
        const done = l('Batch prepared and ingredients consumed', 'Batch yateguwe kandi ingredients zagabanutse')
        // Name and quantity come from the answer of the back end, so the toast tells what was
        // booked rather than what was typed.
        toast.success(`${done} · ${batch.menuItemName} × ${formatQuantity(batch.quantity)}`)
        return onRecorded()
      },
    })
  // The value of the select is set after the spread of its field, so it wins over the typed one: a
  // lone dish shows as chosen, and a choice that is no longer among the day's lines falls back to
  // empty. The empty option is offered only with two or more dishes. The warning is left out for a
  // dish that is carried forward.
  return (
    <form onSubmit={record}>
      <fieldset className="fields three" disabled={!isOpen}>
        <SelectField
          label={l('Batch-prepared item', 'Icyateguwe')}
          required
          {...field('item')}
          value={dish ? String(menuItemId) : ''}
          options={[
            ...(day.lines.length > 1 ? [['', l('Choose what was made', 'Hitamo icyateguwe'), true] as const] : []),
            ...day.lines.map((line) => [String(line.menuItemId), line.name] as const),
          ]}
        />
        <NumberField label={l('Quantity made', 'Ingano yateguwe')} min={1} step={1} {...field('quantity')} />
        <Field
          label={l('Production note', 'Ibisobanuro')}
          placeholder={l('e.g. morning batch', 'urugero: batch ya mu gitondo')}
          maxLength={300}
          {...field('note')}
        />
      </fieldset>
      {isOpen && day.status === 'submitted' && dish && dish.disposition !== 'carry_forward' && (
        <Notice
          type="warning"
          message={l(
            'Today’s count is submitted: what is recorded now can’t be sold tomorrow. Record tomorrow’s food tomorrow.',
            'Ibarura ry’uyu munsi ryoherejwe: ibyandikwa ubu ntibizagurishwa ejo. Ibyateguriwe ejo uzabyandike ejo.',
          )}
        />
      )}
      {isOpen && (
        <footer className="panel-foot">
          <p>
            {l(
              'Example: Cupcake recipe = flour + eggs + sugar + oil. Record 40 cupcakes here; ORVANTA consumes ingredients for 40 immediately. If only 27 sell, the other 13 remain visible for closing/waste reconciliation.',
              'Urugero: recipe ya cupcake = ifu + amagi + isukari + amavuta. Andika cupcakes 40 hano; ORVANTA ihita igabanya ibigize 40. Hagurishijwe 27 gusa, izindi 13 zikomeza kugaragara mu ibarura ryo gusoza umunsi.',
            )}
          </p>
          <Button type="submit" look="primary" disabled={!(quantity > 0)}>
            {l('Record production batch', 'Andika batch yateguwe')}
          </Button>
        </footer>
      )}
      {refusals}
    </form>
  )
}

/**
 * Needs only the productions of the day, so it can be shown without the form. The badge counts the
 * same rows that the table lists.
 */
export function BatchesPanel({ day: { productions } }: Pick<Props, 'day'>) {
  const { t, l, lang } = useSession()
  const title = l('Production recorded today', 'Ibyateguwe uyu munsi')
  return (
    <Panel flush title={title} actions={<Badge>{productions.length}</Badge>}>
      <DataTable
        label={title}
        rows={productions}
        rowKey={({ id }) => id}
        columns={[
          { title: '#', cell: (batch) => <span className="num">{batch.productionNumber}</span> },
          { title: l('Menu item', 'Ikiri kuri menu'), cell: (batch) => <b className="strong">{batch.menuItemName}</b> },
          {
            title: t('quantity'),
            number: true,
            cell: ({ quantity, unit }) => `${formatQuantity(quantity)} ${unitLabel(unit, quantity, lang)}`,
          },
          { title: l('Prepared by', 'Byateguwe na'), cell: (batch) => batch.preparedBy },
          { title: l('Time', 'Igihe'), cell: (batch) => formatDateTime(batch.createdAt, lang) },
          { title: t('note'), cell: (batch) => batch.note || '—' },
        ]}
        empty={null}
      />
    </Panel>
  )
}
