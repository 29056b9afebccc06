/** What every change of an order works with, and how a request that is sent again is known. */
import { hash, randomUUID } from 'node:crypto'
import { type Db, insert, type SqlValue } from '../db/sql.ts'
import { audit } from '../gateway/audit.ts'
import { writtenBefore } from '../gateway/fingerprint.ts'
import type { AuditAction } from '../shared/auditActions.ts'
import { canonicalJson } from '../shared/canonicalJson.ts'
import type { Actor } from '../tenders/rows.ts'
import type { CustomerOrder } from './orders.ts'

export interface OrderRequest {
  readonly orderId: number
}

/** A request that may be sent again: the same id with the same content changes nothing more. */
export interface OrderCommand extends OrderRequest {
  readonly requestId: string
}

/** The order as it stood when the request began, and who asks. Their right has been checked. */
export interface AtOrder {
  readonly db: Db
  readonly order: CustomerOrder
  readonly actor: Actor
}

export function logChange({ db, order, actor }: AtOrder, action: AuditAction, details: object): void {
  audit(db, { user: actor.userId, action, type: 'customer_order', id: order.id, details })
}

/** Whatever the order of the members. Stored fingerprints are compared with new ones, so the form is a format. */
export function sortedFingerprint(input: object, mostBytes: number, refusal: string): string {
  const text = canonicalJson(input)
  if (Buffer.byteLength(text) > mostBytes) throw new Error(refusal)
  return hash('sha256', text)
}

type Row = Readonly<Record<string, SqlValue>>

/** A table each of whose rows remembers the request that wrote it. */
export interface RequestedTable {
  readonly name: string
  readonly fingerprintColumn: 'fingerprint' | 'request_fingerprint'
  readonly userColumn: 'recorded_by' | 'created_by' | 'received_by'
  /** The refusal of another request, or another person's, under a used id. */
  readonly differs: string
}

interface Sent {
  /** The columns within which a request id counts. */
  readonly within: Row
  readonly requestId: string
  readonly fingerprint: string
}

export interface Command {
  /** The row that this same request wrote before: then nothing is left to do. */
  readonly doneBefore: number | undefined
  /** Writes a row for the request, with a global id unless it brings one. */
  record(row: Row): number
}

export function openCommand({ db, actor }: Omit<AtOrder, 'order'>, table: RequestedTable, sent: Sent): Command {
  const { name, fingerprintColumn, userColumn, differs } = table
  const request = { ...sent.within, request_id: sent.requestId }
  const content = { [fingerprintColumn]: sent.fingerprint, [userColumn]: actor.userId }
  return {
    doneBefore: writtenBefore(db, name, request, content, differs),
    record: (row) => insert(db, name, { entity_id: randomUUID(), ...request, ...content, ...row }),
  }
}
