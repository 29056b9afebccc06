/*
 * Lets through only an owner whose tender access also grants viewing, and draws the button that
 * leads from the dashboard panels to the tenders.
 */
import '../tenders.css'
import { tenderAccessV24 } from '../../../../shared/tenders/access.ts'
import type { LoginResult } from '../../../bridge.ts'
import { Button, useText } from '../../../kit/index.ts'

export function canSeeTenderDashboard({ user, settings }: LoginResult): boolean {
  return user.role === 'owner' && tenderAccessV24(settings, user.role).canView
}

export function OpenTenders({ onOpen }: { readonly onOpen: () => void }) {
  const { l } = useText()
  return (
    <Button look="text" iconAfter="forward" onClick={onOpen}>
      {l('Open Tenders', 'Fungura amasoko')}
    </Button>
  )
}
