/**
 * A list that was edited from `before`, while elsewhere it became `now`: the additions and removals
 * of both sides hold. The edited order comes first, so that nothing moves under whoever edits.
 */
export function mergeEditedList<Item>(
  before: readonly Item[],
  edited: readonly Item[],
  now: readonly Item[],
): Item[] {
  const holds = (list: readonly Item[]) => {
    const texts = new Set(list.map((item) => JSON.stringify(item)));
    return (item: Item) => texts.has(JSON.stringify(item));
  };
  const [wasThere, isMine, isTheirs] = [holds(before), holds(edited), holds(now)];
  return [
    ...edited.filter((item) => isTheirs(item) || !wasThere(item)),
    ...now.filter((item) => !isMine(item) && !wasThere(item)),
  ];
}
