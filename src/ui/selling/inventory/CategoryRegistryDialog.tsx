/*
 * Lets people add categories and lets the owner rename, archive, reactivate or delete them. The
 * list belongs to the caller: after each change the caller loads it anew, and the rows are drawn
 * from what comes back. All changes go through one shared action, so while one is running the
 * buttons of every row are locked. Only unfinished text is kept here, the new name in the registry
 * and a changed name in its row.
 */
import { useState } from 'react'
import { Badge, Button, Dialog, PageErrorProvider, toast, useAction, useApi, useSession } from '../../kit/index.ts'
import type { TextKey } from '../../text/index.ts'
import type { Category } from './products.ts'

interface Props {
  readonly categories: readonly Category[]
  readonly onClose: () => void
  /** Loads the caller's lists anew. */
  readonly onChanged: () => Promise<void>
}

/** Where categories are made, renamed, set aside and deleted, from whichever page needs one. */
export function CategoryRegistryDialog(props: Props) {
  // A provider serves only what is rendered below it. The hooks are therefore called in a
  // component of its own: called here, they would miss this provider and get whatever lies around
  // the dialog.
  return (
    <PageErrorProvider>
      <Registry {...props} />
    </PageErrorProvider>
  )
}

/**
 * Anyone who can open it may add a category. The role is looked at only for the rows.
 */
function Registry({ categories, onClose, onChanged }: Props) {
  const api = useApi()
  const { t, user } = useSession()
  const [run, busy] = useAction()
  const [newName, setNewName] = useState('')
  // Does the work, waits for the caller's lists and only then reports success, so the message
  // appears when the rows already show the change. If the work fails, neither the reload nor the
  // message follows. The text is passed as a key and translated at the end.
  const change = (work: () => Promise<unknown>, done: TextKey) =>
    run(async () => {
      await work()
      await onChanged()
      toast.success(t(done))
    })
  const add = () => {
    // The name is sent without outer blanks: "  Drinks " is created as "Drinks", and blanks alone
    // create nothing.
    const name = newName.trim()
    if (!name) return
    change(async () => {
      await api.categories.create({ name })
      // Emptied only after the category was created. A name that is refused stays in the field and
      // can be corrected.
      setNewName('')
    }, 'categoryCreated')
  }
  return (
    <Dialog
      eyebrow={t('sharedBusinessCategories')}
      title={t('categoryRegistry')}
      description={t('categoryRegistryHelp')}
      size="wide"
      onClose={onClose}
      actions={
        <>
          <p className="registry-help">{t('categorySyncHelp')}</p>
          <Button look="primary" onClick={onClose}>
            {t('done')}
          </Button>
        </>
      }
    >
      <form
        className="new-category"
        onSubmit={(event) => {
          // Without this the browser would submit the form itself and load the page anew.
          event.preventDefault()
          add()
        }}
      >
        <input
          className="input"
          aria-label={t('newCategoryName')}
          placeholder={t('newCategoryName')}
          maxLength={100}
          data-focus
          value={newName}
          onChange={(event) => setNewName(event.target.value)}
        />
        <Button type="submit" icon="add" disabled={!newName.trim()} busy={busy}>
          {t('addCategory')}
        </Button>
      </form>
      <ul className="category-rows">
        {categories.map((category) => (
          <CategoryRow
            key={category.id}
            category={category}
            isOwner={user.role === 'owner'}
            busy={busy}
            change={change}
          />
        ))}
      </ul>
    </Dialog>
  )
}

interface RowProps {
  readonly category: Category
  /**
   * Others see the name as plain text, with its use and status but without any buttons.
   */
  readonly isOwner: boolean
  readonly busy: boolean
  /**
   * The registry's own function, not one for each row: this is what makes one busy state hold for
   * the whole list.
   */
  readonly change: (work: () => Promise<unknown>, done: TextKey) => void
}

function CategoryRow({ category, isOwner, busy, change }: RowProps) {
  const api = useApi()
  const { t } = useSession()
  const { id, isActive } = category
  // Undefined means untouched, and the row then follows the category's name, also when a reload
  // brings another one. An emptied field is '' and stays empty, because ?? replaces only null and
  // undefined.
  const [typed, setTyped] = useState<string>()
  const name = typed ?? category.name
  // Compared without outer blanks: "Drinks " is no new name for "Drinks", and neither is an empty
  // field.
  const isRenamed = name.trim() !== '' && name.trim() !== category.name
  // Only bars deletion. A category in use can still be renamed or archived.
  const isUsed = category.productCount > 0
  const rename = () => {
    // The disabled button isn't enough, because the Enter key calls this function directly.
    if (!isRenamed) return
    change(async () => {
      await api.categories.update({ id, name: name.trim() })
      // Drops the typed text once the new name is stored, so that the row follows the category
      // again. After a refusal it isn't reached, and the text stays.
      setTyped(undefined)
    }, 'categoryUpdated')
  }
  return (
    <li className={isActive ? undefined : 'set-aside'}>
      {isOwner ? (
        <input
          className="input"
          aria-label={t('categoryName')}
          maxLength={100}
          value={name}
          onChange={(event) => setTyped(event.target.value)}
          onKeyDown={(event) => {
            // The row lies outside the form for new categories, so Enter has to be handled here.
            if (event.key === 'Enter') rename()
          }}
        />
      ) : (
        <b>{name}</b>
      )}
      <span className="category-use">
        {isActive ? <Badge tone="good">{t('active')}</Badge> : <Badge>{t('archived')}</Badge>}
        <small>
          {t('inventory')}: {category.inventoryCount} · {t('menu')}: {category.menuCount}
        </small>
      </span>
      {isOwner && (
        <span className="category-actions">
          <Button look="text" disabled={!isRenamed || busy} onClick={rename}>
            {t('save')}
          </Button>
          <Button
            look="text"
            disabled={busy}
            onClick={() =>
              change(
                () => api.categories.setActive({ id, isActive: !isActive }),
                isActive ? 'categoryArchived' : 'categoryReactivated',
              )
            }
          >
            {t(isActive ? 'archive' : 'reactivate')}
          </Button>
          <Button
            look="text danger"
            disabled={isUsed || busy}
            onClick={() => change(() => api.categories.deleteUnused({ id }), 'categoryDeleted')}
          >
            {t('deleteUnused')}
          </Button>
        </span>
      )}
    </li>
  )
}
