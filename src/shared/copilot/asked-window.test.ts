import { afterEach, expect, it, vi } from "vitest";
import { EMPTY_ACTIVE_WINDOW } from "../native/active-window-info.ts";
import { findLeftWindow, findSpokenOfWindow } from "./asked-window.ts";

afterEach(() => vi.unstubAllGlobals());

const FILM = "Film";
const SITE = "Tovrin: your account - Browser";

it.each([
  // From the front to the back, what a spoken question is about, and one begun in the main window.
  [["Letter", "Mail"], "Letter", "Letter"],
  [["Copilot Chat", "Tovrin overlay", "Letter", "Mail"], "Letter", "Copilot Chat"],
  [["Copilot Chat", SITE, "Mail"], SITE, "Copilot Chat"],
  [["Copilot Chat", "Tovrin", "Letter"], undefined, "Copilot Chat"],
  [["Copilot Chat"], undefined, "Copilot Chat"],
  [["Tovrin", "Copilot Chat", "Letter"], undefined, "Letter"],
  [["Tovrin"], undefined, undefined],
  [[SITE, "Letter"], SITE, SITE],
  // A film is kept on top of them all.
  [["Copilot Chat", FILM, "Letter", "Mail"], "Letter", "Copilot Chat"],
  [[FILM, "Tovrin", "Letter"], undefined, "Letter"],
])("with %j on the screen", async (titles, spokenOf, left) => {
  const windows = titles.map((name, index) => ({
    name,
    hwnd: String(index),
    isKeptOnTop: name === FILM,
  }));
  vi.stubGlobal("api", { getDesktopSources: async () => windows });
  const inFront = titles.find((title) => title !== FILM) ?? "";
  const hwnd = String(titles.indexOf(inFront));
  const front = { ...EMPTY_ACTIVE_WINDOW, hwnd, title: inFront };
  for (const [find, title] of [
    [findSpokenOfWindow, spokenOf],
    [findLeftWindow, left],
  ] as const) {
    const found = await find(front);
    expect(found?.title).toBe(title);
    if (found) expect(found.hwnd).toBe(String(titles.indexOf(found.title)));
  }
});
