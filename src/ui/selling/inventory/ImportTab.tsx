import { useMemo } from 'react'
import type { ProductCsvRow } from '../../../catalog/productImport.ts'
import { formatQuantity } from '../../../shared/format/numbers.ts'
import {
  Button,
  type Column,
  DataTable,
  EmptyState,
  Notice,
  Panel,
  TwoLines,
  toast,
  useAction,
  useApi,
  useText,
} from '../../kit/index.ts'
import type { Product } from './products.ts'

export interface CsvPreview {
  readonly fileName: string
  readonly rows: readonly ProductCsvRow[]
}

interface Props {
  readonly products: readonly Product[] | undefined
  readonly preview: CsvPreview | undefined
  readonly onPreview: (preview: CsvPreview) => void
  readonly onImported: () => Promise<void>
}

const SHOWN_ROWS = 100

/** Without codes, nothing but its name tells that a row is in the product list already. */
function knownRows(rows: readonly ProductCsvRow[], products: readonly Product[]): number {
  const plain = (name: string) => name.normalize('NFKC').trim().toLowerCase()
  const known = new Set(products.filter(({ isActive }) => isActive).map(({ name }) => plain(name)))
  return rows.filter(({ name }) => known.has(plain(name))).length
}

export function ImportTab({ products = [], preview, onPreview, onImported }: Props) {
  const api = useApi()
  const { t, l } = useText()
  const [run, busy] = useAction()
  const rows = preview?.rows ?? []
  const count = formatQuantity(rows.length)
  const known = useMemo(() => knownRows(preview?.rows ?? [], products), [preview, products])

  const choose = () =>
    run(async () => {
      const chosen = await api.products.selectCsv()
      if (!chosen.canceled) onPreview(chosen)
    })
  const importAll = () =>
    run(async () => {
      const imported = await api.products.importCsv({ rows })
      toast.success(`${formatQuantity(imported.count)} ${t('productsImported')}`)
      await onImported()
    })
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
      cell: ({ itemType }) => t(itemType.toLowerCase() === 'stock' ? 'ingredient' : 'retailItem'),
    },
    asRead('unit'),
    ...(['costPrice', 'sellingPrice', 'openingStock'] as const).map((field) => ({ ...asRead(field), number: true })),
  ]
  const chooser = (
    <Button look={preview ? 'plain' : 'primary'} icon="csv" disabled={busy} onClick={choose}>
      {t('chooseCsv')}
    </Button>
  )
  return (
    <Panel title={t('importCsv')} description={preview && t('csvHelp')} fill>
      {known > 0 && (
        <div className="panel-body">
          <Notice
            type="warning"
            message={l(
              `Rows whose name is already in the product list: ${formatQuantity(known)}. They are added once more, with their stock.`,
              `Imirongo ifite izina risanzwe ku rutonde rw’ibicuruzwa: ${formatQuantity(known)}. Yongera kwinjizwa, hamwe na stock yayo.`,
            )}
          />
        </div>
      )}
      {preview && (
        <div className="toolbar csv-preview">
          <div className="grow">
            <TwoLines title={preview.fileName} detail={`${count} ${t('rowsReady')}`} />
          </div>
          {chooser}
          <Button look="primary" busy={busy} busyLabel={t('processing')} onClick={importAll}>
            {t('importProducts')} ({count})
          </Button>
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
