export type Dice = ReturnType<typeof dice>

/** Chance that falls the same way whenever it starts from the same seed. */
export function dice(seed: number) {
  let state = seed
  function next(): number {
    state = (state + 0x6d2b79f5) | 0
    let mixed = Math.imul(state ^ (state >>> 15), state | 1)
    mixed ^= mixed + Math.imul(mixed ^ (mixed >>> 7), mixed | 61)
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32
  }
  const upTo = (most: number) => 1 + Math.floor(next() * most)
  return {
    /** A whole number from 1 on. */
    upTo,
    oneIn: (times: number) => upTo(times) === 1,
    pick: <Item>(items: readonly Item[]) => items[upTo(items.length) - 1] as Item,
  }
}
