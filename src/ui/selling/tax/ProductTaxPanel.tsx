/*
 * Shows which tax is in force for one product and lets a user with the permission give it a group
 * of its own. The outer component only supplies an error scope; the inner one reads the policy and
 * the resolved tax through the two hooks. A choice waits in local state until the button sends it
 * through policy.assign, which reloads the policy, and the effective tax is then asked again.
 */
import './tax.css'
import { useEffect, useState } from 'react'
import { Button, Notice, PageErrorProvider, SelectField, useAction, usePageError, useText } from '../../kit/index.ts'
import { EffectiveTax } from './EffectiveTax.tsx'
import { taxPolicyTexts } from './policyTexts.ts'
import { useEffectiveTax, useTaxPolicy } from './useTaxPolicy.ts'

interface Props {
  readonly productId: number
  /** Hears whether a group is chosen that is not yet assigned. */
  readonly onUnsaved: (isUnsaved: boolean) => void
}

/** A product's own tax group, inside its editor. It saves by itself and has its own error line. */
export function ProductTaxPanel(props: Props) {
  return (
    <PageErrorProvider>
      <ProductTax {...props} />
    </PageErrorProvider>
  )
}

function ProductTax({ productId, onUnsaved }: Props) {
  const { l } = useText()
  const { error } = usePageError()
  const [run, busy] = useAction()
  const policy = useTaxPolicy()
  const tax = useEffectiveTax(policy, productId)
  const own = policy.assigned('product', productId)?.groupId ?? ''
  // Undefined until something is picked, so the field shows the product's own group even when that
  // arrives after the first render.
  const [chosen, setChosen] = useState<string>()
  const groupId = chosen ?? own
  // The empty choice, to inherit, never counts as unsaved. After a successful assignment the
  // reload makes own equal to the choice, and this turns false without a reset.
  const isUnsaved = groupId !== '' && groupId !== own
  useEffect(() => onUnsaved(isUnsaved), [onUnsaved, isUnsaved])
  const title = l('Product tax treatment', 'Umusoro ku gicuruzwa')
  return (
    <section className="product-tax" aria-label={title}>
      <h3>{title}</h3>
      {tax && <EffectiveTax label={l('Effective policy:', 'Umusoro ukoreshwa:')} tax={tax} none="Not configured" />}
      {policy.may?.productAssign && (
        <div className="tax-choice">
          <SelectField
            label={l('Use approved tax group', 'Hitamo itsinda ryemewe')}
            options={[['', l('Inherit category policy', 'Kuragwa amategeko')], ...policy.choices('product')]}
            value={groupId}
            onChange={setChosen}
          />
          <Button
            disabled={!isUnsaved}
            busy={busy}
            onClick={() => run(() => policy.assign('product', productId, groupId))}
          >
            {l('Assign product tax', 'Emeza umusoro')}
          </Button>
        </div>
      )}
      {policy.may?.productAssign && policy.lacksDefault && (
        <p className="muted small">{l(...taxPolicyTexts.defaultFirst)}</p>
      )}
      {policy.may?.productAssign === false && (
        <p className="muted">
          {l('Request Owner approval to change product tax assignments.', 'Saba uburenganzira kuri nyir’ubucuruzi.')}
        </p>
      )}
      <Notice message={error} />
    </section>
  )
}
