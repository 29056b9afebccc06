/*
 * Turns a failed install into one of a fixed set of codes. The error's class is tested first, then
 * its message is searched for the fragments in `causes`, and a failure that matches none gets the
 * general code. The fragments repeat words from errors thrown elsewhere, so rewording such an
 * error can change the code reported here.
 */
import { messageOf } from '../../shared/messageOf.ts'
import { ProtectedStorageError } from './storage.ts'

/** The first cause whose words occur in a failure names it. */
const causes = {
  LOCAL_USERNAME_CONFLICT: [
    'Staff username belongs to another local identity',
    'UNIQUE constraint failed: users.username',
  ],
  CANONICAL_BINDING_CONFLICT: [
    'Canonical staff identity',
    'Reserved staff identity has an existing local mapping',
    'Protected staff identity binding conflicts',
    'local identity binding changed',
    'local identity bindings are invalid',
    'UNIQUE constraint failed: sync_entity_map.',
    'V2 entity identity is immutable',
  ],
  AUTHORITY_RENEWAL_REQUIRED: [
    'authority requires a renewed package',
    'authority requires connected refresh',
    'revision conflict or renewal rollback',
    'revision rollback',
  ],
  TIME_OR_LEASE_INVALID: ['clock rollback', 'authority expired or invalid', 'lease is invalid'],
  SIGNED_AUTHORITY_INVALID: [
    'signature is invalid',
    'scope mismatch',
    'credential identity mismatch',
    'credential is invalid',
    'members are invalid',
    'signing key change',
    'transport key is invalid',
    'envelope is invalid',
  ],
  LOCAL_MARKER_CONFLICT: [
    'Shared staff workspace identity mismatch',
    'Shared staff authority watermark mismatch',
    'Shared staff configuration authority rollback',
  ],
  LOCAL_SCHEMA_CONFLICT: [
    'no such table',
    'no such column',
    'SQLITE_SCHEMA',
    'SQLITE_CORRUPT',
    'database disk image is malformed',
  ],
}

type StaffJoinInstallIssue = keyof typeof causes | 'WINDOWS_PROTECTION_UNAVAILABLE' | 'REVIEW_REQUIRED'

/** All that somebody who is not signed in learns of a failed install. */
export function classifyStaffJoinInstallIssueV24(failure: unknown): StaffJoinInstallIssue {
  // Comes before the text search, so the class decides whatever the message says.
  if (failure instanceof ProtectedStorageError) return 'WINDOWS_PROTECTION_UNAVAILABLE'
  const text = messageOf(failure).toLowerCase()
  // Entries are tried in written order, so a fragment added higher up can take over failures from
  // a lower cause. Case is ignored on both sides: "Offline staff clock rollback" contains "clock
  // rollback" and gives TIME_OR_LEASE_INVALID.
  const found = Object.entries(causes).find(([, words]) => words.some((word) => text.includes(word.toLowerCase())))
  return (found?.[0] as StaffJoinInstallIssue | undefined) ?? 'REVIEW_REQUIRED'
}
