import { useEffect, useEffectEvent } from 'react'
import { useText } from '../hooks/text.tsx'
import { toast } from '../toast.ts'
import { isFigureField, undoFor } from './scannerKeys.ts'

/**
 * Lets undo, redo and pasted cells make no wrong figure. The browser has one list of steps for the whole page and knows
 * nothing of what the page has filled in since: of 24, undone and typed anew as 36, it made 236.
 */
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
    /** Brings back the figure that stood there at the first key since the cursor came. */
    let undo: (() => void) | undefined
    const forget = () => {
      undo = undefined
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
        undo?.()
        field.select()
      } else if (/[\t-\r]/.test(data?.trim() ?? '')) {
        event.preventDefault()
        refuse()
      } else if (inputType === 'insertLineBreak') {
        // Enter has sent the figure, and it must not come back into the emptied form.
        forget()
      } else undo ??= undoFor(target)
    }
    window.addEventListener('beforeinput', guard, true)
    window.addEventListener('focusout', leave)
    return () => {
      window.removeEventListener('beforeinput', guard, true)
      window.removeEventListener('focusout', leave)
    }
  }, [])
}
