import { isRecord } from "../value-kinds.ts";

const textOf = (value: unknown) => JSON.stringify(value);

interface Item {
  value: unknown;
  /** All that it says. */
  text: string;
  /** What it is, whatever else it says: a word in any letter case, or a rule by its pattern. */
  name: string;
}

const nameOf = (item: unknown) =>
  isRecord(item) ? textOf([item.pattern, item.wholeWord]) : String(item).toLowerCase();

/** Equal items find each other first: two rules may share a pattern. */
function pairUp(items: readonly Item[], others: readonly Item[]): Map<Item, Item> {
  const pairs = new Map<Item, Item>();
  const free = new Set(others);
  for (const trait of ["text", "name"] as const) {
    for (const item of items) {
      if (pairs.has(item)) continue;
      const counterpart = [...free].find((other) => other[trait] === item[trait]);
      if (!counterpart) continue;
      pairs.set(item, counterpart);
      free.delete(counterpart);
    }
  }
  return pairs;
}

function mergeEditedItems(
  before: readonly Item[],
  edited: readonly Item[],
  now: readonly Item[],
): Item[] {
  const formerOf = pairUp(edited, before);
  const presentOf = pairUp(before, now);
  const merged = edited.flatMap((item) => {
    const former = formerOf.get(item);
    return former?.text === item.text ? (presentOf.get(former) ?? []) : item;
  });
  const known = new Set(presentOf.values());
  const addedThere = now.filter((item) => !known.has(item));
  const addedHere = edited.filter((item) => !formerOf.has(item));
  const addedTwice = new Set(pairUp(addedHere, addedThere).values());
  return [...merged, ...addedThere.filter((item) => !addedTwice.has(item))];
}

/**
 * Settings that were edited from `before`, while elsewhere they became `now`: what was edited stays,
 * all else follows. Of a list these are its items, and the edited order comes first, so that nothing
 * moves under whoever edits. `readItem` is for items that are spelled in another way elsewhere: they
 * are compared as it reads them, and stay as they are.
 */
export function mergeEditedTree<Tree>(
  before: Tree | undefined,
  edited: Tree,
  now: Tree,
  readItem = (value: unknown) => value,
): Tree {
  if (textOf(before) === textOf(edited)) return now;
  if (Array.isArray(before) && Array.isArray(edited) && Array.isArray(now)) {
    const toItem = (value: unknown): Item => {
      const item = readItem(value);
      return { value, text: textOf(item), name: nameOf(item) };
    };
    const items = mergeEditedItems(before.map(toItem), edited.map(toItem), now.map(toItem));
    return items.map(({ value }) => value) as Tree;
  }
  if (!isRecord(before) || !isRecord(edited) || !isRecord(now)) return edited;
  const fields = [...new Set([...Object.keys(now), ...Object.keys(edited)])];
  return Object.fromEntries(
    fields.map((name) => [name, mergeEditedTree(before[name], edited[name], now[name], readItem)]),
  ) as Tree;
}
