import type { ComponentProps } from 'react'
import type { Answer } from '../../bridge.ts'
import { type Option, SelectField, useApi, useLoad, useSession } from '../../kit/index.ts'

type Till = Answer<'control', 'listShifts'>[number]

interface Props extends Omit<ComponentProps<typeof SelectField<string>>, 'options'> {
  /** What stands behind the cashier's name. */
  readonly detail: (till: Till) => string
}

/** Any cashier's open till, for the owner. They are read whenever the field appears: one may have been opened since. */
export function OpenTillField({ detail, ...field }: Props) {
  const api = useApi()
  const { t, l } = useSession()
  const { data: tills } = useLoad(() => api.control.listShifts({ status: 'open' }), [api])
  const none = tills?.length === 0 ? t('noOpenTill') : l('Choose till', 'Hitamo till')
  const open = tills?.map((till): Option => [String(till.id), `${till.userName} · ${detail(till)}`]) ?? []
  return <SelectField {...field} options={[['', none], ...open]} />
}
