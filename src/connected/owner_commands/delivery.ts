/*
 * Tests what the cloud delivers before it is stored. A delivery has to prove its hash and its HMAC
 * signature, keyed from the device's token, before its command is decoded, matched to this
 * installation and compared with both clocks. Stored commands pass through decode again later, so
 * decode judges the form of a command and not whether it is still open. A failed test throws.
 */
import { createHmac, timingSafeEqual } from 'node:crypto'
import { type InstallationIdentity, isSameIdentity } from '../../db/identity.ts'
import { sha256 } from '../../gateway/fingerprint.ts'
import { asText, hasExactly } from '../../gateway/input.ts'
import { build } from '../../shared/build.ts'
import { identityIn } from '../enrolment/adoption.ts'
import { isKind, kindOf, type OwnerCommand } from './kinds.ts'
import { boundedText, commandTime, follows, integer, matching, uuid } from './rules.ts'

/** How far the two clocks may be apart, and for how long a delivery may be approved. */
export const FRESH_FOR = 15_000
/**
 * One day in milliseconds, 24 × 3,600,000, as the longest span between issue and expiry.
 */
const LONGEST_LIFE = 86_400_000
const BAD_SCHEMA = 'unsupported_command_schema'

/** A delivery that has passed every test. */
export interface OwnerCommandDelivery {
  readonly command: OwnerCommand
  readonly command_json: string
  readonly command_hash: string
  readonly receipt_token: string
  readonly server_time: string
}

export const sameScope = (command: OwnerCommand, identity: InstallationIdentity) =>
  isSameIdentity(identityIn({ ...command }), identity)

/**
 * Accepts any value, though the key itself must be present. decode tests these members on its own,
 * the times through commandTime and the payload by the rules of its kind.
 */
const readLater = (_value: unknown): _value is unknown => true

const headRules = {
  protocol: integer(1, 1),
  id: uuid,
  kind: readLater,
  business_id: uuid,
  branch_id: uuid,
  device_id: uuid,
  data_epoch: integer(1, 2_147_483_647),
  actor_ref: (value: unknown): value is string => boundedText(150)(value) && value.startsWith('owner:'),
  issued_at: readLater,
  expires_at: readLater,
  payload: readLater,
}

export function decode(commandJson: string): OwnerCommand {
  // Counted in bytes and before parsing, so an oversized text never reaches the parser.
  if (Buffer.byteLength(commandJson) > 16_000) throw new Error(BAD_SCHEMA)
  const command: unknown = JSON.parse(commandJson)
  if (!follows(command, headRules)) throw new Error(BAD_SCHEMA)
  const life = commandTime(command.expires_at) - commandTime(command.issued_at)
  if (life <= 0 || life > LONGEST_LIFE) throw new Error('unsupported_command_expiry')
  const { kind, payload } = command
  if (!isKind(kind)) throw new Error('unsupported_command_kind')
  const { rules, isCoherent = () => true } = kindOf({ kind })
  // The rules can be chosen only once the kind is known. isCoherent comes last because it relies
  // on the types that the rules have settled.
  if (!follows<OwnerCommand['payload']>(payload, rules) || !isCoherent(payload)) throw new Error(BAD_SCHEMA)
  return command as OwnerCommand
}

function isSigned(parts: readonly string[], signature: unknown, deviceToken: string): boolean {
  // 43 base64url characters carry 32 bytes, the length of a SHA-256 digest. timingSafeEqual throws
  // on unequal lengths, so this test must come first.
  if (!matching(/^[\w-]{43}$/)(signature)) return false
  // The order of the parts belongs to the signature: label, command text, receipt token, server
  // time.
  const signed = [build.ownerCommandLabel, ...parts].join('\n')
  const expected = createHmac('sha256', Buffer.from(sha256(deviceToken), 'hex'))
    .update(signed)
    .digest()
  return timingSafeEqual(Buffer.from(signature, 'base64url'), expected)
}

/** The command's text is not read before it is known to be the cloud's. */
export function verifyDelivery(
  given: unknown,
  identity: InstallationIdentity,
  deviceToken: string,
  time: number,
): OwnerCommandDelivery {
  if (!hasExactly(given, ['command_json', 'command_hash', 'receipt_token', 'server_time', 'signature']))
    throw new Error(BAD_SCHEMA)
  const { command_json, command_hash, receipt_token, signature } = given
  const server_time = asText(given.server_time)
  const isWhole = typeof command_json === 'string' && command_hash === sha256(command_json)
  if (deviceToken.length < 40 || !boundedText(100)(receipt_token) || !isWhole)
    throw new Error('command_integrity_mismatch')
  if (!isSigned([command_json, receipt_token, server_time], signature, deviceToken))
    throw new Error('command_signature_mismatch')

  const command = decode(command_json)
  const serverTime = commandTime(server_time)
  if (!sameScope(command, identity)) throw new Error('command_target_mismatch')
  const isOpen =
    serverTime >= commandTime(command.issued_at) && Math.max(serverTime, time) < commandTime(command.expires_at)
  // With the cloud at 12:00:10 and this desktop at 12:00:00 the gap of 10 seconds passes, while 16
  // seconds is refused. Expiry goes by whichever clock is ahead.
  if (Math.abs(time - serverTime) > FRESH_FOR || !isOpen) throw new Error('command_expired_or_clock_invalid')
  return { command, command_json, command_hash: sha256(command_json), receipt_token, server_time }
}
