/*
 * Has the server mail the current report to the owner; the figures never pass through this
 * component, since the call takes no arguments and its answer is not used.
 */
import './cashControl.css'
import { Button, TwoLines, toast, useAction, useApi, useSession } from '../../kit/index.ts'

/** Staff see none of the business's figures, but can have them mailed to the owner. */
export function SendReport() {
  const api = useApi()
  const { l } = useSession()
  const [run, sending] = useAction()
  const send = () =>
    run(async () => {
      // Awaited before the toast: a failed call throws here, so success is not announced for a
      // report that was not sent.
      await api.online.sendReportToOwner()
      toast.success(l('Current business report sent to Owner.', 'Raporo y’ubu yoherejwe kuri Owner.'))
    })
  return (
    <div className="send-report">
      <TwoLines
        title={l('Owner needs an update?', 'Owner akeneye amakuru?')}
        detail={l(
          'Send the current business report to the verified Owner email.',
          'Ohereza raporo y’ubu kuri email ya Owner yemejwe.',
        )}
      />
      <Button busy={sending} busyLabel={l('Sending…', 'Birimo koherezwa…')} onClick={send}>
        {l('Send report to Owner', 'Ohereza raporo kuri Owner')}
      </Button>
    </div>
  )
}
