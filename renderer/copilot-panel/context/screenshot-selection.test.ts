/*
 * Runs the screenshot actions against the real store, with a small simulated desk behind the
 * bridge. Tests change the desk after the sources were listed, which leaves the tab with an
 * outdated listing, as when windows close or change. They then check which picture ended up in
 * which tab, under which id, and where a failure was recorded.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import type {
  DesktopSource,
  DesktopSourceThumbnailResult,
} from "../../../src/shared/copilot/desktop-sources.ts";
import {
  createSessionTab,
  patch,
  switchTab,
  useCopilotPanelStore,
} from "../tabs/copilot-panel-store.ts";
import {
  addScreenshotBySourceId,
  refreshAllScreenshots,
  refreshScreenshotBySourceId,
  removeScreenshotBySourceId,
  resetContextSelection,
} from "./screenshot-selection.ts";
import { refreshScreenshotSources } from "./screenshot-sources.ts";
import { onPickerClose, onPickerOpen } from "./source-probing.ts";

const { getState, setState, getInitialState } = useCopilotPanelStore;

/** The windows on the desk, each with its picture; null for one that can't be captured. */
let desk: Record<string, { title: string; picture: string | null }>;
/**
 * Made anew for each test, so its calls start at zero; getDesktopSources is shared and has to be
 * cleared before its calls are counted.
 */
let captureDesktopSourceThumbnail: ReturnType<typeof vi.fn>;
const getDesktopSources = vi.fn(async () => listDesk());

/**
 * Reads the desk at the moment of the call, so a later listing sees windows added or deleted by
 * the test. The handle is the middle part of the id: "window:1:0" gives "1".
 */
function listDesk(): DesktopSource[] {
  return Object.entries(desk).map(([id, { title, picture }]) => ({
    id,
    name: `${title} - Editor`,
    displayId: "",
    thumbnailDataUrl: picture,
    hwnd: id.split(":")[1] ?? null,
    appName: "Editor",
    windowTitle: title,
    appIconDataUrl: "",
  }));
}

/**
 * The reason matters: a window gone from the desk is "source-unavailable", which starts a new
 * lookup, while one that is there without a picture is "not-capturable", which doesn't.
 */
async function takePicture({ sourceId }: { sourceId: string }) {
  const window = desk[sourceId];
  const picture = window?.picture;
  return {
    sourceId,
    thumbnailDataUrl: picture ? `data:image/png;base64,${picture}` : null,
    reason: window ? (picture ? "" : "not-capturable") : "source-unavailable",
    message: picture ? "" : "Not now.",
  } satisfies DesktopSourceThumbnailResult;
}

/**
 * Shortens each screenshot to its id and the part after the comma, such as "window:1:0=A".
 */
const pictures = (list = getState().screenshots) =>
  list.map(({ sourceId, dataUrl }) => `${sourceId}=${dataUrl.split(",")[1]}`);

beforeEach(async () => {
  // The second argument replaces the whole state instead of merging, so no tab is left from the
  // test before.
  setState(getInitialState(), true);
  desk = {
    "window:1:0": { title: "Untitled", picture: "A" },
    "window:2:0": { title: "Untitled", picture: "B" },
    "window:3:0": { title: "Minutes", picture: null },
  };
  captureDesktopSourceThumbnail = vi.fn(takePicture);
  vi.stubGlobal("api", {
    getDesktopSources,
    captureDesktopSourceThumbnail,
  });
  // The bridge must be in place by now, because listing the sources calls it.
  createSessionTab(1);
  await refreshScreenshotSources();
});
afterEach(() => vi.unstubAllGlobals());

it("adds to the tab in which it began, and tells why it couldn't", async () => {
  const first = getState().activeTabId;
  patch({ phase: "review" });
  // Not awaited yet, so that the second tab opens while the capture is under way. The spaces check
  // that the id is trimmed.
  const adding = addScreenshotBySourceId(" window:1:0 ");
  createSessionTab(2);
  await adding;
  expect(getState().screenshots).toEqual([]);
  switchTab(first);
  expect(pictures()).toEqual(["window:1:0=A"]);

  await addScreenshotBySourceId("window:3:0");
  expect(getState()).toMatchObject({
    sourceCaptureErrorSourceId: "window:3:0",
    sourceCaptureErrorMessage: "Not now.",
    screenshotCaptureInFlight: false,
  });
});

it("finds a window again that was closed and reopened, and takes no other for it", async () => {
  // The tab still lists window 3, so the capture fails first; the new listing then offers window 9
  // with the same title and app.
  desk["window:9:0"] = { title: "Minutes", picture: "C" };
  delete desk["window:3:0"];
  await addScreenshotBySourceId("window:3:0");
  expect(pictures()).toEqual(["window:9:0=C"]);

  removeScreenshotBySourceId("window:9:0");
  // The windows left are of the same app but have another title, so none may take its place and
  // the error stays with the id asked for.
  delete desk["window:9:0"];
  await addScreenshotBySourceId("window:9:0");
  expect(pictures()).toEqual([]);
  expect(getState().sourceCaptureErrorSourceId).toBe("window:9:0");
});

it("refreshes the right one of two new documents, and Reset brings the fresh picture back", async () => {
  await addScreenshotBySourceId("window:1:0");
  // Only the first document belongs to the defaults; the second is added afterwards.
  patch({ defaultScreenshots: getState().screenshots });
  await addScreenshotBySourceId("window:2:0");
  desk["window:1:0"] = { title: "Untitled", picture: "A2" };
  desk["window:2:0"] = { title: "Untitled", picture: "B2" };

  expect(await refreshScreenshotBySourceId("window:2:0")).toBe(true);
  expect(pictures()).toEqual(["window:1:0=A", "window:2:0=B2"]);
  expect(pictures(getState().defaultScreenshots)).toEqual(["window:1:0=A"]);

  // One refresh succeeds and one fails in the same run: the failed one keeps B2 and gets its own
  // error, and no id is left marked as refreshing.
  desk["window:2:0"] = { title: "Untitled", picture: null };
  await refreshAllScreenshots();
  expect(pictures()).toEqual(["window:1:0=A2", "window:2:0=B2"]);
  expect(getState()).toMatchObject({
    screenshotRefreshErrorBySourceId: { "window:2:0": "Not now." },
    screenshotRefreshSourceIds: [],
  });
  // The refresh put A2 into the defaults as well, so Reset drops the second document without going
  // back to A.
  resetContextSelection();
  expect(pictures()).toEqual(["window:1:0=A2"]);
});

it("gives a hotkey's screenshot the id of its window", async () => {
  const [entry] = getState().availableScreenshotSources;
  if (!entry) throw new Error("Nothing is listed.");
  // The copy keeps the handle of the listed window under a different id, so the handle can link
  // the two.
  const picture = { ...entry, sourceId: "active-window:77", dataUrl: "data:image/png;base64,H" };
  patch({ screenshots: [{ ...picture, capturedAtMs: 5 }] });
  await refreshScreenshotSources();
  expect(pictures()).toEqual(["window:1:0=H"]);
});

it("finds out with one request what the picker can offer, and forgets it when that closes", async () => {
  // Leaves out the listing made during setup.
  getDesktopSources.mockClear();
  await onPickerOpen();
  expect(getState().sourceValidationById).toEqual({
    "window:1:0": "valid",
    "window:2:0": "valid",
    "window:3:0": "invalid",
  });
  expect(getDesktopSources).toHaveBeenCalledTimes(2);
  expect(captureDesktopSourceThumbnail).not.toHaveBeenCalled();

  // Closes the picker while the answer is still awaited; what arrives late must not fill the
  // results again.
  const opening = onPickerOpen();
  onPickerClose();
  await opening;
  expect(getState().sourceValidationById).toEqual({});
});
