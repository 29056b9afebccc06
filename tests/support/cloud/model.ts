import type { KeyObject } from 'node:crypto'
import type { IncomingMessage } from 'node:http'
import type { OwnerCommands } from './ownerCommands.ts'
import type { RecoveryCase } from './recovery.ts'
import type { newStaffState } from './staff.ts'

// biome-ignore lint/suspicious/noExplicitAny: the server reads what a desktop sends as it needs it
export type Json = Record<string, any>

export interface Business {
  readonly businessId: string
  /** The branch of the first desktop. */
  readonly branchId: string
  readonly dataEpoch: number
}

export interface Device {
  readonly id: string
  readonly branchId: string
  readonly token: string
  /** What it said of itself when it enrolled. */
  readonly enrolment: Json
  revoked: boolean
}

/** What the server knows. A test may read and change all of it. */
export interface CloudState {
  readonly business: Business
  readonly ownerToken: string
  /** With one the server signs, to the other desktops seal what they send it. */
  readonly keys: Readonly<Record<'signing' | 'sealing', { publicKey: KeyObject; privateKey: KeyObject }>>
  /** The owner's account, with the tokens of those who are signed in to it. */
  readonly account: { email: string; password: string; businessCode: string; readonly tokens: Set<string> }
  readonly branches: { branch_id: string; name: string; status?: string }[]
  /** By their id. */
  readonly devices: Map<string, Device>
  /** An event's position is its index plus one. */
  readonly journal: Json[]
  /** The ids of events that it will never take, as those whose proof came too late. */
  readonly refusedEvents: Set<string>
  readonly ownerCommands: OwnerCommands
  readonly recoveries: RecoveryCase[]
  /** The branches whose first desktop has delivered all that it had. */
  readonly seeded: Set<string>
  readonly contract: { required_contract_revision: number; required_event_types: string[] }
  /** The published settings. A text's revision is its index plus one. */
  readonly configurations: string[]
  readonly displayName: { name: string; revision: number }
  readonly staff: ReturnType<typeof newStaffState>
  readonly sharing: { enabled: boolean; revision: number; owner_selected: boolean; domains: Record<string, boolean> }
}

export interface Call {
  readonly method: string
  /** Without "/api/v2" and the query. */
  readonly path: string
  readonly query: URLSearchParams
  readonly headers: IncomingMessage['headers']
  readonly token: string | undefined
  /** The device that the token belongs to, also a revoked one. */
  readonly device: Device | undefined
  readonly bytes: Buffer
  /** Empty unless the bytes are JSON. */
  readonly body: Json
}

export interface Reply {
  readonly status: number
  readonly headers?: Record<string, string>
  /** Bytes go as they are, anything else as JSON. */
  readonly body: unknown
}

/** "POST /owner/devices/:id/revoke": the answer gets what stands for the names. "*" is any method, or any rest of a path. */
export type Route = { readonly at: string } & (
  | { readonly token: 'device'; readonly answer: (call: Call & { device: Device }, ...names: string[]) => Reply }
  /** A route that takes "any" token checks it itself. */
  | {
      readonly token: 'owner' | 'account' | 'account or device' | 'staff' | 'any'
      readonly answer: (call: Call, ...names: string[]) => Reply
    }
)

export const ok = (body: unknown = {}): Reply => ({ status: 200, body })
export const refusal = (status: number, error: string, more: Json = {}): Reply => ({ status, body: { error, ...more } })
