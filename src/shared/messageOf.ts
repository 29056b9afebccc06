/** What was thrown, as text: it need not be an `Error`. */
export const messageOf = (error: unknown) => (error instanceof Error ? error.message : String(error))
