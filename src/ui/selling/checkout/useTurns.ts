import { useRef } from 'react'

/** Lets what is done about one thing follow in the order in which it was asked for. Other things don't wait for it. */
export function useTurns() {
  const last = useRef(new Map<number | string, Promise<unknown>>())
  /** `work` must not fail, or nothing more could be done about that thing. */
  return <Result>(what: number | string, work: () => Promise<Result>): Promise<Result> => {
    const done = (last.current.get(what) ?? Promise.resolve()).then(() => work())
    last.current.set(what, done)
    return done
  }
}
