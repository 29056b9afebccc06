import { outsideRequest } from './context.ts'

/** Work that the application does by itself, again and again. */
export interface Job {
  /** What a lower floor, or a test, starts it by. */
  readonly name: string
  /** What its lines in the log begin with. */
  readonly label: string
  /** Milliseconds from the start to the first check, and between two checks. */
  readonly first: number
  readonly every: number
  readonly run: () => unknown
}

const jobs = new Map<string, Job>()
const running = new Map<string, Promise<void>>()

export function schedule(job: Job): void {
  jobs.set(job.name, job)
}

/**
 * Runs one check of a job, outside any request, and answers when it has ended. While one runs no second one starts: the
 * caller waits for that one. A failure is logged and never reaches the caller.
 */
export function runJob(name: string): Promise<void> {
  const job = jobs.get(name)
  if (!job) throw new Error(`Unknown job ${name}`)
  const check = running.get(name) ?? outsideRequest(() => checkOnce(job)).finally(() => running.delete(name))
  running.set(name, check)
  return check
}

export function isJobRunning(name: string): boolean {
  return running.has(name)
}

async function checkOnce({ label, run }: Job): Promise<void> {
  try {
    await run()
  } catch (error) {
    console.error(`${label}:`, error)
  }
}

/** Starts the timers. None of them keeps the application from ending. */
export function armJobs(): void {
  for (const { name, first, every } of jobs.values()) {
    setTimeout(() => runJob(name), first).unref()
    setInterval(() => runJob(name), every).unref()
  }
}
