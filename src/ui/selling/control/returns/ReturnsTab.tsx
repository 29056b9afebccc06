import '../cashControl.css'
import { useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { asTyped } from '../../../../shared/asTyped.ts'
import { formatDateTime } from '../../../kit/format/dates.ts'
import {
  Button,
  EmptyState,
  Panel,
  SearchField,
  TwoLines,
  usePageError,
  useScans,
  useSession,
} from '../../../kit/index.ts'
import { SaleCard } from './SaleCard.tsx'
import { type FoundSale, useReturnDesk } from './useReturnDesk.ts'

/** All that is done to a sale after the fact: a return, a void, another copy of its receipt. */
export function ReturnsTab() {
  const { t } = useSession()
  const { setError } = usePageError()
  const desk = useReturnDesk()
  const { sale } = desk
  const [number, setNumber] = useState('')
  const search = useRef<HTMLInputElement>(null)
  const find = (typed: string) => {
    // The books compare letter case, and a number that two desktops have given ends in small letters.
    const wanted = asTyped(typed).replace(/^s/, 'S')
    flushSync(() => setNumber(wanted))
    desk.lookUp(wanted)
    // The focus comes anew: the next number takes the place of this one, also behind a press into the field.
    search.current?.blur()
    search.current?.focus()
  }
  // Behind the last receipt's number the next one would join it, and after a return the cursor stands nowhere.
  useScans([], (code) => {
    // Digits alone are goods. Whoever scans what comes back must not lose what is typed of it.
    if (/^\d+$/.test(code)) setError(new Error('Sale not found'))
    else find(code)
  })
  return (
    <div className="desk return-desk">
      <div className="stack">
        <Panel title={t('findTransaction')} description={t('returnHelp')}>
          <div className="row">
            <SearchField
              data-replaced
              ref={search}
              autoFocus
              placeholder="S-20260819-000001"
              value={number}
              onChange={setNumber}
              onEnter={() => find(number)}
            />
            <Button look={sale ? 'plain' : 'primary'} disabled={!number.trim()} onClick={() => find(number)}>
              {t('find')}
            </Button>
          </div>
        </Panel>
        {sale && <SaleCard key={sale.id} sale={sale} desk={desk} />}
      </div>
      <ReturnHistory returns={sale?.returns ?? []} />
    </div>
  )
}

function ReturnHistory({ returns }: Pick<FoundSale, 'returns'>) {
  const { t, lang, money } = useSession()
  return (
    <Panel flush title={t('returnHistory')}>
      {returns.length === 0 ? (
        <EmptyState icon="sales" title={t('noReturnsYet')} />
      ) : (
        <ul className="return-history">
          {returns.map(({ id, returnNumber, reason, totalRefund, createdAt }) => (
            <li key={id}>
              <div>
                <TwoLines title={returnNumber} detail={formatDateTime(createdAt, lang)} />
                <p>{reason}</p>
              </div>
              <b className="strong num">{money(totalRefund)}</b>
            </li>
          ))}
        </ul>
      )}
    </Panel>
  )
}
