/*
 * Draws the lines of a stock count as a table, with a number field for each line while the count
 * is a draft and plain text afterwards. Typing goes to the shared entries, leaving a field asks
 * them to save, and the rows are drawn from the line that the entries give back. Enter moves down
 * the column and hands over to the parent behind the last field.
 */
import type { KeyboardEvent } from 'react'
import { formatQuantity } from '../../../../shared/format/numbers.ts'
import type { StockCountLine } from '../../../../stock/countViews.ts'
import { isCountUnit } from '../../../kit/format/units.ts'
import { goDown } from '../../../kit/hands/nextField.ts'
import { type Column, DataTable, EmptyState, NumberField, TwoLines, useSession } from '../../../kit/index.ts'
import { StockChange } from '../../inventory/stock/StockChange.tsx'
import type { CountEntries } from './useCountEntries.ts'

interface Props {
  readonly lines: readonly StockCountLine[]
  readonly entries: CountEntries
  readonly isDraft: boolean
  /** While the count is being submitted, a figure would come too late. */
  readonly locked: boolean
  /** Enter was pressed behind the last figure. */
  readonly onEnd: () => void
}

export function CountLines({ lines, entries, isDraft, locked, onEnd }: Props) {
  const { t, money, user } = useSession()
  /** Leaving the field saves it. */
  const toNextLine = ({ key, currentTarget }: KeyboardEvent<HTMLInputElement>) => {
    // goDown is tried only on Enter, and onEnd runs only when it finds nowhere to go. OpenCount
    // then puts the focus back into its search field.
    if (key === 'Enter' && !goDown(currentTarget)) onEnd()
  }
  const counted = (line: StockCountLine) => {
    // Null means not counted and shows a dash, whereas a counted zero shows as 0.
    if (!isDraft) return line.countedQty === null ? '—' : `${formatQuantity(line.countedQty)} ${line.unit}`
    // Typed text wins over the stored figure even when it is empty: clearing a stored 12 leaves
    // the field blank instead of bringing the 12 back. A line with neither starts blank.
    const { typed, refusal } = entries.of(line)
    return (
      <NumberField
        label={`${t('physicalCount')}: ${line.productName}`}
        labelHidden
        className="num"
        error={refusal?.message}
        min={0}
        step={isCountUnit(line.unit) ? 1 : 0.001}
        readOnly={locked}
        value={typed ?? String(line.countedQty ?? '')}
        onChange={(text) => entries.type(line, text)}
        onBlur={() => entries.save(line)}
        onKeyDown={toNextLine}
      />
    )
  }
  const columns: Column<StockCountLine>[] = [
    {
      title: t('productName'),
      cell: ({ productName, sku, barcode }) => <TwoLines title={productName} detail={sku ?? barcode} />,
    },
    {
      title: t('expectedStock'),
      number: true,
      cell: ({ expectedQty, unit }) => `${formatQuantity(expectedQty)} ${unit}`,
    },
    { title: t('physicalCount'), number: true, cell: counted },
    {
      title: t('variance'),
      number: true,
      // A variance of null has no figure to show yet, which differs from 0, a count that matches.
      cell: ({ varianceQty, unit }) =>
        varianceQty === null ? '—' : <StockChange quantity={varianceQty} unit={unit} />,
    },
    {
      title: t('costValue'),
      number: true,
      hidden: user.role !== 'owner',
      // The value has no sign: 3 missing at a cost of 500 give 1,500, just as 3 too many do. A
      // line without a unit cost counts as 0.
      cell: ({ varianceQty, unitCost = 0 }) => (varianceQty === null ? '—' : money(Math.abs(varianceQty) * unitCost)),
    },
  ]
  return (
    <DataTable
      label={t('products')}
      columns={columns}
      rows={lines.map((line) => entries.of(line).line)}
      rowKey={({ id }) => id}
      empty={<EmptyState icon="search" title={t('noMatchingRows')} />}
    />
  )
}
