import { expect, it, vi } from "vitest";
import type { RendererSurface } from "../../shared/ipc/surface-pages.ts";
import * as shell from "../surfaces/fake-shell.fixture.ts";
import { windowState } from "../surfaces/window-state.ts";
import { readWindowFor } from "./asked-window.ts";

vi.mock("electron", () => import("../surfaces/fake-shell.fixture.ts"));

const desktop = vi.hoisted(() => ({ front: {} }));
vi.mock("../native/active-window.ts", async (importOriginal) => ({
  ...(await importOriginal<object>()),
  getActiveWindowInfo: async () => desktop.front,
}));

const LETTER = { hwnd: "7", pid: 1, title: "Letter" };
const MAIN = { pid: process.pid, title: "Tovrin" };
const PANEL = { pid: process.pid, title: "Copilot Chat" };

const panel = new shell.BrowserWindow({});
Object.assign(windowState.windows, { "copilot-panel": panel });

async function look(surface: RendererSurface, front: object): Promise<string> {
  desktop.front = front;
  panel.focused = front === PANEL;
  return (await readWindowFor(surface)).title;
}

it("asks about the window that the panel stands in front of, and never about our own", async () => {
  expect(await look("engine", PANEL)).toBe("");
  expect(await look("engine", LETTER)).toBe("Letter");
  expect(await look("engine", PANEL)).toBe("Letter");
  expect(await look("copilot-panel", PANEL)).toBe("Copilot Chat");
  expect(await look("engine", MAIN)).toBe("");
  expect(await look("engine", PANEL)).toBe("");
});

it("tells the main window which one it covers", async () => {
  const sources = [
    { id: "window:6:0", name: "Tovrin" },
    { id: "window:7:0", name: "Letter" },
    { id: "window:8:0", name: "Mail" },
  ];
  vi.spyOn(shell.desktopCapturer, "getSources").mockResolvedValue(sources as never);
  expect(await look("main", MAIN)).toBe("Letter");
  expect(await look("main", LETTER)).toBe("Letter");
});
