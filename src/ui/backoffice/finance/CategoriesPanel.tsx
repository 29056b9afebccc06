/*
 * Lists the expense categories and lets them be added, renamed, switched on or off and deleted.
 * The rows come from the caller. Adding, toggling and deleting share one action, so its `busy`
 * disables the buttons of all three, and each awaits `reload` after the back end has accepted the
 * change. Renaming runs in a dialog with an action of its own and reports through `onRenamed`
 * instead. Failed calls have their line at the top of the panel, so it needs a `PageErrorProvider`
 * close around it.
 */
import { type FormEvent, useState } from 'react'
import {
  askConfirm,
  Badge,
  Button,
  Dialog,
  Field,
  Panel,
  TwoLines,
  toast,
  useAction,
  useApi,
  useSession,
} from '../../kit/index.ts'
import { PanelError } from './PanelError.tsx'
import type { ExpenseCategory } from './records.ts'

interface Props {
  /**
   * Undefined until the first load has answered; the list then has no rows, while the form for a
   * new one is already there.
   */
  readonly categories: readonly ExpenseCategory[] | undefined
  readonly reload: () => Promise<void>
  /**
   * Gets the new id only after `reload` has finished, so the finance page can choose it in the
   * expense form at once.
   */
  readonly onAdded: (id: number) => void
  /** The figures and the history show the name too. */
  readonly onRenamed: () => void
}

export function CategoriesPanel({ categories, reload, onAdded, onRenamed }: Props) {
  const api = useApi()
  const { t, l } = useSession()
  const [run, busy] = useAction()
  const [name, setName] = useState('')
  const [edited, setEdited] = useState<ExpenseCategory>()
  const add = (event: FormEvent) => {
    event.preventDefault()
    // The order matters: a refused name throws before `setName`, so it stays in the field for
    // another try. Reloading comes before `onAdded`, because the expense form shows a category as
    // empty while its id isn't among the options.
    run(async () => {
      const { id } = await api.finance.createCategory({ name })
      setName('')
      await reload()
      onAdded(id)
      toast.success(t('expenseCategoryCreated'))
    })
  }
  // Sends the opposite of the state this row was drawn with, not a command to flip: a row shown as
  // active sends `isActive: false`, whatever has happened to the category since.
  const toggle = ({ id, isActive }: ExpenseCategory) =>
    run(() => api.finance.setCategoryActive({ id, isActive: !isActive }).then(reload))
  // The question stands outside `run`, so the buttons aren't busy while it waits for an answer.
  // Without a yes nothing is sent.
  const remove = async (category: ExpenseCategory) => {
    const title = l('Delete this category?', 'Gusiba iki cyiciro?')
    if (await askConfirm({ title, message: category.name, confirmLabel: t('delete'), danger: true }))
      await run(() => api.finance.deleteCategory({ id: category.id }).then(reload))
  }
  return (
    <Panel title={t('expenseCategories')} description={t('expenseCategoryHelp')} flush>
      <PanelError />
      <form className="panel-body field-with-button" onSubmit={add}>
        <Field label={t('categoryName')} required maxLength={100} value={name} onChange={setName} />
        <Button type="submit" icon="add" disabled={busy}>
          {t('addCategory')}
        </Button>
      </form>
      <ul className="expense-categories" aria-label={t('expenseCategories')}>
        {categories?.map((category) => {
          const { id, isActive, usageCount } = category
          return (
            <li key={id}>
              <TwoLines
                title={category.name}
                detail={
                  <>
                    <Badge tone={isActive ? 'good' : undefined}>{t(isActive ? 'active' : 'disabled')}</Badge>
                    {` ${usageCount} ${t('records')}`}
                  </>
                }
              />
              <span>
                <Button look="text" onClick={() => setEdited(category)}>
                  {t('edit')}
                </Button>
                <Button look="text" disabled={busy} onClick={() => toggle(category)}>
                  {t(isActive ? 'disable' : 'enable')}
                </Button>
                <Button
                  look="text danger"
                  className={usageCount > 0 ? 'unseen' : undefined}
                  disabled={busy}
                  onClick={() => remove(category)}
                >
                  {t('delete')}
                </Button>
              </span>
            </li>
          )
        })}
      </ul>
      {edited && <RenameDialog category={edited} onClose={() => setEdited(undefined)} onRenamed={onRenamed} />}
    </Panel>
  )
}

interface RenameProps {
  readonly category: ExpenseCategory
  readonly onClose: () => void
  readonly onRenamed: () => void
}

function RenameDialog({ category, onClose, onRenamed }: RenameProps) {
  const api = useApi()
  const { t } = useSession()
  const [run, busy] = useAction()
  // Read from the category once, when the dialog mounts. Closing clears `edited` and unmounts it,
  // so the next category starts with its own name.
  const [name, setName] = useState(category.name)
  const save = () =>
    run(async () => {
      await api.finance.updateCategory({ id: category.id, name })
      toast.success(t('categoryUpdated'))
      onClose()
      onRenamed()
    })
  return (
    <Dialog
      title={t('editCategory')}
      size="narrow"
      onClose={onClose}
      onSubmit={save}
      submitLabel={t('saveChanges')}
      busy={busy}
    >
      <Field label={t('categoryName')} required maxLength={100} value={name} onChange={setName} />
    </Dialog>
  )
}
