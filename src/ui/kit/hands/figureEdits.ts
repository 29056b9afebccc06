/**
 * Lets undo, redo and pasted cells make no wrong figure. The browser has one list of steps for the whole page and knows
 * nothing of what the page has filled in since: of 24, undone and typed anew as 36, it made 236.
 */
import { useEffect, useEffectEvent } from 'react'
import { useText } from '../hooks/text.tsx'
import { toast } from '../toast.ts'
import { isFigureField, undoFor } from './scannerKeys.ts'

/** Changes of one kind, each where the last one has left the cursor, are one run of typing or of deleting. */
function runOf({ inputType, target }: InputEvent): string {
  const { selectionStart, selectionEnd } = target as HTMLInputElement
  return `${inputType} ${selectionStart} ${selectionEnd}`
}

export function useFigureEdits(): void {
  const { l } = useText()
  const refuse = useEffectEvent(() =>
    toast.error(
      l(
        'Those were several cells or lines, not one figure. Nothing has changed.',
        'Ibyo ni utuzu cyangwa imirongo byinshi, si umubare umwe. Nta cyahindutse.',
      ),
    ),
  )
  useEffect(() => {
    /** For each run since the cursor came, what brings back the figure before it. */
    let undo: (() => void)[] = []
    let lastRun = ''
    const forget = () => {
      undo = []
      lastRun = ''
    }
    // A look into another window, for the right price, doesn't leave the field.
    const leave = ({ target }: FocusEvent) => document.activeElement !== target && forget()
    const guard = (event: InputEvent) => {
      const { target, inputType, data } = event
      const field = document.activeElement
      if (!isFigureField(target) && !isFigureField(field)) return
      if (inputType.startsWith('history')) {
        // The target is what the browser would change, and the cursor may be elsewhere.
        event.preventDefault()
        if (inputType === 'historyRedo' || !isFigureField(field)) return
        undo.pop()?.()
        // The first figure is there to be replaced. Any other is typed on.
        if (undo.length === 0) field.select()
      } else if (/[\t-\r]/.test(data?.trim() ?? '')) {
        event.preventDefault()
        refuse()
      } else if (inputType === 'insertLineBreak') {
        // Enter has sent the figure, and it must not come back into the emptied form.
        forget()
      } else if (runOf(event) !== lastRun) undo.push(undoFor(target))
    }
    const follow = (event: Event) => {
      const { inputType } = event as InputEvent
      // Each pasted figure is a step of its own.
      lastRun = inputType === 'insertFromPaste' ? '' : runOf(event as InputEvent)
    }
    const listening = new AbortController()
    const { signal } = listening
    window.addEventListener('beforeinput', guard, { signal, capture: true })
    window.addEventListener('input', follow, { signal, capture: true })
    window.addEventListener('focusout', leave, { signal })
    return () => listening.abort()
  }, [])
}
