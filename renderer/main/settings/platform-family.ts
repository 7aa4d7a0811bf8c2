import { bridge } from "../../../src/shared/ipc/page-bridge.ts";

type PlatformFamily = "windows" | "mac" | "other";

const FAMILIES: Record<string, PlatformFamily> = { win32: "windows", darwin: "mac" };

export const platformFamily = (): PlatformFamily => FAMILIES[bridge().platform] ?? "other";

/** Whether a window can be kept out of screen shares. */
export const canHideFromCapture = (): boolean => platformFamily() !== "other";
