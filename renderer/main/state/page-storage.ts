/** The page's own storage may be missing or full: then nothing is remembered, and nothing fails. */
export function readPageStorage(key: string): string | null {
  try {
    return localStorage.getItem(key);
  } catch {
    return null;
  }
}

export function writePageStorage(key: string, text: string | null): void {
  try {
    if (text === null) localStorage.removeItem(key);
    else localStorage.setItem(key, text);
  } catch {}
}

export function readChoice<Choice extends string>(
  key: string,
  choices: readonly Choice[],
): Choice | null {
  const text = readPageStorage(key);
  return choices.find((choice) => choice === text) ?? null;
}

/** 0 for anything that is no positive number. */
export function readCount(key: string): number {
  const count = Number(readPageStorage(key));
  return Number.isFinite(count) && count > 0 ? count : 0;
}

/** Which of the names are ticked off; only the value true counts. */
export function readFlags<Name extends string>(
  key: string,
  names: readonly Name[],
): Record<Name, boolean> {
  let stored: unknown;
  try {
    stored = JSON.parse(readPageStorage(key) ?? "");
  } catch {}
  const flags = Object(stored) as Record<string, unknown>;
  return Object.fromEntries(names.map((name) => [name, flags[name] === true])) as Record<
    Name,
    boolean
  >;
}

export function tickOff<Name extends string>(
  key: string,
  names: readonly Name[],
  name: Name,
): Record<Name, boolean> {
  const flags = readFlags(key, names);
  if (flags[name]) return flags;
  const next = { ...flags, [name]: true };
  writePageStorage(key, JSON.stringify(next));
  return next;
}
