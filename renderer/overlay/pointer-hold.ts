/** The fields of a pointer event that a drag or a resize reads. */
export type PointerSample = Pick<
  PointerEvent,
  "pointerId" | "button" | "buttons" | "screenX" | "screenY" | "target" | "preventDefault"
>;

export type GestureEndReason =
  | "pointer-up"
  | "pointer-cancel"
  | "button-released"
  | "window-blur"
  | "window-pointer-up"
  | "window-pointer-cancel";

const NO_POINTER = -1;
const PRIMARY_BUTTON = 1;

export const isPrimaryHeld = ({ buttons }: Pick<PointerSample, "buttons">): boolean =>
  (buttons & PRIMARY_BUTTON) !== 0;

/** The one pointer of a gesture, kept captured while the window moves under it. */
export function createPointerHold(capturePointer: (pointerId: number) => boolean) {
  let heldId = NO_POINTER;
  let captureLost = false;

  return {
    take(pointerId: number): void {
      heldId = pointerId;
      captureLost = false;
      capturePointer(pointerId);
    },
    release(): void {
      heldId = NO_POINTER;
      captureLost = false;
    },
    isHeld: (pointerId: number): boolean => heldId === pointerId,
    isForeign: (pointerId: number): boolean => heldId !== NO_POINTER && heldId !== pointerId,
    noteCaptureLost(): void {
      captureLost = true;
    },
    recapture(pointerId: number): void {
      if (captureLost && heldId === pointerId) captureLost = !capturePointer(pointerId);
    },
  };
}
