/*
 * Lists the categories with their use and status, and opens the registry in which they are
 * changed. The table only reads. Each change is made in the dialog, which calls the reload given
 * here, and the new list then arrives through the props for the table and the open dialog alike.
 */
import { useState } from 'react'
import { Badge, Button, type Column, DataTable, EmptyState, Panel, useText } from '../../kit/index.ts'
import { CategoryRegistryDialog } from './CategoryRegistryDialog.tsx'
import type { Category } from './products.ts'

interface Props {
  /**
   * Undefined is handed on to the table as it is, whereas the dialog needs a list and gets an
   * empty one.
   */
  readonly categories: readonly Category[] | undefined
  readonly reload: () => Promise<void>
}

export function CategoriesTab({ categories, reload }: Props) {
  const { t } = useText()
  const [managing, setManaging] = useState(false)
  const columns: Column<Category>[] = [
    {
      title: t('categoryName'),
      // One that isn't active stays in the list and is only drawn differently, so that it can
      // still be found and taken up again.
      cell: ({ name, isActive }) => <b className={isActive ? undefined : 'set-aside'}>{name}</b>,
    },
    { title: t('inventory'), number: true, cell: ({ inventoryCount }) => inventoryCount },
    { title: t('menu'), number: true, cell: ({ menuCount }) => menuCount },
    {
      title: t('status'),
      cell: ({ isActive }) => (isActive ? <Badge tone="good">{t('active')}</Badge> : <Badge>{t('disabled')}</Badge>),
    },
  ]
  const manage = (
    <Button look="primary" onClick={() => setManaging(true)}>
      {t('manageBusinessCategories')}
    </Button>
  )
  return (
    <>
      <Panel fill title={t('categoryRegistry')} description={t('categoryRegistryHelp')} actions={manage}>
        <DataTable
          label={t('categories')}
          columns={columns}
          rows={categories}
          rowKey={({ id }) => id}
          empty={<EmptyState title={t('noData')} />}
        />
      </Panel>
      {managing && (
        <CategoryRegistryDialog categories={categories ?? []} onClose={() => setManaging(false)} onChanged={reload} />
      )}
    </>
  )
}
