import type { Bridge } from './operation.ts'

/** Every operation of the application, by group and method, as the page calls them. One line a group. */
export const registry = {}

export type BridgeApi = Bridge<typeof registry>
