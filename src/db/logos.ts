/** Every receipt and notice keeps the logo of its day, but few businesses ever change theirs: each is stored once. */
import { hash } from 'node:crypto'
import { type Db, run, value } from './sql.ts'

/** Answers the hash by which the logo is found again. */
export function keepLogo(db: Db, dataUrl: string): string {
  const sha256 = hash('sha256', dataUrl)
  run(db, 'INSERT OR IGNORE INTO receipt_logos (sha256, data_url) VALUES (?, ?)', sha256, dataUrl)
  return sha256
}

export function keptLogo(db: Db, sha256: string): string | undefined {
  return value<string>(db, 'SELECT data_url FROM receipt_logos WHERE sha256 = ?', sha256)
}
