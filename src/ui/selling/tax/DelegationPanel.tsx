/*
 * Lets the owner choose an active housekeeper and set two rights, one for assigning groups to
 * products and one for bulk runs. Users and stored delegations load together; the ticks start from
 * the stored rights and are sent with the revision they were based on.
 */
import { useState } from 'react'
import type { TaxPermission } from '../../../business/tax/delegation.ts'
import { Button, Checkbox, Panel, SelectField, toast, useAction, useApi, useLoad, useText } from '../../kit/index.ts'

/** The owner lets an inventory manager assign groups. Without one there is nothing to show. */
export function DelegationPanel() {
  const api = useApi()
  const { l } = useText()
  const [run, busy] = useAction()
  const { data, reload } = useLoad(() => Promise.all([api.users.list(), api.taxPolicy.delegations()]), [api])
  const [userId, setUserId] = useState('')
  /** None until a tick is changed: till then the stored rights show. */
  const [ticked, setTicked] = useState<TaxPermission>()
  // Until both answers are in, the lists are empty and the panel stays hidden.
  const [users = [], delegations = []] = data ?? []
  const managers = users.filter(({ role, isActive }) => role === 'housekeeper' && isActive)
  if (managers.length === 0) return null

  const stored = delegations.find((delegation) => delegation.userId === Number(userId))
  // Someone without a stored delegation starts with both rights off. Changing the product tick
  // resets the bulk tick, which can only be set while the first is on.
  const rights = ticked ?? { productAssign: Boolean(stored?.productAssign), bulkAssign: Boolean(stored?.bulkAssign) }
  const save = () =>
    run(async () => {
      // Revision 0 is sent where no delegation is stored yet.
      await api.taxPolicy.delegate({ userId: Number(userId), ...rights, expectedRevision: stored?.revision ?? 0 })
      // Reloading comes before the ticks are dropped; the other way round, the old rights would
      // show until the answer came.
      await reload()
      setTicked(undefined)
      toast.success('Employee permission saved')
    })
  return (
    <Panel title={l('Employee tax permissions', 'Uburenganzira bw’umukozi ku misoro')}>
      <div className="stack">
        <SelectField
          label="Inventory manager"
          options={[['', '—'], ...managers.map(({ id, fullName }) => [String(id), fullName] as const)]}
          value={userId}
          onChange={(id) => {
            // Unsaved ticks belong to the person chosen before and must not carry over to the
            // next.
            setUserId(id)
            setTicked(undefined)
          }}
        />
        <Checkbox
          label="Assign approved product tax groups"
          disabled={!userId}
          value={rights.productAssign}
          onChange={(productAssign) => setTicked({ productAssign, bulkAssign: false })}
        />
        <Checkbox
          label="Run approved bulk assignments"
          disabled={!rights.productAssign}
          value={rights.bulkAssign}
          onChange={(bulkAssign) => setTicked({ ...rights, bulkAssign })}
        />
        <Button className="end" disabled={!userId} busy={busy} onClick={save}>
          Save employee permissions
        </Button>
      </div>
    </Panel>
  )
}
