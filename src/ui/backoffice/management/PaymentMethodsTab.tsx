import { useRef, useState } from 'react'
import type { Answer } from '../../bridge.ts'
import { Button, Field, Panel, Switch, toast, useApi, useLoad, usePageError, useText } from '../../kit/index.ts'

type Method = Answer<'payments', 'list'>[number]

export function PaymentMethodsTab() {
  const api = useApi()
  const { t } = useText()
  const list = () => api.payments.list(true)
  const { data: stored = [], show } = useLoad(list, [api], { silent: true })
  /** The names that are not yet saved. */
  const [typed, setTyped] = useState<Partial<Record<Method['code'], string>>>({})
  const methods = stored.map((method) => ({ ...method, label: typed[method.code] ?? method.label }))
  const { setError, clearError } = usePageError()
  const queue = useRef<Promise<unknown>>(Promise.resolve())
  const rename = (code: Method['code'], label: string) => setTyped((old) => ({ ...old, [code]: label }))
  /**
   * One after the other: the lock of an action would drop what is saved while the last one is on its way. Without a new
   * state, the method stays on or off as it is by now: another window may have switched it.
   */
  const save = (method: Method, isActive?: boolean) => {
    clearError()
    const store = async () => {
      const { code } = method
      const stored = (await list()).find((now) => now.code === code) ?? method
      const label = typed[code] ?? stored.label
      await api.payments.update({ code, label, isActive: isActive ?? stored.isActive === 1 })
      toast.success(t('paymentMethodUpdated'))
      show(await list())
      // What was typed while this one was saved stays.
      setTyped((now) => (now[code] === label ? { ...now, [code]: undefined } : now))
    }
    queue.current = queue.current.then(store).catch(setError)
  }
  return (
    <Panel title={t('paymentMethods')} description={t('paymentMethodsHelp')}>
      {methods.map((method) => (
        <form
          key={method.code}
          className="payment-method"
          aria-label={method.code.toUpperCase()}
          onSubmit={(event) => {
            event.preventDefault()
            save(method)
          }}
        >
          <span className="strong muted">{method.code.toUpperCase()}</span>
          <Field
            label={t('paymentMethod')}
            labelHidden
            value={method.label}
            onChange={(label) => rename(method.code, label)}
          />
          <Switch
            leading
            label={t(method.isActive ? 'active' : 'disabled')}
            value={method.isActive === 1}
            onChange={(on) => save(method, on)}
          />
          <Button type="submit">{t('save')}</Button>
        </form>
      ))}
    </Panel>
  )
}
