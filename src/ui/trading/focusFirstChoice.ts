/** The `ref` of a form that opens in the page: its opener may be gone, or out of sight, and the keyboard with it. */
export function focusFirstChoice(form: HTMLElement | null): void {
  form?.querySelector<HTMLElement>('[aria-pressed="true"], select')?.focus()
}
