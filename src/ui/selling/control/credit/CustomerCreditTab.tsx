/*
 * Switches between the customer accounts and the individual credit sales, with a heading to match.
 * The chosen view is the one piece of state here; the two panels load and handle their own data.
 */
import { useState } from 'react'
import { Panel, Segmented, usePageError, useText } from '../../../kit/index.ts'
import { CreditSalesPanel } from './CreditSalesPanel.tsx'
import { CustomerAccountsPanel } from './CustomerAccountsPanel.tsx'
import './credit.css'

/** What customers owe, in two views of the same books: by customer and by sale. */
export function CustomerCreditTab() {
  const { t, l } = useText()
  const { clearError } = usePageError()
  const [view, setView] = useState<'accounts' | 'sales'>('accounts')
  const accounts = l('Customer accounts', 'Konti z’abakiriya')
  // Spread into the panel below, so both branches must give the same three properties.
  const head =
    view === 'accounts'
      ? {
          eyebrow: l('RECEIVABLES · CUSTOMER ACCOUNTS', 'AMADENI · KONTI Z’ABAKIRIYA'),
          title: accounts,
          description: l(
            'One customer · multiple sales · one payment. Sales on Credit in POS stays unchanged.',
            'Umukiriya umwe · amadeni menshi · ubwishyu bumwe. Kugurisha ku ideni muri POS ntibihindutse.',
          ),
        }
      : { eyebrow: t('accountsReceivable'), title: t('customerCredit'), description: t('customerCreditControlHelp') }
  const views = (
    <Segmented
      label={t('customerCredit')}
      options={[
        ['accounts', accounts],
        ['sales', l('Individual credit sales', 'Ideni ku igurisha')],
      ]}
      value={view}
      onChange={(next) => {
        // An error from the view being left would say nothing about the next one.
        clearError()
        setView(next)
      }}
    />
  )
  // Just one panel is mounted at a time. Switching away drops the other's local state, such as the
  // chosen document format.
  return (
    <Panel fill {...head} actions={views}>
      {view === 'accounts' ? <CustomerAccountsPanel /> : <CreditSalesPanel />}
    </Panel>
  )
}
