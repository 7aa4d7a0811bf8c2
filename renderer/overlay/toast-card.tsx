/*
 * Draws one toast with its icon, texts, buttons and a bar that shrinks as its time runs out.
 * Presses have no handlers of their own here: the elements name their action in
 * `data-overlay-action`, and keys on the card are turned into a click to take the same path.
 * Hovering is reported, while the pause itself comes back in through `timing`. The bar only shows
 * the time and removes nothing when it reaches zero.
 */
import "./toast-card.css";
import { ChevronRight, CircleAlert, CircleCheck, Copy, Info, TriangleAlert, X } from "lucide-react";
import { type KeyboardEvent, useEffect, useRef } from "react";
import type { OverlayToastTiming } from "../../src/shared/overlay/overlay-payload.ts";
import { Button } from "../ui/button.tsx";
import { reportHover } from "./action-dispatch.ts";
import type { OverlayToastView } from "./view-state.ts";

const CLOCK_TICK_MS = 40;
const ICONS = { info: Info, success: CircleCheck, warning: TriangleAlert, error: CircleAlert };

/** The share of the toast's time that is left. */
function getToastProgress(timing: OverlayToastTiming, nowMs: number): number {
  // Of 5000 ms, 3000 were left at an update 1000 ms ago: (3000 - 1000) / 5000 gives 0.4. While
  // paused no time is taken off, and the result stays within 0 and 1 even if the clock was set
  // back.
  const { durationMs, remainingMs, paused, updatedAtMs } = timing;
  const elapsedMs = paused ? 0 : nowMs - updatedAtMs;
  const leftMs = Math.min(durationMs, Math.max(0, remainingMs)) - elapsedMs;
  return Math.min(1, Math.max(0, leftMs / durationMs));
}

function ToastProgress({ timing }: { timing: OverlayToastTiming }) {
  const bar = useRef<HTMLDivElement>(null);
  const { durationMs, remainingMs, paused, updatedAtMs } = timing;
  // Depends on the four values instead of the object, so a new `timing` with equal contents does
  // not restart the interval.
  useEffect(() => {
    const draw = () => {
      const progress = getToastProgress(
        { durationMs, remainingMs, paused, updatedAtMs },
        Date.now(),
      );
      // Written straight to the element, so that a tick does not render the component again.
      if (bar.current) bar.current.style.transform = `scaleX(${progress.toFixed(4)})`;
    };
    // Drawn once before the check, because a paused bar gets no interval and would otherwise keep
    // its old width.
    draw();
    if (paused) return;
    const timer = setInterval(draw, CLOCK_TICK_MS);
    return () => clearInterval(timer);
  }, [durationMs, remainingMs, paused, updatedAtMs]);
  return <div ref={bar} className="overlay-toast-progress" />;
}

function clickWithKeys(event: KeyboardEvent<HTMLElement>): void {
  // Keys pressed on a button inside the card bubble up to here; they must act on that button
  // alone.
  if (event.target !== event.currentTarget || !["Enter", " "].includes(event.key)) return;
  // Keeps the space bar from scrolling the page.
  event.preventDefault();
  event.currentTarget.click();
}

export function OverlayToastCard({ toast }: { toast: OverlayToastView }) {
  const { title, message, variant, destination, action, diagnosticText, timing } = toast;
  const Icon = ICONS[variant];
  // With an `action`, its button carries `toast_click` and the card stays a plain status.
  const isClickable = destination !== null && action === null;
  const cardControl = isClickable
    ? {
        "data-overlay-action": "toast_click",
        role: "button",
        tabIndex: 0,
        "aria-label": `${title}. Open notification destination`,
        onKeyDown: clickWithKeys,
      }
    : { role: "status" };
  return (
    <div
      className="overlay-toast"
      {...cardControl}
      onPointerEnter={() => reportHover("toast_hover", true)}
      onPointerLeave={() => reportHover("toast_hover", false)}
    >
      <Icon className="overlay-toast-icon" aria-hidden />
      <div className="overlay-toast-copy">
        <div className="overlay-toast-title">{title}</div>
        {message && <div className="overlay-toast-message">{message}</div>}
      </div>
      <div className="overlay-toast-actions">
        {isClickable && (
          <span className="overlay-toast-cue">
            Open <ChevronRight aria-hidden />
          </span>
        )}
        {action && (
          <Button className="overlay-toast-button" data-overlay-action="toast_click">
            {action.label}
          </Button>
        )}
        {diagnosticText && (
          <Button
            className="overlay-toast-button"
            variant="ghost"
            data-overlay-action="toast_copy_details"
            aria-label="Copy diagnostic details"
            title="Copy details"
          >
            <Copy aria-hidden />
          </Button>
        )}
        <Button
          className="overlay-toast-button"
          variant="ghost"
          data-overlay-action="toast_dismiss"
          aria-label="Dismiss notification"
          title="Dismiss"
        >
          <X aria-hidden />
        </Button>
      </div>
      <ToastProgress timing={timing} />
    </div>
  );
}
