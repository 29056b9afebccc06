/** A failure's message is all that reaches the page: by these words it knows that the cloud could not be reached. */
export const saysUnreachable = (message: string) => /fetch|network|ENOTFOUND|ECONN|timed out|timeout/i.test(message)

/** On a computer whose date is far out, every server's certificate seems to be. */
export const saysWrongClock = (message: string) => /certificate (has expired|is not yet valid)/.test(message)
