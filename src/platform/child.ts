import { type ForkOptions, fork } from 'node:child_process'

export interface ChildLimits {
  /** Bounds what its scripts hold, not what native code takes. */
  readonly heapMegabytes: number
  /** Milliseconds for everything. */
  readonly runTime: number
  /** Milliseconds from the reply to the end of the process. */
  readonly exitTime: number
}

/** `detail` is the exit code, the signal's name or the system's reason. */
export interface ChildFailure {
  readonly failure: 'unsent' | 'timedOut' | 'lingered' | 'silent' | 'crashed'
  readonly detail?: string
}

/**
 * Puts one request to a script in a process of its own, for work whose crash must not take the till along. The reply
 * counts only after a clean exit. Rejects when the system can't start the process.
 */
export function askChild<Reply>(
  script: string,
  request: object,
  limits: ChildLimits,
): Promise<{ readonly reply: Reply } | ChildFailure> {
  const options: ForkOptions & { windowsHide: boolean } = {
    execArgv: [`--max-old-space-size=${limits.heapMegabytes}`],
    // As JSON, a file of 5 MiB would hold up this process five times as long.
    serialization: 'advanced',
    stdio: ['ignore', 'ignore', 'ignore', 'ipc'],
    // An installation has no console to share, so Windows would open one.
    windowsHide: true,
  }
  const child = fork(script, options)
  const timers: NodeJS.Timeout[] = []
  return new Promise<{ reply: Reply } | ChildFailure>((resolve, reject) => {
    const giveUpAfter = (time: number, failure: ChildFailure['failure']) =>
      timers.push(setTimeout(() => resolve({ failure }), time))
    let replied: { reply: Reply } | undefined
    giveUpAfter(limits.runTime, 'timedOut')
    child.on('error', reject)
    child.once('message', (reply) => {
      replied = { reply: reply as Reply }
      giveUpAfter(limits.exitTime, 'lingered')
    })
    // "exit" may come before the last message has been read.
    child.on('close', (code, signal) => {
      if (replied && code === 0) resolve(replied)
      else resolve({ failure: replied ? 'crashed' : 'silent', detail: String(code ?? signal) })
    })
    child.once('spawn', () =>
      child.send(request, (error) => error && resolve({ failure: 'unsent', detail: error.message })),
    )
  }).finally(() => {
    child.removeAllListeners('message')
    for (const timer of timers) clearTimeout(timer)
    child.kill('SIGKILL')
  })
}

/** The script's side: answers the first request, then lets the process end. */
export function answerParent<Request>(answer: (request: Request) => Promise<object>): void {
  // Also when the application was closed meanwhile: nobody is left to read the answer.
  process.once('disconnect', () => process.exit())
  process.once('message', async (request) => {
    const reply = await answer(request as Request)
    process.send?.(reply, (error) => (error ? process.exit(1) : process.disconnect?.()))
  })
}
