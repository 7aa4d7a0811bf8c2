/*
 * Asks the native context reader for the window in front and makes a record of its reply, with
 * bounds scaled for the display it is on. A plain call tries the cache first, then joins a read
 * that is under way, and only then starts one. Failures end in `readAndCacheActiveWindowInfo`,
 * which clears the cache and answers with an empty record, so callers need no catch of their own.
 */
import { type Display, screen } from "electron";
import { errorMessage } from "../../shared/errors/error-message.ts";
import {
  type ActiveWindowInfo,
  EMPTY_ACTIVE_WINDOW,
  type WindowRectangle,
} from "../../shared/native/active-window-info.ts";
import { trimmed } from "../../shared/trimmed.ts";
import { isFiniteNumber, isRecord } from "../../shared/value-kinds.ts";
import { decodeBase64Utf8, execNativeContextReaderJson } from "./native-context-reader.ts";

const ACTIVE_WINDOW_CACHE_MS = 200;
const ACTIVE_WINDOW_FAILURE_LOG_INTERVAL_MS = 30_000;
const ACTIVE_WINDOW_TIMEOUT_MS = 2000;

let cached: { info: ActiveWindowInfo; expiresAtMs: number } | null = null;
let readInFlight: Promise<ActiveWindowInfo> | null = null;
let isDegraded = false;
let lastWarningAtMs = 0;

/** The window in front, or the empty record; never fails. Callers share the record: don't change it. */
export function getActiveWindowInfo(options: { fresh?: boolean } = {}): Promise<ActiveWindowInfo> {
  // Skips the cache and any read under way, but still renews the cache for later calls.
  if (options.fresh === true) return readAndCacheActiveWindowInfo();
  if (cached && performance.now() < cached.expiresAtMs) return Promise.resolve(cached.info);
  // Calls that come during a read share its promise. It is cleared once settled, or the first
  // answer would be given forever.
  readInFlight ??= readAndCacheActiveWindowInfo().finally(() => {
    readInFlight = null;
  });
  return readInFlight;
}

function hasActiveWindowIdentity(info: ActiveWindowInfo): boolean {
  // A pid of null isn't finite, so a record with nothing but empty fields has no identity.
  return Boolean(info.hwnd || info.title || info.processName) || Number.isFinite(info.pid);
}

async function readAndCacheActiveWindowInfo(): Promise<ActiveWindowInfo> {
  try {
    const info = await readActiveWindowInfo();
    if (isDegraded) console.info("Active-window context capture recovered.");
    isDegraded = false;
    // A record without identity is returned but not kept, so the next plain call isn't served from
    // it.
    if (hasActiveWindowIdentity(info)) {
      cached = { info, expiresAtMs: performance.now() + ACTIVE_WINDOW_CACHE_MS };
    }
    return info;
  } catch (error) {
    const now = performance.now();
    // The first failure after a success is logged at once, further ones in the same run at most
    // every 30 seconds.
    if (!isDegraded || now - lastWarningAtMs >= ACTIVE_WINDOW_FAILURE_LOG_INTERVAL_MS) {
      console.warn("Active-window context capture unavailable.", {
        error: errorMessage(error),
      });
      lastWarningAtMs = now;
    }
    isDegraded = true;
    cached = null;
    // A copy, so that a change to the result can't reach the shared constant.
    return { ...EMPTY_ACTIVE_WINDOW };
  }
}

async function readActiveWindowInfo(): Promise<ActiveWindowInfo> {
  if (process.platform !== "win32" && process.platform !== "darwin") {
    return { ...EMPTY_ACTIVE_WINDOW };
  }
  const reply = await execNativeContextReaderJson(
    "active_window",
    {},
    { timeoutMs: ACTIVE_WINDOW_TIMEOUT_MS },
  );
  return {
    title: decodeBase64Utf8(reply.titleBase64),
    processName: decodeBase64Utf8(reply.processNameBase64),
    pid: isFiniteNumber(reply.pid) ? reply.pid : null,
    hwnd: trimmed(reply.hwnd) || null,
    activeElement: null,
    ...placeOnDisplay(reply.bounds, reply.clientBounds),
  };
}

function placeOnDisplay(
  rawBounds: unknown,
  rawClientBounds: unknown,
): Pick<ActiveWindowInfo, "bounds" | "clientBounds" | "displayId"> {
  // With the default scale of 1 this only checks and rounds; the real scale is known once the
  // display is found.
  const bounds = normalizeWindowBoundsToDip(rawBounds);
  const clientBounds = normalizeWindowBoundsToDip(rawClientBounds);
  // Without bounds there is no display to look for, so its id stays empty.
  if (!bounds) return { bounds, clientBounds, displayId: "" };
  try {
    const display = findDisplay(bounds);
    return {
      bounds: normalizeWindowBoundsToDip(bounds, display.scaleFactor),
      clientBounds: normalizeWindowBoundsToDip(clientBounds, display.scaleFactor),
      displayId: String(display.id ?? ""),
    };
  } catch {
    // When the display lookup throws, the bounds are kept unscaled.
    return { bounds, clientBounds, displayId: "" };
  }
}

/** Windows counts the pixels of all screens together, the shell the units of each one's own scale. */
function findDisplay(bounds: WindowRectangle): Display {
  const isInPixels = process.platform === "win32";
  return screen.getDisplayMatching(isInPixels ? screen.screenToDipRect(null, bounds) : bounds);
}

function normalizeWindowBoundsToDip(rawBounds: unknown, scaleFactor = 1): WindowRectangle | null {
  if (!isRecord(rawBounds)) return null;
  const { x, y, width, height } = rawBounds;
  if (!isFiniteNumber(x) || !isFiniteNumber(y)) return null;
  // An area without width or height counts as no bounds at all.
  if (!isFiniteNumber(width) || !isFiniteNumber(height) || width <= 0 || height <= 0) return null;
  // An unusable factor counts as 1, which rules out a division by zero. With 1.5, a width of 1200
  // becomes 800.
  const scale = Number.isFinite(scaleFactor) && scaleFactor > 0 ? scaleFactor : 1;
  // Rounding a small negative number gives -0; adding 0 makes it the ordinary one.
  const toDip = (pixels: number) => Math.round(pixels / scale) + 0;
  return { x: toDip(x), y: toDip(y), width: toDip(width), height: toDip(height) };
}
