import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { selectScreenshotFromSources } from "./active-window-source.ts";
import {
  createCopilotContextSnapshot,
  resolveCopilotContext,
  toCloudContext,
} from "./context-snapshot.ts";

const source = (id: string, name: string, hwnd: string | null = null) => ({
  id,
  name,
  hwnd,
  displayId: "",
  thumbnailDataUrl: null,
  appName: "",
  windowTitle: "",
  appIconDataUrl: "",
});

describe("the source of a window", () => {
  const sources = [
    source("window:10:0", "Excel"),
    source("window:11:0", "Budget.xlsx - Excel"),
    source("window:12:0", "Other", "0xAB"),
  ];
  it.each([
    ["by its handle", { hwnd: "0xab", title: "Excel" }, "window:12:0"],
    ["by the handle in the source's id", { hwnd: "10", title: "Other" }, "window:10:0"],
    ["by its title", { title: " budget.xlsx - EXCEL " }, "window:11:0"],
    ["by the words they share", { title: "New budget", processName: "EXCEL.EXE" }, "window:11:0"],
    ["by the first of equal ones", { processName: "excel" }, "window:10:0"],
  ])("is found %s", (_name, window, id) => {
    const whole = { hwnd: null, title: "", processName: "", ...window };
    expect(selectScreenshotFromSources(whole, sources).sourceId).toBe(id);
  });

  it("is none when nothing fits", () => {
    const window = { hwnd: null, title: "Mail", processName: "" };
    expect(() => selectScreenshotFromSources(window, sources)).toThrow("not found");
  });
});

describe("a question's context", () => {
  const window = { title: "Plan", processName: "editor.exe", hwnd: "7", pid: 1 };
  const selection = { status: "ok", available: true, text: "the plan", error: null };
  const picture = { thumbnailDataUrl: "data:image/jpeg;base64,AA==", message: "" };
  const never = () => new Promise<never>(() => {});
  const api = {
    getActiveWindowInfo: vi.fn(),
    captureSelectedText: vi.fn(),
    getDesktopSources: vi.fn(),
    captureDesktopSourceThumbnail: vi.fn(),
  };

  beforeEach(() => {
    vi.useFakeTimers();
    vi.spyOn(console, "warn").mockReturnValue();
    vi.stubGlobal("api", api);
    api.getActiveWindowInfo.mockResolvedValue(window);
    api.captureSelectedText.mockResolvedValue(selection);
    api.getDesktopSources.mockResolvedValue([source("window:7:0", "Plan")]);
    api.captureDesktopSourceThumbnail.mockResolvedValue(picture);
  });
  afterEach(() => {
    vi.useRealTimers();
    vi.unstubAllGlobals();
    vi.restoreAllMocks();
  });

  async function capture(includeScreenshot = true) {
    const context = resolveCopilotContext(createCopilotContextSnapshot(), { includeScreenshot });
    await vi.advanceTimersByTimeAsync(2000);
    return toCloudContext(await context);
  }

  it("is all about the window that was in front", async () => {
    expect(await capture()).toEqual({
      capture: { missing: [] },
      app: { platform: "windows", processName: "editor.exe", windowTitle: "Plan" },
      editor: { selectedText: "the plan" },
      screen: { images: [{ mediaType: "image/*", data: picture.thumbnailDataUrl }] },
    });
    const target = { allowClipboardFallback: true, targetHwnd: "7" };
    expect(api.captureSelectedText).toHaveBeenCalledWith(target);
    expect(api.captureDesktopSourceThumbnail).toHaveBeenCalledWith({ sourceId: "window:7:0" });
  });

  it("names the program behind the panel, too", async () => {
    api.getActiveWindowInfo.mockResolvedValue({ ...window, hwnd: "8", title: "Copilot Chat" });
    api.getDesktopSources.mockResolvedValue([source("window:7:0", "Plan", "7")]);
    api.captureSelectedText.mockResolvedValue({ ...selection, windowInfo: window });
    const { app } = await capture();
    expect(app).toMatchObject({ processName: "editor.exe", windowTitle: "Plan" });
  });

  it("has no picture where none is wanted", async () => {
    const context = await capture(false);
    expect([context.capture?.missing, context.screen?.images]).toEqual([[], []]);
  });

  it.each<[string, () => unknown, string[]]>([
    [
      "an unreadable window",
      () => api.getActiveWindowInfo.mockRejectedValue(new Error("no")),
      ["app", "screenshot"],
    ],
    [
      "a selection that is late",
      () => api.captureSelectedText.mockImplementation(never),
      ["selectedText"],
    ],
    [
      "a selection that failed",
      () => api.captureSelectedText.mockResolvedValue({ ...selection, error: "no" }),
      ["selectedText"],
    ],
    [
      "an empty selection, which is none",
      () => api.captureSelectedText.mockResolvedValue({ ...selection, available: false }),
      [],
    ],
    [
      "a window that can't be captured",
      () => api.captureDesktopSourceThumbnail.mockResolvedValue({ thumbnailDataUrl: null }),
      ["screenshot"],
    ],
  ])("names what is missing: %s", async (_name, given, missing) => {
    given();
    expect((await capture()).capture?.missing).toEqual(missing);
  });

  it("never has what came after the question went out", async () => {
    const late = Promise.withResolvers<typeof picture>();
    api.captureDesktopSourceThumbnail.mockReturnValue(late.promise);
    const snapshot = createCopilotContextSnapshot();
    const { screenshot } = snapshot;
    const resolve = async () => {
      const context = resolveCopilotContext(snapshot, { includeScreenshot: true });
      await vi.advanceTimersByTimeAsync(2000);
      return toCloudContext(await context);
    };
    const sent = await resolve();
    late.resolve(picture);
    await screenshot;
    expect(sent.capture?.missing).toEqual(["screenshot"]);
    expect(await resolve()).toEqual(sent);
  });

  it("stays with its window when another one comes to the front", async () => {
    const other = { ...window, title: "Mail", hwnd: "8" };
    const changed = { status: "source_changed", available: false, text: "", error: "changed" };
    api.captureSelectedText.mockResolvedValue({ ...changed, windowInfo: other });
    expect((await capture()).app?.windowTitle).toBe("Plan");
  });
});
