import { askConfirm, useText } from '../kit/index.ts'

/** Asks before a step that gives up a record for good. The answer is whether to go on. */
export function useFinalQuestion() {
  const { t, l } = useText()
  return (step: string, record: string) =>
    askConfirm({
      title: step,
      message: `${record}. ${l('This cannot be undone.', 'Ibi ntibisubirwaho.')}`,
      confirmLabel: step,
      // "Cancel" beside "Cancel tender" would be a riddle.
      cancelLabel: t('back'),
      danger: true,
    })
}
