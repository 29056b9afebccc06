/*
 * Checks which message a user sees when several things are wrong at once. The sync summary, the
 * clock advice and the join errors each take a technical state or error text and pick one plain
 * explanation. Most cases therefore combine two causes and fix which one wins.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { isUpToDate, type SyncStatus, syncStatusSummary } from '../../src/ui/backoffice/connected/summary.ts'
import { adviceFor } from '../../src/ui/kit/format/advice.ts'
import { describeJoinError } from '../../src/ui/shell/join/joinErrors.ts'

test('the headline tells the gravest thing first', () => {
  // A healthy state that the cases change one or two fields of, so that each title can be traced
  // to those fields.
  const well = { enrolled: true, status: 'up_to_date', businessDisplayName: {} }
  const statusWith = (changes: object) => ({ ...well, ...changes }) as SyncStatus
  // Where two fields compete, the row shows the winner: a wrong clock beats being offline, a
  // recovery beats paused sign-in, and quarantined items beat a running sync. With 2 expired and 2
  // blocked records expiry explains them all; with 3 blocked something else is wrong too, and the
  // sterner title appears.
  const cases: [changes: object, title: string][] = [
    [{}, 'Up to date'],
    [{ enrolled: false, authPaused: true }, 'Working offline — Cloud not connected'],
    [{ status: 'offline' }, 'Offline — working locally'],
    [
      { status: 'offline', lastError: 'Network failure: certificate is not yet valid' },
      'Check this computer’s date and time',
    ],
    [{ pending: 2 }, 'Changes waiting to sync'],
    [{ status: 'recovery_syncing', authPaused: true }, 'Recovery in progress'],
    [{ status: 'needs_attention', authPaused: true }, 'Device connection needs repair'],
    [{ financialProofExpired: 2, financialProofBlocked: 2 }, 'Offline financial records require review'],
    [{ financialProofExpired: 2, financialProofBlocked: 3 }, 'Financial records require secure review'],
    [
      { status: 'needs_attention', lastError: 'TENDER_SNAPSHOT_REVISION_CONFLICT: 4' },
      'Tender financial history needs review',
    ],
    [{ status: 'syncing', quarantined: 1 }, 'Sync needs attention'],
    [{ businessDisplayName: { pending: true, lastError: 'HTTP 500' } }, 'Business-name setting needs review'],
  ]
  for (const [changes, title] of cases) assert.equal(syncStatusSummary(statusWith(changes)).title[0], title)
  assert.equal(isUpToDate(statusWith({})), true)
  assert.equal(isUpToDate(statusWith({ businessDisplayName: { reviewRequired: true } })), false)
})

test('whom a wrong clock keeps out is told of the clock, whatever the panel says before it', () => {
  for (const refusal of [
    'Offline staff authority expired or invalid',
    'Staff credential publication failed: invalid_envelope',
  ])
    for (const message of [refusal, `Employee access needs an automatic secure retry: ${refusal}`]) {
      // If no advice is found, both texts are empty and the match fails with a clear message
      // instead of an error on null.
      const [english = '', kinyarwanda = ''] = adviceFor(message) ?? []
      assert.match(`${english} ${kinyarwanda}`, /clock.* isaha/)
    }
})

test('a failed join is told by the most telling of its words, and never in the machine’s own', () => {
  // The stage gives the general code and a recognised cause a finer one: an expired certificate
  // wins over the network failure it is wrapped in. An unknown cause falls back to the code of its
  // stage, an unknown stage to 900.
  const cases: [failure: string | undefined, code: string][] = [
    ['ORV_JOIN_STAGE_FIRST_SYNC: Network failure: socket hang up', '001'],
    ['ORV_JOIN_STAGE_AUTH: Network failure: Check the date: certificate has expired', '208-E'],
    ['ORV_JOIN_STAGE_STAFF: ORV_JOIN_STAFF_CAUSE_LOCAL_SCHEMA_CONFLICT', '208-H'],
    ['ORV_JOIN_STAGE_STAFF: ORV_JOIN_STAFF_CAUSE_SOMETHING_NEW', '208'],
    ['ORV_JOIN_STAGE_RECEIPT: Offline staff Join receipt is invalid', '206'],
    ['ORV_JOIN_STAGE_RECEIPT: Offline staff Join receipt scope or expiry is invalid', '208-E'],
    ['ORV_JOIN_STAGE_APPROVAL: Business Join: staff_device_request_expired', '112'],
    ['ORV_JOIN_STAGE_AUTH: Staff sign-in failed: 401', '201'],
    ['Invalid username or password', '102'],
    ['INVALID_BUSINESS_CODE', '900'],
    ['ORV_JOIN_STAGE_LATER: 500', '900'],
    [undefined, '900'],
  ]
  // Undefined is passed on as it is, not wrapped in an error. The pattern allows no underscore
  // before the code, so that no internal name gets into the text in either language.
  for (const [failure, code] of cases)
    for (const language of ['en', 'rw'])
      assert.match(describeJoinError(failure && new Error(failure), language), RegExp(`^[^_]+ \\(ORV-JOIN-${code}\\)$`))
})
