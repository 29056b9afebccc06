/** How everything here is run: one thing at a time, its outcome as a toast, and then the state is read again. */
import { type ComponentProps, useCallback, useId, useRef, useState } from 'react'
import { Button, reloadPageSoon, saveExport, usePageError, useText } from '../../kit/index.ts'

export interface Task {
  readonly call: () => Promise<object>
  /** Not said after a file dialog that was cancelled. */
  readonly done: string
  /** What follows once the state has been read again. */
  readonly after?: (() => void) | undefined
  /** It replaces the business and ends the session: there is nothing to read again, and the page starts anew. */
  readonly restores?: boolean
}

export interface Work {
  /** The name of the control whose task runs. */
  readonly running: string | undefined
  readonly busy: boolean
  readonly restoring: boolean
  /** Why the last restore was refused. It may hold steps to follow, so the dialog keeps it in sight. */
  readonly refusal: unknown
  readonly forgetRefusal: () => void
  readonly run: (name: string, task: Task) => Promise<void>
}

export function useWork(reload: () => Promise<void>): Work {
  const { setError } = usePageError()
  const [current, setCurrent] = useState<{ readonly name: string; readonly task: Task }>()
  const [refusal, setRefusal] = useState<unknown>()
  const forgetRefusal = useCallback(() => setRefusal(undefined), [])
  const locked = useRef(false)
  const run = async (name: string, task: Task) => {
    if (locked.current) return
    locked.current = true
    setCurrent({ name, task })
    forgetRefusal()
    try {
      const happened = await saveExport(task.call(), task.done)
      // It stays locked until the page has gone.
      if (happened && task.restores) return reloadPageSoon(700)
      if (happened) {
        await reload()
        task.after?.()
      }
    } catch (failure) {
      if (task.restores) setRefusal(failure)
      else setError(failure)
      // It may have changed something all the same: an address whose new code can't be sent is no longer confirmed.
      await reload()
    }
    locked.current = false
    setCurrent(undefined)
  }
  return {
    running: current?.name,
    busy: current !== undefined,
    restoring: current?.task.restores === true,
    refusal,
    forgetRefusal,
    run,
  }
}

interface TaskButtonProps extends Task, Omit<ComponentProps<typeof Button>, 'onClick' | 'busy'> {
  readonly work: Work
  /** Answers whether to go on. */
  readonly ask?: () => Promise<boolean>
}

/** Waits while any task runs, and says so while it is its own: a large shop's backup takes half a minute. */
export function TaskButton({ work, ask, call, done, after, restores = false, disabled, ...button }: TaskButtonProps) {
  const { l } = useText()
  const name = useId()
  const press = async () => {
    if (!ask || (await ask())) await work.run(name, { call, done, after, restores })
  }
  return (
    <Button
      busyLabel={l('Working…', 'Birakorwa…')}
      {...button}
      busy={work.running === name}
      disabled={disabled || work.busy}
      onClick={press}
    />
  )
}
