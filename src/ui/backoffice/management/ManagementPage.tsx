/*
 * Puts suppliers, payment methods and the audit log behind three tabs and mounts only the chosen
 * one. The list views and the supplier filter live up here because a tab loses its own state when
 * it is unmounted. A tab reads its view and reports changes back up.
 */
import './management.css'
import { useState } from 'react'
import { Page, Tabs, useListView, usePageError, useText } from '../../kit/index.ts'
import { ActivityTab } from './ActivityTab.tsx'
import { PaymentMethodsTab } from './PaymentMethodsTab.tsx'
import { type SupplierStatus, SuppliersTab } from './SuppliersTab.tsx'

/** The owner's suppliers, the payment methods of the till, and who did what. */
export function ManagementPage() {
  const { t, l } = useText()
  const { clearError } = usePageError()
  const [tab, setTab] = useState<'suppliers' | 'payments' | 'audit'>('suppliers')
  // Part of what the supplier view asks for: a new status renders this page again and hands the
  // tab a changed view.
  const [status, setStatus] = useState<SupplierStatus>('all')
  const suppliers = useListView({ status })
  const activities = useListView()
  const activityTitle = l('Business activity', 'Ibikorwa by’ubucuruzi')
  return (
    <Page eyebrow={t('ownerOnly')} title={t('management')} subtitle={t('managementSubtitle')}>
      <Tabs
        label={t('management')}
        options={[
          ['suppliers', t('suppliers')],
          ['payments', t('paymentMethods')],
          ['audit', activityTitle],
        ]}
        value={tab}
        onChange={(next) => {
          // Without this, an error raised in one tab would still stand after moving to the next.
          clearError()
          setTab(next)
        }}
      >
        {tab === 'suppliers' && <SuppliersTab view={suppliers} onStatus={setStatus} />}
        {tab === 'payments' && <PaymentMethodsTab />}
        {tab === 'audit' && <ActivityTab title={activityTitle} view={activities} />}
      </Tabs>
    </Page>
  )
}
