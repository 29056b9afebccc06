/*
 * Opens a sealed join receipt in steps: shape and size first, then purpose, device and expiry from
 * the readable header, and only then the content, with the device's own key.
 */
import { isRecord, jsonRecord, recordOf } from '../../gateway/input.ts'
import type { Untrusted } from '../../gateway/operation.ts'
import { isForDevice } from './authority.ts'
import type { SealedEnvelope } from './envelope.ts'
import { isCount } from './packages.ts'
import { type ManagedStaffContext, nowMs, openOwn, readState } from './state.ts'

const LONGEST_LIFE = 7 * 60 * 1000

function isReceipt(sealed: unknown): sealed is SealedEnvelope {
  const fits = (text: unknown, most: number) => typeof text === 'string' && text.length <= most
  return isRecord(sealed) && fits(sealed.context, 2048) && fits(sealed.ciphertext, 3_000_000)
}

/** What the cloud hands a device that the owner has approved. It is not signed; the package in it is. */
export function openStaffJoinReceiptV24(context: ManagedStaffContext, sealed: unknown): Untrusted {
  const state = readState(context)
  if (!isReceipt(sealed)) throw new Error('Offline staff Join receipt is invalid')
  // A header that isn't a JSON record becomes an empty one, which then fails on its missing
  // purpose.
  const header = jsonRecord(sealed.context) ?? {}
  const time = nowMs()
  // The expiry must be a whole number from 1 to 420 000 ms ahead: at time 1 000 000 that is 1 000
  // 001 to 1 420 000.
  const isFresh = isCount(header.expiresAt, time + 1) && header.expiresAt <= time + LONGEST_LIFE
  if (header.purpose !== 'device-join-receipt' || !isForDevice(state, header) || !isFresh)
    throw new Error('Offline staff Join receipt scope or expiry is invalid')
  const receipt = openOwn(context, sealed, 'Offline staff Join receipt key is invalid')
  return recordOf(receipt)
}
