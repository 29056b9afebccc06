/*
 * Shows the products read from a CSV file and imports them after some checks. Choosing a file
 * hands the parsed rows to the caller, who gives them back as the preview. From these come the
 * notices, the table and the import itself. Errors lock the import button, while warnings are only
 * shown. Before the import, the names are compared with a freshly read product list, and a
 * question is asked if some are already there.
 */
import { useMemo } from 'react'
import type { ProductCsv, ProductCsvRow } from '../../../catalog/productImport.ts'
import { formatQuantity } from '../../../shared/format/numbers.ts'
import {
  askConfirm,
  Button,
  type Column,
  DataTable,
  EmptyState,
  Icon,
  Panel,
  TwoLines,
  toast,
  useAction,
  useApi,
  useText,
} from '../../kit/index.ts'
import type { Bilingual } from '../../text/texts.ts'
import { importNotices } from './importChecks.ts'
import { namesInUse, type Product } from './products.ts'

/**
 * Exported because the caller holds the preview, so it doesn't depend on this component's own
 * state.
 */
export interface CsvPreview extends ProductCsv {
  readonly fileName: string
}

interface Props {
  readonly products: readonly Product[] | undefined
  readonly preview: CsvPreview | undefined
  readonly onPreview: (preview: CsvPreview) => void
  readonly onImported: () => Promise<void>
}

/**
 * Limits only the table. Of 350 rows, 100 are drawn, but the count says 350 and all 350 are
 * checked and imported.
 */
const SHOWN_ROWS = 100

/**
 * The first language's text serves as the key, so the texts within one list have to differ from
 * each other.
 */
function RowNotices({ type, texts }: { readonly type: 'error' | 'warning'; readonly texts: readonly Bilingual[] }) {
  const { l } = useText()
  // Without this, an empty list would still draw its box and icon.
  if (texts.length === 0) return null
  return (
    <div className={`notice ${type}`} role="status">
      <Icon name="alert" />
      <ul>
        {texts.map((text) => (
          <li key={text[0]}>{l(...text)}</li>
        ))}
      </ul>
    </div>
  )
}

export function ImportTab({ products = [], preview, onPreview, onImported }: Props) {
  const api = useApi()
  const { t, l } = useText()
  const [run, busy] = useAction()
  // Empty before a file is chosen, and the table then offers the file button in place of rows.
  const rows = preview?.rows ?? []
  const count = formatQuantity(rows.length)
  // The check reads all rows, so it is repeated only for another preview or product list. A hook
  // can't be skipped, so it gets an empty preview while there is none.
  const { refused, doubtful } = useMemo(
    () => importNotices(preview ?? { rows: [], leftOut: [], hasUnits: true }, products),
    [preview, products],
  )

  const choose = () =>
    run(async () => {
      const chosen = await api.products.selectCsv()
      // Leaving the file window without a choice keeps the preview that was there.
      if (!chosen.canceled) onPreview(chosen)
    })
  // Compares, asks and imports, in this order. The question stands between two separate actions,
  // so that nothing counts as running while the person makes up their mind.
  const importAll = async () => {
    // Set from within the action, because what the action answers is used to tell whether it went
    // well.
    let known = 0
    const isCompared = await run(async () => {
      // With the list of now: another window may have imported the same file since this page was opened.
      const isInUse = namesInUse(await api.products.list())
      // Counts rows, not products: if two rows bear the same known name, both count.
      known = rows.filter(({ name }) => isInUse(name)).length
    })
    // A failed comparison ends it here. Otherwise the count would still be 0, and the import would
    // go on without the question.
    if (!isCompared) return
    const question = {
      title: l('Add these products once more?', 'Kongera kwinjiza ibi bicuruzwa?'),
      message: l(
        `Already in the product list: ${formatQuantity(known)} / ${count}. The import doesn’t change them: it adds each once more, with its stock.`,
        `Ibisanzwe ku rutonde rw’ibicuruzwa: ${formatQuantity(known)} / ${count}. Kwinjiza ntibibihindura: byongera kwinjizwa, hamwe na stock yabyo.`,
      ),
      confirmLabel: l('Add once more', 'Ongera ubyinjize'),
      danger: true,
    }
    // With no known name the question isn't asked at all. With 3 of 40 known it is, and a refusal
    // imports none of the 40.
    if (known > 0 && !(await askConfirm(question))) return
    await run(async () => {
      // Sends every row of the preview, also those beyond the ones drawn. The message then gives
      // the count that comes back, not the number of rows sent.
      const imported = await api.products.importCsv({ rows })
      toast.success(`${formatQuantity(imported.count)} ${t('productsImported')}`)
      await onImported()
    })
  }
  // Makes a column that shows the cell as it stands in the file, without rounding or a currency,
  // so that a misread figure can be spotted. An empty cell shows a dash.
  const asRead = (field: 'sku' | 'barcode' | 'category' | 'unit' | 'costPrice' | 'sellingPrice' | 'openingStock') => ({
    title: t(field),
    cell: (row: ProductCsvRow) => row[field] || '—',
  })
  const columns: Column<ProductCsvRow>[] = [
    { title: '#', cell: ({ row }) => row },
    { title: t('productName'), cell: ({ name }) => <TwoLines title={name} /> },
    ...(['sku', 'barcode', 'category'] as const).map(asRead),
    {
      title: t('itemType'),
      // Capitals don't matter: "Stock" and "STOCK" both show as an ingredient. Anything else, an
      // empty cell too, shows as a retail item.
      cell: ({ itemType }) => t(itemType.toLowerCase() === 'stock' ? 'ingredient' : 'retailItem'),
    },
    asRead('unit'),
    ...(['costPrice', 'sellingPrice', 'openingStock'] as const).map((field) => ({ ...asRead(field), number: true })),
  ]
  // One button for two places, the toolbar above a preview and the empty table. It stands out only
  // while there is no preview, since afterwards the import is the main step.
  const chooser = (
    <Button look={preview ? 'plain' : 'primary'} icon="csv" disabled={busy} onClick={choose}>
      {t('chooseCsv')}
    </Button>
  )
  return (
    <Panel title={t('importCsv')} description={preview && t('csvHelp')} fill>
      {preview && (
        <div className="toolbar csv-preview">
          <div className="grow">
            <TwoLines title={preview.fileName} detail={`${count} ${t('rowsReady')}`} />
            <p className="muted small">
              {l(
                'First see that there is a backup: goods with a stock can’t be deleted.',
                'Banza urebe ko hari backup: ibifite stock ntibishobora gusibwa.',
              )}
            </p>
          </div>
          {chooser}
          <Button
            look="primary"
            busy={busy}
            busyLabel={t('processing')}
            disabled={refused.length > 0}
            onClick={importAll}
          >
            {t('importProducts')} ({count})
          </Button>
        </div>
      )}
      {refused.length + doubtful.length > 0 && (
        <div className="csv-notices">
          <RowNotices type="error" texts={refused} />
          <RowNotices type="warning" texts={doubtful} />
        </div>
      )}
      <DataTable
        label={t('importCsv')}
        columns={columns}
        rows={rows.slice(0, SHOWN_ROWS)}
        rowKey={({ row }) => row}
        empty={<EmptyState icon="csv" title={t('chooseCsv')} description={t('csvHelp')} action={chooser} />}
      />
    </Panel>
  )
}
