import { pathToFileURL } from "node:url";
import { inspect } from "node:util";
import type { WebContents } from "electron";
import { beforeEach, describe, expect, it, type Mock, vi } from "vitest";
import { createIpcRegistry, getRendererSurfaceFromUrl, type IpcRegistry } from "./registry.ts";

const DIST = "/app/renderer-dist";
const addressOf = (page: string) => pathToFileURL(`${DIST}/renderer/${page}.html`).href;

const development = { rendererOrigin: "http://localhost:5173/", rendererDistDir: DIST };
const packaged = { ...development, isPackaged: true };

it.each([
  ["http://localhost:5173/renderer/main.html", development, "main"],
  ["http://localhost:5173/renderer/main.html?x", development, null],
  ["http://localhost:5173/renderer/main.html#x", development, null],
  ["http://localhost:5174/renderer/main.html", development, null],
  ["http://user@localhost:5173/renderer/main.html", development, null],
  ["http://localhost:5173/renderer/Main.html", development, null],
  ["http://localhost:5173/renderer/main.html", packaged, null],
  [addressOf("main"), packaged, "main"],
  [addressOf("overlay-preview"), { rendererDistDir: DIST, rendererOrigin: "" }, "overlay-preview"],
  [addressOf("main"), { ...packaged, expectedSurface: "engine" as const }, null],
  [addressOf("../main"), packaged, null],
  ["file:///etc/passwd", packaged, null],
  ["not an address", packaged, null],
])("maps %s to its surface (row %#)", (address, options, surface) => {
  expect(getRendererSurfaceFromUrl(address, options)).toBe(surface);
});

function fakePage(id: number, surface: string) {
  const mainFrame = { url: addressOf(surface), frameTreeNodeId: id * 10, detached: false };
  return { id, isDestroyed: () => false, mainFrame, send: vi.fn() };
}
type FakePage = ReturnType<typeof fakePage>;

describe("the registry", () => {
  let handlers: Map<string, (event: unknown, ...args: unknown[]) => unknown>;
  let logger: { warn: Mock<(line: string) => void>; error: Mock<(line: string) => void> };
  let main: FakePage;
  let overlay: FakePage;
  let registry: IpcRegistry;
  const asPage = (page: FakePage) => page as unknown as WebContents;
  const message = async (page: FakePage, channel: string, ...args: unknown[]) =>
    handlers.get(channel)?.({ sender: page, senderFrame: page.mainFrame }, ...args);

  beforeEach(() => {
    handlers = new Map();
    logger = { warn: vi.fn(), error: vi.fn() };
    main = fakePage(1, "main");
    overlay = fakePage(2, "overlay");
    const install = (channel: string, listener: never) => handlers.set(channel, listener);
    registry = createIpcRegistry({
      ipcMain: { handle: install, on: install } as never,
      getRendererWindows: () => ({ main: asPage(main), overlay: asPage(overlay) }),
      rendererDistDir: DIST,
      rendererOrigin: "",
      logger,
    });
  });

  it("answers only the surfaces of a channel, and looks at the sender first", async () => {
    registry.handle("read-clipboard-text", () => "text");
    expect(await message(main, "read-clipboard-text")).toBe("text");
    await expect(message(main, "read-clipboard-text", 1)).rejects.toThrow("Malformed IPC payload.");
    await expect(message(overlay, "read-clipboard-text", 1)).rejects.toThrow("Untrusted renderer.");
    expect(logger.warn).not.toHaveBeenCalled();
  });

  it("lets nothing of a failure out but its name and its message", async () => {
    const failure = Object.assign(new Error("The text could not be typed."), {
      name: "denied",
      insertedText: "to whom it may concern",
      cause: { text: "to whom it may concern" },
    });
    registry.handle("read-clipboard-text", () => {
      throw failure;
    });
    const answer = await message(main, "read-clipboard-text").catch((error: unknown) => error);
    expect(inspect(answer)).not.toContain("concern");
    expect(String(answer)).toBe("denied: The text could not be typed.");
  });

  it("distrusts a page that left its address, a sub-frame and an unknown window", async () => {
    registry.handle("read-clipboard-text", () => "text");
    const subFrame = { ...main.mainFrame, frameTreeNodeId: 11 };
    const read = handlers.get("read-clipboard-text");
    overlay.mainFrame.url = addressOf("main");
    for (const answer of [
      read?.({ sender: main, senderFrame: subFrame }),
      read?.({ sender: main, senderFrame: null }),
      message(fakePage(3, "main"), "read-clipboard-text"),
      message(overlay, "read-clipboard-text"),
    ]) {
      await expect(answer).rejects.toThrow("Untrusted renderer.");
    }
  });

  it("drops and logs refused one-way messages, and survives failing listeners", async () => {
    const listener = vi.fn(async () => {
      throw new Error("late");
    });
    registry.on("overlay-drag-start", listener);
    message(main, "overlay-drag-start");
    message(overlay, "overlay-drag-start", 1);
    expect(listener).not.toHaveBeenCalled();
    expect(logger.warn.mock.calls.flat()).toEqual([
      "[security] blocked IPC sender for overlay-drag-start",
      "[security] blocked malformed IPC payload for overlay-drag-start",
    ]);
    message(overlay, "overlay-drag-start");
    await vi.waitFor(() => expect(logger.error).toHaveBeenCalledOnce());
    expect(logger.error.mock.calls[0]?.[0]).toMatch(
      /^\[ipc\] listener failed for overlay-drag-start: Error: late/,
    );
  });

  it("sends an event only to its surfaces, and only valid payloads", () => {
    expect(registry.send(asPage(overlay), "overlay-waveform-level", { level: 1 })).toBe(true);
    expect(registry.send(asPage(main), "overlay-waveform-level", { level: 1 })).toBe(false);
    expect(registry.send(null, "overlay-waveform-level", { level: 1 })).toBe(false);
    expect(logger.warn).not.toHaveBeenCalled();
    expect(registry.send(asPage(overlay), "overlay-waveform-level", { level: 2 })).toBe(false);
    expect(logger.warn).toHaveBeenCalledWith(
      "[security] blocked outbound IPC for overlay-waveform-level",
    );
    expect(overlay.send).toHaveBeenCalledOnce();
  });

  it("refuses faulty registrations at once", () => {
    const handle = registry.handle as (channel: string, listener: unknown) => void;
    expect(() => handle("nonsense", () => 1)).toThrow("Unknown IPC channel 'nonsense'.");
    expect(() => handle("engine-ready", () => 1)).toThrow(
      "IPC channel 'engine-ready' is not registered as invoke.",
    );
    expect(() => handle("get-config", null)).toThrow("must be a function");
    handle("get-config", () => 1);
    expect(() => handle("get-config", () => 1)).toThrow("Duplicate IPC registration 'get-config'.");
  });

  it("takes a health answer only from the page it asked", async () => {
    const probe = registry.requestRendererHealth(asPage(main), "main", 1000);
    const requestId = main.send.mock.lastCall?.[1]?.requestId;
    const answer = {
      requestId,
      ok: true,
      surface: "main",
      readyState: "complete",
      rootChildren: 2,
    };
    message(overlay, "renderer-health-response", { ...answer, ok: false });
    message(main, "renderer-health-response", answer);
    expect(await probe).toMatchObject({ ok: true, reason: "", rootChildren: 2 });
    expect(await registry.requestRendererHealth(asPage(main), "main", 1)).toEqual({
      ok: false,
      reason: "timeout",
    });
    expect(await registry.requestRendererHealth(null, "main")).toEqual({
      ok: false,
      reason: "missing-window",
    });
  });
});
