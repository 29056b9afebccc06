import { closeSync, openSync, writeSync } from 'node:fs'
import { DatabaseSync } from 'node:sqlite'

/** Breaks the oldest page of a table's rows, as a worn disk does. A running application still has it in its memory. */
export function damage(file: string, table: string): void {
  using db = new DatabaseSync(file, { readOnly: true })
  const oldest = db.prepare("SELECT pageno, pgsize FROM dbstat WHERE name = ? AND pagetype = 'leaf' ORDER BY path")
  const { pageno, pgsize } = oldest.get(table) as { pageno: number; pgsize: number }
  const handle = openSync(file, 'r+')
  writeSync(handle, Buffer.alloc(pgsize, 0xee), 0, pgsize, (pageno - 1) * pgsize)
  closeSync(handle)
}
