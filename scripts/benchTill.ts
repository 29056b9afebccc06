import { setTimeout } from 'node:timers/promises'

/** The slowest of the sales, one every 0.1 s, while other work is under way; in milliseconds. */
export async function slowestSaleDuring(work: Promise<unknown>, sell: (time: number) => unknown): Promise<number> {
  const done = work.then(() => true)
  let slowest = 0
  for (let time = 0; !(await Promise.race([done, setTimeout(100, false)])); time++) {
    const start = performance.now()
    await sell(time)
    slowest = Math.max(slowest, performance.now() - start)
  }
  return slowest
}
