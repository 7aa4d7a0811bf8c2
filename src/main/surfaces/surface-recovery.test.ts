/*
 * Runs wake recoveries and lost-page recoveries against fake windows and a fake clock. `open`
 * registers a window and hooks up its failure handling, and the registry set before each test
 * answers health probes by the number of loads a page has had. `recover` starts a wake recovery
 * and moves the clock far enough for it to settle. The tests then compare the count of reloaded
 * pages, the loads and the dialogs.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import * as shell from "./fake-shell.fixture.ts";
import { recoverRendererWindowsAfterWake } from "./surface-recovery.ts";
import { recoverFromPageFailures } from "./surface-window.ts";
import { windowState } from "./window-state.ts";

// Vitest hoists this above the imports, so the modules under test get the fake shell too.
vi.mock("electron", () => import("./fake-shell.fixture.ts"));

type Surface = keyof typeof windowState.windows;

const open = (surface: Surface, visible = false) => {
  const window = new shell.BrowserWindow({});
  window.visible = visible;
  windowState.windows[surface] = window as never;
  recoverFromPageFailures(window as never, surface, { tag: surface });
  return window.webContents;
};

/** The answer of each surface's page to a health probe, counted in loads: healthy from then on. */
let healthyAfterLoads: Partial<Record<Surface, number>> = {};

beforeEach(() => {
  vi.useFakeTimers();
  for (const level of ["info", "warn", "error"] as const) {
    vi.spyOn(console, level).mockImplementation(() => {});
  }
  healthyAfterLoads = {};
  // A surface without an entry needs zero loads, so it is healthy from the start.
  windowState.registry = {
    requestRendererHealth: async (window: shell.BrowserWindow, label: Surface) =>
      window.webContents.loads >= (healthyAfterLoads[label] ?? 0)
        ? { ok: true, reason: "" }
        : { ok: false, reason: "timeout" },
  } as never;
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

async function recover(): Promise<number | string> {
  // The `catch` is attached before the clock moves, so a rejection during that minute is handled,
  // and the table can compare its message.
  const result = recoverRendererWindowsAfterWake("resume").catch((error: Error) => error.message);
  await vi.advanceTimersByTimeAsync(60_000);
  return result;
}

// The result counts pages, not loads: three tries at the main page still make 1. With the overlay
// hidden, a reload of the main page forces one of the overlay too, which makes 2.
it.each([
  ["all pages are well", {}, false, 0],
  ["the main page is dead under a visible overlay", { main: 1 }, true, 1],
  ["the main page is dead and the overlay hidden", { main: 1 }, false, 2],
  ["the main page comes back at the third try", { main: 3 }, true, 1],
  ["the main page never comes back", { main: 9 }, true, "Renderer recovery failed: main."],
])("after a sleep, when %s", async (_name, health, overlayVisible, result) => {
  open("engine");
  open("main", true);
  open("overlay", overlayVisible);
  healthyAfterLoads = health;
  const ask = vi.spyOn(shell.dialog, "showMessageBox");
  expect(await recover()).toBe(result);
  expect(ask).toHaveBeenCalledTimes(typeof result === "string" ? 1 : 0);
});

it("loads a page that hangs for good into a new process", async () => {
  open("main", true).isHung = true;
  healthyAfterLoads = { main: 1 };
  expect(await recover()).toBe(1);
});

it("leaves a page alone that three loads did not bring back", async () => {
  const page = open("main", true);
  healthyAfterLoads = { main: 99 };
  await recover();
  // The recovery has ended by now; a second minute shows that nothing starts another round by
  // itself.
  await vi.advanceTimersByTimeAsync(60_000);
  expect(page.loads).toBe(3);
});

it("brings back a page whose process is lost once more while it loads", async () => {
  const page = open("copilot-panel");
  const loadFile = vi.spyOn(shell.BrowserWindow.prototype, "loadFile");
  // The rejection replaces the fake's own load, so `page.loads` counts only the one that follows.
  loadFile.mockRejectedValueOnce(new Error("ERR_FAILED (-2) loading 'file:///panel.html'"));
  page.loseProcess("killed");
  page.loseProcess("killed");
  await vi.advanceTimersByTimeAsync(5000);
  expect(page.loads).toBe(1);
});

it("brings back a page however long there is no memory for its process", async () => {
  const page = open("copilot-panel");
  healthyAfterLoads = { "copilot-panel": 6 };
  page.on("did-finish-load", () => {
    if (page.loads < 6) {
      // Loads one to five each lose their process 100 ms later; the sixth keeps it and also meets
      // the health threshold.
      setTimeout(() => page.loseProcess("killed"), 100);
    }
  });
  page.loseProcess("killed");
  await vi.advanceTimersByTimeAsync(15_000);
  expect(page.loads).toBe(6);
});

it("answers two wake-ups in a row with one recovery", async () => {
  open("main");
  const onStart = vi.fn();
  // Both calls come before the clock moves, so the second finds the first still under way.
  const both = [1, 2].map(() => recoverRendererWindowsAfterWake("unlock-screen", { onStart }));
  await vi.advanceTimersByTimeAsync(100);
  await Promise.all(both);
  expect(onStart).toHaveBeenCalledOnce();
});
