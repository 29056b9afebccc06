/*
 * Lists the audit log as a searchable, paged table and opens an entry in a drawer. The view from
 * the parent says what to ask for, useList fetches those rows, and describeActivity turns each
 * into the words that both the table and the drawer show. Search and page belong to the parent;
 * only the opened entry is kept here.
 */
import { useState } from 'react'
import { formatDateTime } from '../../kit/format/dates.ts'
import {
  Badge,
  Button,
  type Column,
  DataTable,
  EmptyState,
  type ListView,
  PaginationBar,
  Panel,
  TableToolbar,
  TwoLines,
  useApi,
  useList,
  useSession,
} from '../../kit/index.ts'
import { describeActivity } from '../activity/describeActivity.ts'
import { ActivitySign, ActivityStatus } from '../activity/signs.tsx'
import { type Activity, ActivityDrawer } from './ActivityDrawer.tsx'

export function ActivityTab({ title, view }: { readonly title: string; readonly view: ListView }) {
  const api = useApi()
  const { t, l, lang, settings } = useSession()
  const { rows, outdated, bar } = useList(view, api.audit.list)
  // Holds the whole entry rather than its id, so the drawer keeps its content when a new search or
  // page no longer contains that row. Its words stay as they were at the moment of opening.
  const [opened, setOpened] = useState<Activity>()
  // Worded again on each render, so a change of language or currency reaches the rows without a
  // new request. Rows that have not arrived stay undefined, which is not the same as an empty
  // list. The description is spread last and wins where both have a field of the same name.
  const activities = rows?.map((entry) => ({ ...entry, ...describeActivity(entry, lang, settings.currency) }))

  const columns: Column<Activity>[] = [
    {
      title: t('time'),
      cell: ({ createdAt }) => <span className="muted time">{formatDateTime(createdAt, lang)}</span>,
    },
    {
      title: l('Activity', 'Igikorwa'),
      cell: (activity) => (
        <span className="row activity-name">
          <ActivitySign tone={activity.tone} />
          <TwoLines title={activity.title} detail={l('Business record', 'ORVANTA activity')} />
        </span>
      ),
    },
    { title: t('performedBy'), cell: ({ userName }) => userName },
    { title: l('Summary', 'Incamake'), cell: ({ summary }) => <span className="activity-summary">{summary}</span> },
    { title: t('status'), cell: ({ tone, status }) => <ActivityStatus tone={tone} status={status} /> },
    {
      actions: true,
      // Sets the same state as opening the row itself, so both ways lead to one drawer.
      cell: (activity) => (
        <Button look="text" onClick={() => setOpened(activity)}>
          {t('view')}
        </Button>
      ),
    },
  ]

  return (
    <Panel
      fill
      title={title}
      description={l(
        'A clear ledger of what happened, who did it, and what needs attention. Technical audit data remains available inside each record.',
        'Reba ibyakozwe, uwabikoze n’ibikenewe kwitabwaho. Technical audit details ziguma zibitswe ariko ntizibangamira Owner.',
      )}
      actions={<Badge>{bar.total}</Badge>}
    >
      <TableToolbar
        placeholder={l(
          'Search sale, staff, payment, stock or activity…',
          'Shaka sale, staff, payment, stock cyangwa ikindi gikorwa…',
        )}
        {...view.toolbar}
      />
      <DataTable
        label={title}
        columns={columns}
        rows={activities}
        outdated={outdated}
        rowKey={({ id }) => id}
        onOpen={setOpened}
        currentKey={opened?.id}
        empty={<EmptyState icon="activity" title={t('noData')} />}
      />
      {bar.total > 0 && <PaginationBar {...bar} />}
      {opened && <ActivityDrawer activity={opened} onClose={() => setOpened(undefined)} />}
    </Panel>
  )
}
