/** Looks through a copy beside the till's thread, and says whether a restore would find it sound. */
import { parentPort, workerData } from 'node:worker_threads'
import { openForReading } from './files.ts'
import { isIntact } from './safetyCopies.ts'
import { get, isDamage } from './sql.ts'

function isSound(file: string): boolean {
  try {
    using copy = openForReading(file)
    return isIntact(copy) && !get(copy, 'SELECT 1 FROM pragma_foreign_key_check LIMIT 1')
  } catch (error) {
    if (isDamage(error)) return false
    throw error
  }
}

parentPort?.postMessage(isSound(workerData as string))
