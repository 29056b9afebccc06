/**
 * Sets a title over a muted line of help.
 */
export function SubHeading({ title, help }: { readonly title: string; readonly help: string }) {
  return (
    <div>
      <h3>{title}</h3>
      <p className="muted small">{help}</p>
    </div>
  )
}
