import { expect, it, vi } from "vitest";
import type * as shell from "../surfaces/fake-shell.fixture.ts";
import { windowState } from "../surfaces/window-state.ts";
import { createMainWindow, toggleMainWindow } from "./main-window.ts";

vi.mock("electron", () => import("../surfaces/fake-shell.fixture.ts"));

it("comes back from the task bar at a click on the tray, and hides at the next", () => {
  createMainWindow();
  const window = windowState.windows.main as unknown as shell.BrowserWindow;
  window.show();
  window.minimize();
  toggleMainWindow();
  expect(window).toMatchObject({ visible: true, minimized: false });
  toggleMainWindow();
  expect(window.visible).toBe(false);
});

it("stays open for whoever opened it before its page was ready, after a start in the background", () => {
  createMainWindow(null, { startHidden: true });
  const window = windowState.windows.main as unknown as shell.BrowserWindow;
  toggleMainWindow();
  window.emit("ready-to-show");
  expect(window).toMatchObject({ visible: true, minimized: false });
});
