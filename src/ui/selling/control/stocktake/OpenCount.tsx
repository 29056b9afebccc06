import './stocktake.css'
import { useMemo, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { dotted, joined } from '../../../../shared/format/joined.ts'
import { folded, searchIn } from '../../../../shared/textSearch.ts'
import type { StockCountDetail, StockCountLine } from '../../../../stock/countViews.ts'
import {
  askConfirm,
  Button,
  IconButton,
  Menu,
  Notice,
  PaginationBar,
  Panel,
  SearchField,
  toast,
  useAction,
  useApi,
  usePaged,
  usePageError,
  useScans,
  useSession,
} from '../../../kit/index.ts'
import { findByCode } from '../../../kit/productSearch.ts'
import { stockCountStatusTextKey } from '../../../text/codeKeys.ts'
import { withoutCost } from '../../inventory/stock/withoutCost.ts'
import { CloseCountDialog, type Closing } from './CloseCountDialog.tsx'
import { CountLines } from './CountLines.tsx'
import { CountStatus, isUnfinished } from './CountStatus.tsx'
import { useCountEntries } from './useCountEntries.ts'

interface Props {
  readonly count: StockCountDetail
  /** Reads a count and shows it in the place of this one. */
  readonly open: (id: number) => Promise<void>
  readonly onBack: () => void
}

const find = searchIn<StockCountLine>(
  ({ productName }) => [productName],
  ({ sku, barcode }) => [sku, barcode],
)

/**
 * A whole code shows its own line alone: other barcodes may hold the same digits. Behind a whole name, "Fanta 50cl", a
 * "Fanta Citron 50cl" isn't meant. Any other text keeps all that is found in sight, or a figure goes to the wrong goods.
 */
function useLineSearch(lines: readonly StockCountLine[], search: string): readonly StockCountLine[] {
  return useMemo(() => {
    const own = findByCode(lines, search)
    if (own) return [own]
    const found = find(lines, search).flat()
    const wanted = folded(search)
    const isWholeName = found.some(({ productName }) => folded(productName) === wanted)
    return isWholeName ? found.filter(({ productName }) => folded(productName).includes(wanted)) : found
  }, [lines, search])
}

export function OpenCount({ count, open, onBack }: Props) {
  const api = useApi()
  const { t, l, user } = useSession()
  const { clearError } = usePageError()
  const [run, busy] = useAction()
  const entries = useCountEntries()
  const [search, setSearch] = useState('')
  const [closing, setClosing] = useState<Closing>()
  // Those of the last try to submit: a line that vanished once it had its figure could not be put right.
  const [uncounted, setUncounted] = useState<readonly StockCountLine[]>()
  const lines = useLineSearch(uncounted ?? count.items, search)
  const { visible, bar } = usePaged(lines, 25, [search, uncounted?.length])
  /** Scanned codes that this count lacks: whoever counts the shelves doesn't look at the screen. */
  const [strangers, setStrangers] = useState<readonly string[]>([])
  const searchField = useRef<HTMLInputElement>(null)
  const { id: countId, status } = count
  const isOwner = user.role === 'owner'

  const toSearch = () => {
    searchField.current?.focus()
    searchField.current?.select()
  }
  /** To the figure of the line that was meant, if there is only one. */
  const toFigure = () => {
    const figures = searchField.current?.closest('.panel')?.querySelectorAll<HTMLInputElement>('tbody input')
    if (figures?.length === 1) figures[0]?.focus()
    else toSearch()
  }
  useScans(count.items, (code) => {
    const line = findByCode(count.items, code)
    // The figure that is left stores itself, but not once its line is out of sight.
    toSearch()
    flushSync(() => {
      setSearch(code)
      if (!line) setStrangers([...new Set([...strangers, code])])
      else if (!uncounted?.includes(line)) setUncounted(undefined)
    })
    if (line) toFigure()
    // What is typed behind it must lead to no other product.
    else searchField.current?.blur()
  })

  /** The refusal only says how many there are, and they may stand on any of a hundred pages. */
  const showUncounted = () => {
    const left = count.items.filter((line) => entries.of(line).line.countedQty === null)
    if (left.length === 0) return
    setUncounted(left)
    setSearch('')
  }
  const submit = () =>
    run(async () => {
      await entries.allStored()
      showUncounted()
      await api.control.submitStockCount({ countId })
      toast.success(t('stockCountSubmitted'))
      await open(countId)
    })
  const approve = async () => {
    const title = `${t('approveReconcile')} · ${count.countNumber}`
    const found = count.items.filter(
      ({ unitCost, expectedQty, countedQty }) => unitCost === 0 && expectedQty <= 0 && Number(countedQty) > 0,
    )
    const names = found.map(({ productName }) => productName)
    const message = joined(' ', withoutCost(l, names), t('correctionWarning'))
    if (!(await askConfirm({ title, message, confirmLabel: t('confirm') }))) return
    await run(async () => {
      await api.control.reconcileStockCount({ countId })
      toast.success(t('stockCountReconciled'))
      await open(countId)
    })
  }
  const back = async () => {
    await entries.saving()
    // A refused figure isn't stored, and its line is out of sight now.
    if (!entries.hasRefused()) clearError()
    onBack()
  }
  // The owner's next step takes the place of the one that was just pressed.
  const working = { look: 'primary', waitsWhenNew: true, busy, busyLabel: t('processing') } as const
  const restart = () => setClosing('restart')
  return (
    <Panel fill>
      <div className="toolbar count-head">
        <IconButton icon="back" label={t('stockCounts')} onClick={back} />
        <h2>{count.countNumber}</h2>
        <CountStatus status={status} />
        <SearchField
          ref={searchField}
          value={search}
          onChange={setSearch}
          placeholder={t('searchProducts')}
          onEnter={toFigure}
        />
        <div className="row">
          {status === 'draft' && (
            <Button {...working} onClick={submit}>
              {t('submitCount')}
            </Button>
          )}
          {status === 'submitted' && isOwner && (
            <Button {...working} disabled={count.stockReviewRequired} onClick={approve}>
              {t('approveReconcile')}
            </Button>
          )}
          {isUnfinished(count) && isOwner && (
            <Menu label={l('More', 'Ibindi')}>
              <Button look="text" disabled={busy} onClick={restart}>
                {t('restartFromCurrentInventory')}
              </Button>
              <Button look="text danger" disabled={busy} onClick={() => setClosing('cancel')}>
                {t('cancelStockCount')}
              </Button>
            </Menu>
          )}
        </div>
      </div>
      <div className="count-notice">
        <CountNotice count={count} />
        {strangers.length > 0 && (
          <Notice
            type="warning"
            message={l(
              `Scanned, but not in this count: ${strangers.join(', ')}`,
              `Byasomwe, ariko ntibiri muri iri barura: ${strangers.join(', ')}`,
            )}
            onClose={() => setStrangers([])}
          />
        )}
        {uncounted && (
          <>
            <Notice
              type="info"
              message={l('Only the products without a count are shown.', 'Haragaragara gusa ibicuruzwa bitarabarwa.')}
            />
            <Button onClick={() => setUncounted(undefined)}>{l('Show all', 'Erekana byose')}</Button>
          </>
        )}
        {count.stockReviewRequired && isOwner && <Button onClick={restart}>{t('restartFromCurrentInventory')}</Button>}
      </div>
      <CountLines lines={visible} entries={entries} isDraft={status === 'draft'} locked={busy} onEnd={toSearch} />
      {visible.length > 0 && <PaginationBar {...bar} />}
      {closing && (
        <CloseCountDialog countId={countId} closing={closing} open={open} onClose={() => setClosing(undefined)} />
      )}
    </Panel>
  )
}

function CountNotice({ count }: { readonly count: StockCountDetail }) {
  const { t, l, user } = useSession()
  const { status, cancelReason } = count
  const names = count.stockChangedProducts.join(', ')
  if (count.cancelledAt)
    return <Notice type="warning" message={dotted(t(stockCountStatusTextKey(status)), cancelReason)} />
  if (count.stockReviewRequired)
    return (
      <Notice
        message={l(
          `Stock changed since this count started. Review: ${names}. The Owner must restart from current inventory before approval, or cancel it and count again only what differs, under Inventory → Adjust stock. Existing sales are preserved.`,
          `Stock yahindutse nyuma y’uko iri barura ritangiye. Banza usuzume ibicuruzwa: ${names}. Owner agomba gukoresha “Tangira ibarura rishya” mbere yo kwemeza, cyangwa akarihagarika, akongera kubara gusa ibitandukanye mu Bubiko → Kosora stock. Ibyagurishijwe byabitswe.`,
        )}
      />
    )
  return status === 'submitted' && user.role === 'owner' && <Notice type="info" message={t('stockCountRestartHelp')} />
}
