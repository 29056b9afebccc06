/*
 * Renders the transfer method and, when that is a till, the choice of an open one. It keeps no
 * state: the values come from the form of the surrounding dialog, and changes go back through
 * `set` as partial updates. A new method also empties `shiftId`, so a till picked earlier isn't
 * sent along with, say, a bank transfer.
 */
import { SelectField, useSession } from '../../../kit/index.ts'
import { OpenTillField } from '../../../selling/purchases/OpenTillField.tsx'
import type { AdvancesView } from '../records.ts'

export interface AdvanceDialogProps {
  readonly view: AdvancesView
  readonly onClose: () => void
  /** With the advances as they are after the command. */
  readonly onDone: (view: AdvancesView) => void
}

/**
 * Just the part of a form that these fields touch. A form with more fields fits as well, so long
 * as it has these two strings.
 */
interface Transfer {
  readonly method: string
  readonly shiftId: string
}

interface Props {
  readonly values: Transfer
  readonly set: (changes: Partial<Transfer>) => void
}

/** How the money changes hands, and through which till. They stand in a `.fields` grid. */
export function TransferFields({ values, set }: Props) {
  const { l } = useSession()
  // Alone in its row, the method field takes the full width; with a till to choose, it makes room
  // for the second field.
  const byTill = values.method === 'till'
  // Used both as an option and in the help text that quotes it, so the two can't drift apart.
  const outsideTill = l('Cash outside a cashier till', 'Cash itari muri till')
  return (
    <>
      <SelectField
        label={l('Transfer method', 'Uburyo bwo kohereza')}
        wide={!byTill}
        required
        options={[
          ['', l('Choose how it changed hands', 'Hitamo uko yatanzwe')],
          ['bank', l('Bank', 'Banki')],
          ['momo', 'Mobile money'],
          ['outside_cash', outsideTill],
          ['till', l('Cashier till', 'Till y’umugurisha')],
        ]}
        value={values.method}
        onChange={(method) => set({ method, shiftId: '' })}
      />
      {byTill && (
        <OpenTillField
          label={l('Open cashier till', 'Till ifunguye')}
          required
          help={l(
            `If its cashier has recorded the money already, choose “${outsideTill}”.`,
            `Niba cashier wayo yamaze kuyandika, hitamo “${outsideTill}”.`,
          )}
          detail={({ id }) => `#${id}`}
          value={values.shiftId}
          onChange={(shiftId) => set({ shiftId })}
        />
      )}
    </>
  )
}
