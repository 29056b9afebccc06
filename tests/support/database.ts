import { chain } from '../../src/app/migrations.ts'
import { openDatabase } from '../../src/db/open.ts'
import type { Db } from '../../src/db/sql.ts'

export function addPeople(db: Db): void {
  db.exec(`INSERT INTO users (id, full_name, username, password_hash, password_salt, role) VALUES
    (1, 'Aline', 'aline', 'x', 'x', 'owner'), (2, 'Eric', 'eric', 'x', 'x', 'salesperson')`)
}

/** An empty business in memory, with an owner (user 1) and a salesperson (user 2), for functions that take a database. */
export function memoryDatabase(): Db {
  const db = openDatabase(':memory:', chain)
  addPeople(db)
  return db
}
