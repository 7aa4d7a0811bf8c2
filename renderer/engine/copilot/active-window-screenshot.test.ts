import { afterEach, expect, it, vi } from "vitest";
import { captureActiveWindowScreenshot } from "./active-window-screenshot.ts";

afterEach(() => {
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

const WINDOW = { hwnd: "7", title: "Plan", processName: "editor.exe", displayId: "2" };
const SOURCES = [
  { id: "window:7:0", name: "Plan", displayId: "" },
  { id: "screen:0:0", name: "Screen 1", displayId: "1" },
  { id: "screen:1:0", name: "Screen 2", displayId: "2" },
];

it.each([
  [["window:7:0", "screen:1:0"], "window:7:0"],
  [["screen:0:0", "screen:1:0"], "screen:1:0"],
  [[], "Active-window screenshot unavailable. window=empty thumbnail screen=empty thumbnail"],
])("with pictures of %j it is %s", async (drawn, expected) => {
  vi.spyOn(console, "warn").mockReturnValue();
  vi.stubGlobal("api", {
    getDesktopSources: async ([type]: string[]) =>
      SOURCES.filter(({ id }) => id.startsWith(String(type))),
    captureDesktopSourceThumbnail: async ({ sourceId }: { sourceId: string }) => ({
      thumbnailDataUrl: (drawn as string[]).includes(sourceId) ? sourceId : null,
      message: "Not now.",
    }),
  });
  const picture = captureActiveWindowScreenshot(WINDOW).catch(({ message }) => message);
  expect(await picture).toBe(expected);
});
