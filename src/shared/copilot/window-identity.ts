import type { ActiveWindowInfo } from "../native/active-window-info.ts";
import { trimmed } from "../trimmed.ts";
import type { PanelScreenshot } from "./panel-messages.ts";

// A window is told by its handle, which one source writes in decimal and another in hexadecimal, or
// else by what it is called. Titles and names are compared only in their normalised form.

/** Whatever is known of a window; where nothing could be read it is an empty record. */
export type WindowIdentity = Partial<
  Pick<ActiveWindowInfo, "hwnd" | "pid" | "processName" | "title">
>;

type SourceIdentity = Partial<
  Pick<PanelScreenshot, "sourceId" | "name" | "appName" | "windowTitle">
>;

const NUMBER = /^(-?\d+|0x[0-9a-f]+)$/;
const SHORTEST_TELLING_TITLE = 8;
const SHORTEST_TELLING_WORD = 3;
const OWN_NAMES = ["copilot chat", "tovrin"];

/** One spelling for every handle: lower-case hexadecimal of 64 bits, empty for what is no number. */
export function canonicalWindowHandle(handle: string | null | undefined): string {
  const text = trimmed(handle).toLowerCase();
  return NUMBER.test(text) ? BigInt.asUintN(64, BigInt(text)).toString(16) : "";
}

export function windowHandleFromSourceId(sourceId: string): string {
  const [kind, handle] = sourceId.split(":");
  return kind?.toLowerCase() === "window" ? canonicalWindowHandle(handle) : "";
}

/** Words only, in whatever script they are; empty for a text that has none. */
export function normalizeSourceText(text: string | null | undefined): string {
  return trimmed(text)
    .toLowerCase()
    .replace(/\.exe\b/g, "")
    .replace(/[^\p{L}\p{N}]+/gu, " ")
    .trim();
}

export function normalizeProcessKey(processName: string | null | undefined): string {
  return normalizeSourceText(processName)
    .split(" ")
    .filter((word) => word !== "application")
    .join(" ");
}

function matchTokens(text: string): string[] {
  return normalizeSourceText(text)
    .split(" ")
    .filter((word) => word.length >= SHORTEST_TELLING_WORD);
}

export function sourceMentionsProcess(source: SourceIdentity, processKey: string): boolean {
  if (processKey === "") return false;
  const mentioned = [source.name, source.sourceId, source.appName, source.windowTitle]
    .map(normalizeSourceText)
    .join(" ");
  return [processKey, ...matchTokens(processKey)].some((word) => mentioned.includes(word));
}

/** For normalised titles: applications add a counter or their own name to the title of a document. */
export function titlesLooselyMatch(one: string, other: string): boolean {
  if (one === "" || other === "") return false;
  const [shorter, longer] = one.length < other.length ? [one, other] : [other, one];
  return one === other || (shorter.length >= SHORTEST_TELLING_TITLE && longer.includes(shorter));
}

/** Our own windows are never what the user asks about. */
function isOwnAppText(text: string | null | undefined): boolean {
  const lowerCase = trimmed(text).toLowerCase();
  return OWN_NAMES.some((name) => lowerCase.includes(name));
}

export function isOwnAppWindow(window: WindowIdentity | null | undefined): boolean {
  return isOwnAppText(window?.title) || isOwnAppText(window?.processName);
}

export function isOwnAppSource(source: SourceIdentity): boolean {
  return isOwnAppText(source.name) || isOwnAppText(source.sourceId);
}

export function isUsableWindowInfo(window: WindowIdentity | null | undefined): boolean {
  return (
    canonicalWindowHandle(window?.hwnd) !== "" ||
    normalizeSourceText(window?.title) !== "" ||
    normalizeProcessKey(window?.processName) !== ""
  );
}

const pidText = (window: WindowIdentity | null | undefined): string =>
  typeof window?.pid === "number" ? String(window.pid) : "";

/** Ties a selected text to the window that it came from. */
export function buildStableWindowIdentity(window: WindowIdentity | null | undefined): string {
  const handle = trimmed(window?.hwnd).toLowerCase();
  if (handle) return `hwnd:${handle}`;
  const parts = [
    pidText(window),
    trimmed(window?.processName).toLowerCase(),
    trimmed(window?.title).toLowerCase(),
  ];
  return parts.some(Boolean) ? `window:${parts.join(":")}` : "";
}

/** Tells whether another window, or another document in it, came to the front. */
export function buildForegroundIdentityKey(window: WindowIdentity | null | undefined): string {
  const parts = [
    canonicalWindowHandle(window?.hwnd),
    normalizeProcessKey(window?.processName),
    normalizeSourceText(window?.title),
    pidText(window),
  ];
  return parts.some(Boolean) ? parts.join("|") : "";
}
