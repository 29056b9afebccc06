/*
 * Works out, from one sync status, which sections still want something from the owner. Each entry
 * pairs a section id and a label in two languages with a test of its own, and tasksOf runs those
 * tests in list order, so the order here is also the order of the result. Before enrolment only
 * the connection and the recovery can come through, whatever the other tests say.
 */
import type { Bilingual } from '../../text/texts.ts'
import { lacksFirstSettings, sharesSettings } from './connection.ts'
import type { SyncStatus } from './summary.ts'

/** What waits for the owner in the folded part of the panel, by the id of its section. The headline links to each. */
const tasks = [
  {
    id: 'connect',
    label: ['Set up the connection', 'Tegura ihuza'],
    waits: ({ enrolled }) => !enrolled,
  },
  {
    id: 'recovery',
    label: ['Finish the recovery', 'Rangiza gusubizaho amakuru'],
    waits: ({ recovering }) => recovering !== undefined,
  },
  {
    id: 'forget',
    label: ['Forget the connection and connect again', 'Kuraho ihuza wongere uhuze'],
    waits: ({ authPaused }) => authPaused,
  },
  {
    id: 'owner-requests',
    label: ['Review the Owner requests', 'Suzuma ibyifuzo bya nyir’ubucuruzi'],
    waits: ({ openRequests = 0 }) => openRequests > 0,
  },
  {
    id: 'record-conflict',
    label: ['Compare the two versions', 'Gereranya verisiyo zombi'],
    waits: ({ lastErrorCode }) => lastErrorCode === 'stale_entity_version',
  },
  {
    id: 'shared-settings',
    label: ['Review the shared settings', 'Suzuma igenamiterere rihuriweho'],
    // While sharesSettings holds, one of three causes is enough. A joined desktop with
    // publicationPending 1 and no error waits here; one that has not joined, with the same 1, does
    // not.
    waits: (status) => {
      const { last_error, publicationPending } = status.businessConfiguration
      // The first desktop sends again by itself what has not got through.
      const awaitsSending = status.joined && publicationPending === 1
      return sharesSettings(status) && (lacksFirstSettings(status) || !!last_error || awaitsSending)
    },
  },
  {
    id: 'business-name',
    label: ['Choose the business name', 'Hitamo izina ry’ubucuruzi'],
    waits: ({ businessDisplayName }) => businessDisplayName.reviewRequired,
  },
  {
    id: 'negative-stock',
    label: ['Check stock below zero', 'Suzuma stock iri munsi ya zero'],
    waits: ({ negativeStock }) => negativeStock.count > 0,
  },
  {
    id: 'excess-credit',
    label: ['Check overpaid invoices', 'Suzuma fagitire zishyuwe birenze'],
    waits: ({ customerCreditReview }) => customerCreditReview.count > 0,
  },
  {
    id: 'diagnostics',
    label: ['Show what went wrong', 'Erekana ikibazo'],
    // A stale version belongs to 'record-conflict', so it is kept out here even when entries are
    // pending. Otherwise inboxPending 2 and quarantined 1 make 3, and the task waits.
    waits: ({ status, lastErrorCode, inboxPending, quarantined }) =>
      lastErrorCode !== 'stale_entity_version' &&
      (status === 'needs_attention' || status === 'upgrade_required' || inboxPending + quarantined > 0),
  },
] as const satisfies readonly { id: string; label: Bilingual; waits: (status: SyncStatus) => boolean }[]

/**
 * The list is kept as const so that this stays a union of the exact ids and follows each change to
 * them.
 */
export type TaskId = (typeof tasks)[number]['id']

export const tasksOf = (status: SyncStatus) =>
  tasks.filter(({ id, waits }) => (status.enrolled || id === 'connect' || id === 'recovery') && waits(status))
