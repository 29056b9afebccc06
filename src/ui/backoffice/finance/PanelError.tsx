import { Notice, usePageError } from '../../kit/index.ts'

/**
 * The error line of a panel that stands in a `PageErrorProvider` of its own. On a page this long, the line under the
 * title would scroll away from the form that failed.
 */
export function PanelError() {
  const { error } = usePageError()
  return (
    <div className="panel-error">
      <Notice message={error} />
    </div>
  )
}
