import { isRecord } from "../value-kinds.ts";

const textOf = (value: unknown) => JSON.stringify(value);

function mergeEditedList(
  before: readonly unknown[],
  edited: readonly unknown[],
  now: readonly unknown[],
): unknown[] {
  const holds = (list: readonly unknown[]) => {
    const texts = new Set(list.map(textOf));
    return (item: unknown) => texts.has(textOf(item));
  };
  const [wasThere, isMine, isTheirs] = [holds(before), holds(edited), holds(now)];
  return [
    ...edited.filter((item) => isTheirs(item) || !wasThere(item)),
    ...now.filter((item) => !isMine(item) && !wasThere(item)),
  ];
}

/**
 * Settings that were edited from `before`, while elsewhere they became `now`: what was edited stays,
 * all else follows. Of a list these are the additions and removals, and the edited order comes first,
 * so that nothing moves under whoever edits.
 */
export function mergeEditedTree<Tree>(before: Tree | undefined, edited: Tree, now: Tree): Tree {
  if (textOf(before) === textOf(edited)) return now;
  if (Array.isArray(before) && Array.isArray(edited) && Array.isArray(now)) {
    return mergeEditedList(before, edited, now) as Tree;
  }
  if (!isRecord(before) || !isRecord(edited) || !isRecord(now)) return edited;
  const fields = [...new Set([...Object.keys(now), ...Object.keys(edited)])];
  return Object.fromEntries(
    fields.map((name) => [name, mergeEditedTree(before[name], edited[name], now[name])]),
  ) as Tree;
}
