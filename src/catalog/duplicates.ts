import { isDuplicate } from '../db/sql.ts'

/** Runs a change and answers a name or code that is already taken with the editor's own message. */
export function unlessTaken<Result>(message: string, change: () => Result): Result {
  try {
    return change()
  } catch (error) {
    throw isDuplicate(error) ? new Error(message) : error
  }
}
