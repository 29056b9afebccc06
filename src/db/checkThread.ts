/** Looks through a copy beside the till's thread, and says whether a restore would find it sound. */
import { parentPort, workerData } from 'node:worker_threads'
import { openForReading } from './files.ts'
import { isIntact } from './safetyCopies.ts'
import { get } from './sql.ts'

using copy = openForReading(workerData as string)
parentPort?.postMessage(isIntact(copy) && !get(copy, 'SELECT 1 FROM pragma_foreign_key_check LIMIT 1'))
