import type { PanelScreenshot } from "../../../src/shared/copilot/panel-messages.ts";
import {
  canonicalWindowHandle,
  isOwnAppWindow,
  normalizeProcessKey,
  normalizeSourceText,
  sourceMentionsProcess,
  titlesLooselyMatch,
  type WindowIdentity,
  windowHandleFromSourceId,
} from "../../../src/shared/copilot/window-identity.ts";

// The wrong match would send the picture of another window to the cloud. So empty is never the same
// as empty, and a surer sign is looked for in the whole list before a weaker one counts.

type Source = Pick<
  PanelScreenshot,
  "sourceId" | "name" | "type" | "appName" | "windowTitle" | "hwnd"
>;

const isSame = (one: string, other: string): boolean => one !== "" && one === other;

export function sameWindowHandle(one: string | null, other: string | null): boolean {
  return (
    isSame(one ?? "", other ?? "") ||
    isSame(canonicalWindowHandle(one), canonicalWindowHandle(other))
  );
}

const appOf = (source: Source): string => normalizeSourceText(source.appName || source.name);
const titleOf = (source: Source): string => normalizeSourceText(source.windowTitle || source.name);

/** The same window or screen in a list: by its id, else its handle, else what it is called. */
export function findSameSource<Entry extends Source>(
  entries: readonly Entry[],
  wanted: Source,
): Entry | undefined {
  return (
    entries.find(({ sourceId }) => isSame(sourceId, wanted.sourceId)) ??
    entries.find(({ hwnd }) => sameWindowHandle(hwnd, wanted.hwnd)) ??
    entries.find(
      (entry) => isSame(appOf(entry), appOf(wanted)) && isSame(titleOf(entry), titleOf(wanted)),
    )
  );
}

/** What may stand in for a source that is gone. */
export function findReplacement<Entry extends Source>(
  entries: readonly Entry[],
  lost: Source,
): Entry | undefined {
  const name = normalizeSourceText(lost.name);
  return (
    findSameSource(entries, lost) ??
    entries.find(
      (entry) => entry.type === lost.type && isSame(normalizeSourceText(entry.name), name),
    )
  );
}

/** The id of the source that shows the window in front, or empty. */
export function findForegroundSourceSuggestion(
  window: WindowIdentity | null,
  sources: readonly Source[],
): string {
  if (!window || isOwnAppWindow(window)) return "";
  const handle = canonicalWindowHandle(window.hwnd);
  const title = normalizeSourceText(window.title);
  const processKey = normalizeProcessKey(window.processName);

  const shows = (source: Source): boolean => {
    const sourceHandle =
      canonicalWindowHandle(source.hwnd) || windowHandleFromSourceId(source.sourceId);
    if (isSame(sourceHandle, handle)) return true;
    if (title === "") return sourceMentionsProcess(source, processKey);
    return (
      title === normalizeSourceText(source.name) ||
      title === titleOf(source) ||
      (titlesLooselyMatch(titleOf(source), title) && sourceMentionsProcess(source, processKey))
    );
  };
  const windowsFirst = [
    ...sources.filter(({ type }) => type === "window"),
    ...sources.filter(({ type }) => type !== "window"),
  ];
  return windowsFirst.find((source) => source.sourceId && shows(source))?.sourceId ?? "";
}
