/** Numbers that follow from a seed. */
export interface Chance {
  /** From 0 to 1. */
  (): number;
  between(range: readonly [least: number, most: number]): number;
  pick<Item>(items: readonly Item[]): Item;
}

export function createChance(seed: number): Chance {
  // Seeds are cut to unsigned 32 bits, so 1 and 2 ** 32 + 1 give the same numbers.
  let state = seed >>> 0;
  const next = () => {
    state = (state + 0x6d2b79f5) >>> 0;
    let mixed = Math.imul(state ^ (state >>> 15), state | 1);
    mixed ^= mixed + Math.imul(mixed ^ (mixed >>> 7), mixed | 61);
    // The result stays below 1, which keeps the index in `pick` within the list; an empty list
    // gives undefined.
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32;
  };
  return Object.assign(next, {
    between: ([least, most]: readonly [number, number]) => least + next() * (most - least),
    pick: <Item>(items: readonly Item[]) => items[Math.floor(next() * items.length)] as Item,
  });
}
