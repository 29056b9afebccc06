import type { KeyboardEvent } from 'react'

function toNextNote(event: KeyboardEvent<HTMLInputElement>): void {
  const notes = [...(event.currentTarget.form?.querySelectorAll<HTMLElement>('[data-note]') ?? [])]
  const next = notes[notes.indexOf(event.currentTarget) + 1]
  if (event.key !== 'Enter' || !next) return
  event.preventDefault()
  next.focus()
}

/** For each note of an order's form: Enter goes on to the next one, and only behind the last it sends the order. */
export const noteInput = { 'data-note': '', onKeyDown: toNextNote }
