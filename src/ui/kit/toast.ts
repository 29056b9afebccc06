export const TOAST_EVENT = 'quillmart:toast'

/** The page's error line raises it, so that no earlier success covers the refusal. */
export const REFUSAL_EVENT = 'quillmart:refusal'

export interface ToastEvent {
  readonly id: number
  readonly message: string
  readonly kind: 'success' | 'error' | 'info' | 'step' | 'hint'
}

let lastId = 0

/** Any code of the page may raise a toast; the one viewport listens on the window. */
function showToast(message: string, kind: ToastEvent['kind']): void {
  lastId += 1
  window.dispatchEvent(new CustomEvent<ToastEvent>(TOAST_EVENT, { detail: { id: lastId, message, kind } }))
}

export const toast = {
  success: (message: string) => showToast(message, 'success'),
  error: (message: string) => showToast(message, 'error'),
  info: (message: string) => showToast(message, 'info'),
  /** One success of several in a row. It takes the last one's place, and stays longer, since it says what comes next. */
  step: (message: string) => showToast(message, 'step'),
  /** What to do now. It goes with the next press that does something, or somebody would do it once more. */
  hint: (message: string) => showToast(message, 'hint'),
}
