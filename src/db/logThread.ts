/** Copies the log into the database beside the till's thread: it says that it is ready, and begins at the word. */
import { DatabaseSync } from 'node:sqlite'
import { parentPort, workerData } from 'node:worker_threads'
import { copyLog } from './checkpoints.ts'

const db = new DatabaseSync(workerData as string, { timeout: 5000 })
db.exec('SELECT 1 FROM sqlite_master LIMIT 1')
parentPort?.once('message', () => {
  copyLog(db)
  db.close()
})
parentPort?.postMessage('ready')
