import { toast } from './toast.ts'

/**
 * Prints one part of the screen alone, as a copy: what lies inside a dialog that is fixed to the window would be cut
 * after the first sheet.
 */
export async function printOnly(node: Element): Promise<void> {
  document.getElementById('print')?.remove()
  const paper = document.createElement('div')
  paper.id = 'print'
  paper.append(node.cloneNode(true))
  document.body.append(paper)
  // A logo that is not yet decoded would leave a blank on the paper. One that cannot be decoded must not stop the sale.
  await Promise.allSettled([...paper.querySelectorAll('img')].map((image) => image.decode()))
  window.print()
  paper.remove()
}

/** Waits for a file that the user saves and says so; says nothing when the user changed their mind. */
export async function saveExport(
  saving: Promise<{ readonly canceled?: boolean }>,
  savedMessage: string,
): Promise<boolean> {
  const { canceled = false } = await saving
  if (!canceled) toast.success(savedMessage)
  return !canceled
}

/** Starts the page anew, as after a restore. It outlives the screen that asks for it, since the session ends first. */
export function reloadPageSoon(milliseconds: number): void {
  setTimeout(() => location.reload(), milliseconds)
}
