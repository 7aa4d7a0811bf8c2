import { BrowserWindow } from "electron";
import { isLiveWindow } from "./window-state.ts";

/** The decimal text by which the helper programs name a window; empty outside Windows. */
export function getNativeWindowHwndString(window: BrowserWindow | null): string {
  if (process.platform !== "win32" || !isLiveWindow(window)) return "";
  const handle = window.getNativeWindowHandle();
  if (handle.length < 4) return "";
  const value = handle.length >= 8 ? handle.readBigUInt64LE() : BigInt(handle.readUInt32LE());
  return value === 0n ? "" : value.toString();
}

export function isOwnedRendererWindowHwnd(hwnd: string): boolean {
  return (
    hwnd !== "" &&
    BrowserWindow.getAllWindows().some((window) => getNativeWindowHwndString(window) === hwnd)
  );
}
