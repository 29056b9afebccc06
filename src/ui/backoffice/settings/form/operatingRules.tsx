/** The sections of the form that rule the day's work. Most settings bear the name of their text. */
import { useState } from 'react'
import { Notice, NumberField, SelectField, Switch, ToggleChips, useText } from '../../../kit/index.ts'
import type { SettingsForm } from '../useSettingsForm.ts'
import { SubHeading } from './SubHeading.tsx'

interface Props {
  readonly form: SettingsForm
}

/**
 * Each name is a setting, the key of its label and, with "Help" added, the key of its help text. A
 * new name needs all three.
 */
type Flag = 'debtsEnabled' | 'requireShiftBeforeSale' | 'autoGenerateSku' | 'showSkuField' | 'showBarcodeField'

function RuleSwitch({ form, name }: Props & { readonly name: Flag }) {
  const { t } = useText()
  return <Switch label={t(name)} help={t(`${name}Help`)} {...form.field(name)} />
}

/**
 * The same rule of names holds here, and the settings must be numbers.
 */
type ThresholdName = 'cashVarianceTolerance' | 'stockVarianceApprovalThreshold' | 'refundApprovalThreshold'

/**
 * It may stand empty while the owner types, and counts as 0 then. For what is refused the form keeps the amount from
 * before: the section may be closed over it, and is not checked then.
 */
function Threshold({ form, name }: Props & { readonly name: ThresholdName }) {
  const { t } = useText()
  const { value, onChange } = form.field(name)
  // Undefined while nobody types, and the field then shows the stored amount. Otherwise it holds
  // the raw text, which a number could not keep: an empty field would turn into "0" under the
  // owner's hands.
  const [typed, setTyped] = useState<{ readonly text: string; readonly before: number }>()
  const enter = (text: string) => {
    // Taken at the first keystroke and kept from then on. With 500 stored, typing "7" puts 7 into
    // the form; if the text then becomes "-7", the form must go back to 500 and not to 7.
    const before = typed?.before ?? value
    setTyped({ text, before })
    // Number('') is 0, so an empty text passes as 0. A negative amount fails the test, and so does
    // text that is no number, since NaN compares as false.
    onChange(Number(text) >= 0 ? Number(text) : before)
  }
  // On leaving the field an accepted text is dropped and the stored number shows again, so "007"
  // turns into "7" and an empty field into "0". A refused text stays in sight. Leaving without
  // typing does nothing, as Number(undefined) is NaN.
  return (
    <div className="fields">
      <NumberField
        label={t(name)}
        help={t(`${name}Help`)}
        step={1}
        value={typed?.text ?? String(value)}
        onChange={enter}
        onBlur={() => Number(typed?.text) >= 0 && setTyped(undefined)}
      />
    </div>
  )
}

/**
 * The notice under the switch follows the value in the form, so the owner reads what a choice
 * means as soon as it is made.
 */
export function PosPricingSection({ form: { values, field } }: Props) {
  const { t } = useText()
  return (
    <>
      <Switch
        label={t('salespersonStockVisibility')}
        help={t('salespersonStockVisibilityHelp')}
        {...field('salespersonShowStock')}
      />
      <Notice
        type="info"
        message={t(values.salespersonShowStock ? 'salespersonSeesExactStock' : 'salespersonSeesAvailabilityOnly')}
      />
      <div className="fields">
        <SelectField
          label={t('priceOverridePolicy')}
          help={t('priceOverridePolicyHelp')}
          options={[
            ['none', t('priceOverrideNone')],
            ['within_range', t('priceOverrideRange')],
            ['owner_approval', t('priceOverrideApproval')],
          ]}
          {...field('salespersonPriceOverridePolicy')}
        />
      </div>
    </>
  )
}

/**
 * The notice on debts belongs to the switch above it and changes along with it.
 */
export function ShiftCashSection({ form }: Props) {
  const { t } = useText()
  return (
    <>
      <RuleSwitch form={form} name="debtsEnabled" />
      <Notice type="info" message={t(form.values.debtsEnabled ? 'debtsEnabledPreview' : 'debtsDisabledPreview')} />
      <RuleSwitch form={form} name="requireShiftBeforeSale" />
      <Threshold form={form} name="cashVarianceTolerance" />
    </>
  )
}

export function InventoryControlSection({ form }: Props) {
  const { t } = useText()
  return (
    <>
      <SubHeading title={t('inventoryIdentifiers')} help={t('inventoryIdentifiersHelp')} />
      <RuleSwitch form={form} name="autoGenerateSku" />
      <RuleSwitch form={form} name="showSkuField" />
      <RuleSwitch form={form} name="showBarcodeField" />
      <Threshold form={form} name="stockVarianceApprovalThreshold" />
    </>
  )
}

export function ReturnsApprovalSection({ form }: Props) {
  return <Threshold form={form} name="refundApprovalThreshold" />
}

/**
 * The first of each pair is the key kept in closingReportSections, the second the key of its text.
 * This order is that of the chips, not that of the closing.
 */
const closingSections = [
  ['performance', 'closingSectionPerformance'],
  ['purchases', 'closingSectionPurchases'],
  ['cash', 'closingSectionCash'],
  ['control', 'closingSectionControl'],
  ['staff', 'closingSectionStaff'],
] as const

export function ClosingReportSection({ form: { values, set } }: Props) {
  const { t } = useText()
  // With performance, staff and cash stored, dropping staff and adding purchases gives
  // performance, cash, purchases. The filter keeps the stored order, then the whole choice is
  // appended, and the Set drops what is there already, keeping the first place of each.
  const present = values.closingReportSections
  // The order is that of the closing: what stays keeps its place, and what is added comes last.
  const choose = (chosen: string[]) =>
    set({ closingReportSections: [...new Set([...present.filter((key) => chosen.includes(key)), ...chosen])] })
  return (
    <>
      <SubHeading title={t('dailyClosingSections')} help={t('dailyClosingSectionsHelp')} />
      <ToggleChips<string>
        label={t('dailyClosingSections')}
        options={closingSections.map(([key, name]) => [key, t(name)])}
        values={present}
        fixed={['performance']}
        fixedHint={t('performanceAlwaysIncluded')}
        onChange={choose}
      />
    </>
  )
}

export function PrintingReceiptSection({ form: { values, field } }: Props) {
  const { t, l } = useText()
  // Without a logo the switch is locked and shows off, whatever is stored. For that its value has
  // to stand after the spread of field, which would otherwise put the stored one back.
  // LogoUploader also turns the setting off when the logo is removed.
  const hasLogo = Boolean(values.businessLogoDataUrl)
  return (
    <>
      <Switch
        label={t('receiptLogo')}
        help={t(hasLogo ? 'receiptLogoHelp' : 'receiptLogoNeedsBusinessLogo')}
        disabled={!hasLogo}
        {...field('receiptLogoEnabled')}
        value={hasLogo && values.receiptLogoEnabled}
      />
      <Switch
        label={l('Ask for customer name on receipt', 'Baza izina ry’umukiriya kuri resi')}
        help={l(
          'When enabled, staff can optionally print a name on a cash receipt; this does not create customer credit.',
          'Iyo bifunguye, umukozi ashobora kwandika izina ry’umukiriya kuri resi. Ntibihindura imyenda y’abakiriya.',
        )}
        {...field('askCustomerNameOnReceipt')}
      />
    </>
  )
}
