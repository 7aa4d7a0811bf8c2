import { type BrowserWindow, Menu, type MenuItemConstructorOptions } from "electron";
import { errorMessage } from "../../shared/errors/error-message.ts";
import type { IpcHandlerContext } from "../app/handler-context.ts";
import { navigateMainWindowToSettings } from "../windows/main-window.ts";
import { setOverlayIdleContextMenuOpen } from "./overlay-idle-hover.ts";
import { persistIdleQuickLineConfig } from "./overlay-saved-settings.ts";
import { getOverlayIdleSnoozeUntilMs } from "./overlay-state-policy.ts";

const ONE_HOUR_MS = 3_600_000;
const TWO_HOURS_MS = 2 * ONE_HOUR_MS;

export function getMsUntilTomorrow(now = new Date()): number {
  const midnight = new Date(now);
  midnight.setHours(24, 0, 0, 0);
  return Math.max(0, midnight.getTime() - now.getTime()) || 0;
}

function buildIdleMenuTemplate(ctx: IpcHandlerContext): MenuItemConstructorOptions[] {
  const snooze = (durationMs: number) => {
    const idleQuickLineSnoozedUntilMs = getOverlayIdleSnoozeUntilMs(durationMs);
    if (idleQuickLineSnoozedUntilMs === 0) return;
    persistIdleQuickLineConfig(ctx, { idleQuickLineEnabled: true, idleQuickLineSnoozedUntilMs });
  };
  const hide = () =>
    persistIdleQuickLineConfig(ctx, {
      idleQuickLineEnabled: false,
      idleQuickLineSnoozedUntilMs: 0,
    });
  return [
    {
      label: "Snooze mini bar",
      submenu: [
        { label: "1 hour", click: () => snooze(ONE_HOUR_MS) },
        { label: "2 hours", click: () => snooze(TWO_HOURS_MS) },
        { label: "Until tomorrow", click: () => snooze(getMsUntilTomorrow()) },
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
