/** What one pass sends to the cloud: a long outbox drains over many of them. */
export const EVENTS_A_PASS = 50
