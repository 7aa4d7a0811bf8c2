import { type BrowserWindow, Menu, type MenuItemConstructorOptions } from "electron";
import { errorMessage } from "../../shared/errors/error-message.ts";
import type { IpcHandlerContext } from "../app/handler-context.ts";
import { setOverlayIdleContextMenuOpen } from "../overlay/pointer/overlay-idle-hover.ts";
import { navigateMainWindowToSettings } from "../windows/main-window.ts";
import { persistIdleQuickLineConfig } from "./overlay-saved-settings.ts";

const ONE_HOUR_MS = 3_600_000;

function buildIdleMenuTemplate(ctx: IpcHandlerContext): MenuItemConstructorOptions[] {
  const snoozeUntil = (idleQuickLineSnoozedUntilMs: number) =>
    persistIdleQuickLineConfig(ctx, { idleQuickLineEnabled: true, idleQuickLineSnoozedUntilMs });
  const hide = () =>
    persistIdleQuickLineConfig(ctx, {
      idleQuickLineEnabled: false,
      idleQuickLineSnoozedUntilMs: 0,
    });
  return [
    {
      label: "Snooze mini bar",
      submenu: [
        { label: "1 hour", click: () => snoozeUntil(Date.now() + ONE_HOUR_MS) },
        { label: "2 hours", click: () => snoozeUntil(Date.now() + 2 * ONE_HOUR_MS) },
        { label: "Until tomorrow", click: () => snoozeUntil(new Date().setHours(24, 0, 0, 0)) },
      ],
    },
    { type: "separator" },
    { label: "Hide until re-enabled in Settings", click: hide },
    {
      label: "Open Mini bar settings…",
      click: () => navigateMainWindowToSettings("app", "idle-mini-bar"),
    },
  ];
}

export function showOverlayIdleMenu(ctx: IpcHandlerContext, window: BrowserWindow): void {
  const onClosed = () => setOverlayIdleContextMenuOpen(false);
  try {
    Menu.buildFromTemplate(buildIdleMenuTemplate(ctx)).popup({ window, callback: onClosed });
  } catch (error) {
    onClosed();
    console.error("Failed to show mini bar context menu:", errorMessage(error));
  }
}
