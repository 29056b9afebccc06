/*
 * Shows one form that both adds a menu item and edits an existing one; whether an item is passed
 * decides the texts, the fields on show and the API call. The typed values are held by useFields,
 * go to the server on submit, and after a success the dialog closes and the caller's lists are
 * loaded anew. The category registry can be opened on top of it, and its changes come back through
 * the categories prop. Serving unit and preparation station share a control that joins a list of
 * usual words with a text box for the business's own.
 */
import { useState } from 'react'
import {
  Button,
  Dialog,
  Field,
  NumberField,
  type Option,
  SelectField,
  toast,
  useAction,
  useApi,
  useFields,
  useSession,
} from '../../kit/index.ts'
import { CategoryRegistryDialog } from '../inventory/CategoryRegistryDialog.tsx'
import type { Category } from '../inventory/products.ts'
import { defaultStation, preparationStations, servingUnitChoices } from './menuChoices.ts'
import type { MenuItem } from './menuItems.ts'

interface Props {
  /** None for a new one. */
  readonly item: MenuItem | undefined
  /** A new one begins with the category of the newest: dishes are entered as they stand on the card, group by group. */
  readonly newest: MenuItem | undefined
  /**
   * Has to include the categories that were set aside: an item may still carry one, and the
   * registry dialog gets this list unfiltered.
   */
  readonly categories: readonly Category[]
  /**
   * Serves two callers, the save below and the category registry, so it must fetch the categories
   * as well as the items.
   */
  readonly reload: () => Promise<void>
  readonly onClose: () => void
  /**
   * Called with the id from the server's answer before the lists are reloaded, so the receiver
   * must cope with an id that it can't find yet.
   */
  readonly onCreated: (id: number) => void
}

/** A new menu item, or all of an old one but its price and recipe. */
export function MenuItemDialog({ item, newest, categories, reload, onClose, onCreated }: Props) {
  const api = useApi()
  const { t, l } = useSession()
  const [run, busy] = useAction()
  const [managing, setManaging] = useState(false)
  // An item keeps a category that was set aside, so that one is on offer for it.
  const names = categories.filter(({ isActive, name }) => isActive || name === item?.category).map(({ name }) => name)
  // The category comes from the item as a whole or from the newest: an old item without one starts
  // at '' and doesn't borrow the newest's. For unit and station the || also replaces an empty text
  // with the default. The price stays '' through an edit, where no field shows it.
  const { values, field } = useFields({
    name: item?.name ?? '',
    category: (item ?? newest)?.category ?? '',
    servingUnit: item?.unit || 'serving',
    preparationStation: item?.preparationStation || defaultStation,
    productionMode: item?.productionMode ?? 'made_to_order',
    sellingPrice: '',
  })
  // It may have been renamed or deleted in the registry meanwhile.
  const category = names.includes(values.category) ? values.category : ''
  // If the server refuses, the error leaves this function at the first await, so nothing is
  // announced and the dialog stays open with what was typed.
  const save = () =>
    run(async () => {
      // The checked category must stand after the spread to win over the typed one. With 'Drinks'
      // chosen and then renamed in the registry, values still holds 'Drinks', but '' is sent, just
      // as the list shows it.
      if (item) await api.menu.update({ ...values, category, menuItemId: item.id })
      else onCreated((await api.menu.create({ ...values, category })).id)
      toast.success(t(item ? 'menuItemUpdated' : 'menuItemCreated'))
      // Closing comes before the reload, so that the user doesn't wait for the lists with the
      // finished form in front of them.
      onClose()
      await reload()
    })
  // Unit and station are required for a new item, while an old one may be saved with an empty box.
  // The unit is cleaned at each change: 'Half-Plate 2' becomes 'half-plate '. A choice from the
  // list passes through the same cleaning, so the words in servingUnitChoices must consist of
  // small letters, spaces and hyphens.
  return (
    <Dialog
      title={t(item ? 'editMenuItem' : 'addMenuItem')}
      description={!item && t('menuItemHelp')}
      onClose={onClose}
      onSubmit={save}
      submitLabel={t(item ? 'saveChanges' : 'addMenuItem')}
      busy={busy}
    >
      <div className="fields">
        <Field label={t('menuItemName')} wide required maxLength={120} {...field('name')} />
        <div className="with-more">
          <SelectField
            label={t('category')}
            {...field('category')}
            value={category}
            options={[['', t('uncategorized')], ...names.map((name) => [name, name] as const)]}
          />
          {!item && (
            <Button look="text" onClick={() => setManaging(true)}>
              {t('manageBusinessCategories')}
            </Button>
          )}
        </div>
        {!item && <NumberField label={t('sellingPrice')} required min={1} step={1} {...field('sellingPrice')} />}
        <UsualOrOwn
          label={t('servingUnit')}
          help={!item && t('servingUnitHelp')}
          usual={servingUnitChoices.map((unit) => [unit, t(`servingUnit_${unit}`)])}
          prompt={t('chooseServingUnit')}
          own={{ label: t('customServingUnit'), placeholder: t('customServingUnitPlaceholder'), maxLength: 30 }}
          required={!item}
          value={values.servingUnit}
          onChange={(unit) => field('servingUnit').onChange(unit.toLowerCase().replace(/[^a-z -]/g, ''))}
        />
        <UsualOrOwn
          label={t('preparationStation')}
          help={!item && t('preparationStationHelp')}
          usual={preparationStations.map((station) => [station, station])}
          own={{ label: t('customPreparationStation'), placeholder: t('preparationStationPlaceholder'), maxLength: 80 }}
          required={!item}
          {...field('preparationStation')}
        />
        <SelectField
          label={l('Preparation method', 'Uburyo bwo gutegura')}
          wide
          help={l(
            'Use batch preparation for cupcakes, chapati, mandazi, samosa and other food made before customers order it.',
            'Koresha batch kuri cupcakes, chapati, amandazi, sambusa n’ibindi bitegurwa mbere y’uko abakiriya babitumiza.',
          )}
          {...field('productionMode')}
          options={[
            [
              'made_to_order',
              l(
                'Made to order — consume ingredients when sold',
                'Bitegurwa bitumijwe — ibigize bigabanuka bigurishijwe',
              ),
            ],
            [
              'batch_prepared',
              l(
                'Prepared in batches — consume ingredients when batch is made',
                'Bitegurwa mbere — ibigize bigabanuka batch iteguwe',
              ),
            ],
          ]}
        />
      </div>
      {managing && (
        <CategoryRegistryDialog categories={categories} onClose={() => setManaging(false)} onChanged={reload} />
      )}
    </Dialog>
  )
}

interface UsualOrOwnProps {
  readonly label: string
  readonly help: string | false
  /**
   * Pairs of a value and its label; the value is what the current one is compared with and what is
   * handed to onChange.
   */
  readonly usual: readonly Option[]
  /** Heads the list and can't be chosen. */
  readonly prompt?: string
  /**
   * The label is used twice: as the last entry of the list, and as the hidden label of the text
   * box.
   */
  readonly own: { readonly label: string; readonly placeholder: string; readonly maxLength: number }
  /**
   * Reaches the text box alone; the list isn't told of it.
   */
  readonly required: boolean
  readonly value: string
  /**
   * Also gets '' at the moment when the own word is chosen, before anything is typed.
   */
  readonly onChange: (value: string) => void
}

/**
 * Marks the own word in the list and is turned into '' before onChange, so the parent doesn't see
 * it. A usual word must not have this value.
 */
const OWN = '*'

/** One of the usual words, or one that the business types itself. */
function UsualOrOwn({ label, help, usual, prompt, own, required, value, onChange }: UsualOrOwnProps) {
  // Held, not read from the value: on the way to "cupcake" the box would vanish at "cup".
  const [isOwn, setOwn] = useState(!usual.some(([word]) => word === value))
  // An old item whose unit isn't among the usual ones starts with the box open and filled. The
  // help belongs to the list and goes away while the box is there.
  return (
    <div className="with-more">
      <SelectField
        label={label}
        help={!isOwn && help}
        value={isOwn ? OWN : value}
        options={[...(prompt ? [['', prompt, true] as const] : []), ...usual, [OWN, own.label]]}
        onChange={(chosen) => {
          // Set from the choice and not from the value, which is '' both for a fresh own word and
          // for an unanswered prompt.
          setOwn(chosen === OWN)
          // The own word begins empty instead of with the usual word chosen before; going back to
          // the list replaces what was typed.
          onChange(chosen === OWN ? '' : chosen)
        }}
      />
      {isOwn && <Field {...own} labelHidden required={required} value={value} onChange={onChange} />}
    </div>
  )
}
