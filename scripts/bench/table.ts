/** What the application promises in a shop with 50,000 products and a million sales. */
const aims = {
  start: { name: 'Start to the sign-in screen', most: 2000, unit: 'ms' },
  checkout: { name: 'A checkout of ten lines', most: 2, unit: '× SQLite' },
  request: { name: 'Any list page, detail or command', most: 50, unit: 'ms' },
  catalogue: { name: 'A whole catalogue', most: 1.5, unit: '× SQLite' },
  till: { name: 'The first cards of the till', most: 1000, unit: 'ms' },
  overview: { name: "Dashboard, a day's closing", most: 300, unit: 'ms' },
  wait: { name: 'Longest wait of a checkout', most: 100, unit: 'ms' },
}

/** None for what is only of interest, such as a year's report. */
export type Aim = keyof typeof aims | undefined

interface Figure {
  readonly aim: Aim
  readonly name: string
  readonly value: number
}

const figures: Figure[] = []
const readings: Figure[] = []

const column = (value: number) => value.toFixed(value < 10 ? 2 : 0).padStart(9)
const misses = ({ aim, value }: Figure) => aim !== undefined && value > aims[aim].most
const slowestFirst = (some: readonly Figure[]) => some.toSorted((a, b) => b.value - a.value)

export const median = (taken: readonly number[]) => taken.toSorted((a, b) => a - b)[taken.length >> 1] ?? 0

export function printHeading(subject: string): void {
  console.log(`\n${subject.padEnd(58)}   median  slowest`)
}

/** Prints the usual one of the times and the slowest. The usual one is held against the aim, and answered. */
export function record(aim: Aim, name: string, ...taken: number[]): number {
  const figure = { aim, name, value: median(taken) }
  figures.push(figure)
  const slowest = taken.length > 1 ? column(Math.max(...taken)) : ''
  console.log(`  ${name.padEnd(56)}${column(figure.value)}${slowest.padEnd(9)}${misses(figure) ? '  MISS' : ''}`)
  return figure.value
}

export async function timed(work: () => unknown): Promise<number> {
  const start = performance.now()
  await work()
  return performance.now() - start
}

/** How often a command is timed. */
export const TIMES = 20

/** What is slow has shown it after a few times. */
const ENOUGH = 5000

export async function measure(aim: Aim, name: string, times: number, work: (time: number) => unknown): Promise<number> {
  const taken: number[] = []
  const end = performance.now() + ENOUGH
  for (let time = 0; time < times && performance.now() < end; time++) taken.push(await timed(() => work(time)))
  return record(aim, name, ...taken)
}

export async function measureReading(aim: Aim, name: string, work: () => unknown): Promise<void> {
  readings.push({ aim, name, value: await measure(aim, name, 5, work) })
}

/** One line for each aim, with the worst of what was held against it. */
export function printSummary(): void {
  console.log(`\n${'Aims'.padEnd(36)}      aim    worst`)
  for (const [aim, { name, most, unit }] of Object.entries(aims)) {
    const held = slowestFirst(figures.filter((figure) => figure.aim === aim))
    const [worst] = held
    if (!worst) continue
    const missed = held.filter(misses).length
    const verdict = missed > 0 ? `MISS, ${missed} of ${held.length}` : 'met'
    console.log(
      `  ${name.padEnd(34)}${column(most)}${column(worst.value)} ${unit.padEnd(9)} ${verdict} (${worst.name})`,
    )
  }
  if (readings.length > 0) console.log('\nThe slowest readings')
  for (const { name, value } of slowestFirst(readings).slice(0, 5))
    console.log(`  ${name.padEnd(43)}${column(value)} ms`)
}
