import { askConfirm, useText } from '../kit/index.ts'

/** Asked before a press throws away what took long to type. */
export function useLossQuestions() {
  const { t, l } = useText()
  const ask = (title: string, confirmLabel: string) =>
    // "Cancel" may be what was pressed.
    askConfirm({ title, confirmLabel, cancelLabel: t('back'), danger: true })
  return {
    mayClose: () => ask(l('Close without saving?', 'Gufunga utabitse?'), l('Close', 'Funga')),
    /** A step that costs the rows of a customer's list. It waits for an answer only where somebody typed into them. */
    async insteadOfRows(isTypedInto: boolean, step: () => unknown, otherwise?: () => unknown) {
      const question = l('Discard what you typed into the rows?', 'Gusiba ibyo wanditse mu mirongo?')
      if (!isTypedInto || (await ask(question, l('Discard', 'Siba')))) step()
      else otherwise?.()
    },
  }
}
