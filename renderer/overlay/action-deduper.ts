import type { OverlayActionDescriptor } from "./action-descriptor.ts";

const DUPLICATE_WINDOW_MS = 250;

interface ActionVerdict {
  dispatch: boolean;
  duplicate: boolean;
  /** The press never reached the page, for example while the window let clicks through. */
  missingPointerDown: boolean;
  pointerDownMismatch: boolean;
}

const keyOf = (descriptor: OverlayActionDescriptor): string =>
  `${descriptor.type}:${"targetMode" in descriptor ? descriptor.targetMode : ""}`;

/** One press is one action, also when it arrives as a pointer release and as a click. */
export function createOverlayActionDeduper() {
  const pressedKeys = new Map<number, string>();
  const dispatchedAtMs = new Map<string, number>();

  function isDuplicate(key: string, nowMs: number): boolean {
    const lastMs = dispatchedAtMs.get(key);
    return lastMs !== undefined && nowMs - lastMs <= DUPLICATE_WINDOW_MS;
  }

  return {
    notePointerDown(pointerId: number, descriptor: OverlayActionDescriptor): void {
      pressedKeys.set(pointerId, keyOf(descriptor));
    },
    clearPointer(pointerId: number): void {
      pressedKeys.delete(pointerId);
    },
    resolvePointerUp(
      pointerId: number,
      descriptor: OverlayActionDescriptor,
      nowMs: number,
    ): ActionVerdict {
      const key = keyOf(descriptor);
      const pressedKey = pressedKeys.get(pointerId);
      pressedKeys.delete(pointerId);
      const pointerDownMismatch = pressedKey !== undefined && pressedKey !== key;
      const duplicate = !pointerDownMismatch && isDuplicate(key, nowMs);
      const dispatch = !pointerDownMismatch && !duplicate;
      if (dispatch) dispatchedAtMs.set(key, nowMs);
      return {
        dispatch,
        duplicate,
        missingPointerDown: pressedKey === undefined,
        pointerDownMismatch,
      };
    },
    /** A click with a count belongs to the pointer; only keys and assistive tools send none. */
    resolveClick(
      detail: number,
      descriptor: OverlayActionDescriptor,
      nowMs: number,
    ): ActionVerdict {
      const key = keyOf(descriptor);
      const duplicate = detail !== 0 || isDuplicate(key, nowMs);
      if (!duplicate) dispatchedAtMs.set(key, nowMs);
      return {
        dispatch: !duplicate,
        duplicate,
        missingPointerDown: false,
        pointerDownMismatch: false,
      };
    },
  };
}
