/** Names one command of the user, so that a repeated request is answered, not carried out twice. */
export function newRequestId(): string {
  return crypto.randomUUID()
}
