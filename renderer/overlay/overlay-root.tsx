import { useEffect, useLayoutEffect, useSyncExternalStore } from "react";
import { OverlayModeSwitcher } from "./mode-switcher.tsx";
import type { OverlayPage } from "./overlay-page.ts";
import { OverlayPillView } from "./pill-view.tsx";
import { OverlayToastCard } from "./toast-card.tsx";
import { getSwitcherMode, hasControls, isLatchedRecording } from "./view-state.ts";

const REDUCED_MOTION = matchMedia("(prefers-reduced-motion: reduce)");

function useReducedMotion(): boolean {
  return useSyncExternalStore(
    (listener) => {
      REDUCED_MOTION.addEventListener("change", listener);
      return () => REDUCED_MOTION.removeEventListener("change", listener);
    },
    () => REDUCED_MOTION.matches,
  );
}

export function OverlayRoot({ page }: { page: OverlayPage }) {
  const state = useSyncExternalStore(page.subscribe, page.getState);
  const { view, pointerOverPill, idleLineExpanded, dragging, resizing } = state;
  const { generation, sequence, active, phase } = view;
  const drawn = state.heldView ?? view;
  const isExpanded =
    drawn.active && ((pointerOverPill && hasControls(drawn)) || isLatchedRecording(drawn));
  const switcherMode = getSwitcherMode(drawn);

  // biome-ignore lint/correctness/useExhaustiveDependencies: other changes of a view are no new paint to wait for
  useLayoutEffect(() => page.acknowledgeView(view), [page, generation, sequence, active, phase]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: these decide the colour of the bars
  useLayoutEffect(
    () => page.waveform.redraw(),
    [page, drawn.phase, drawn.mode, drawn.improveWritingEnabled],
  );

  const isReduced = useReducedMotion();
  const isListening = active && phase === "recording" && !isReduced;
  useEffect(() => {
    if (!isListening) return;
    page.waveform.start();
    return page.waveform.stop;
  }, [page, isListening]);

  const { gestures } = page;
  return (
    <div className="overlay-stage">
      <div
        className="overlay-root"
        data-active={drawn.active}
        data-phase={drawn.phase}
        data-expanded={isExpanded}
        data-mode={drawn.mode}
        data-latched={drawn.latched}
        data-idle-line-expanded={idleLineExpanded}
        data-improve-writing={drawn.improveWritingEnabled}
        data-processing={drawn.processing}
        data-toast-variant={drawn.toast?.variant ?? "info"}
        data-resizing={resizing}
        data-dragging={dragging}
        onPointerEnter={page.handlePillEnter}
        // It may have left unseen, while the window let clicks through, and then enters nothing.
        onPointerMove={page.handlePillEnter}
        onPointerLeave={page.handlePillLeave}
        onPointerDownCapture={gestures.handlePointerDown}
        onPointerMoveCapture={gestures.handlePointerMove}
        onPointerUpCapture={gestures.handlePointerUp}
        onPointerCancelCapture={gestures.handlePointerCancel}
        onLostPointerCaptureCapture={gestures.handleLostPointerCapture}
        onClickCapture={gestures.handleKeyboardClick}
        onContextMenuCapture={gestures.handleContextMenu}
      >
        {switcherMode && (
          <OverlayModeSwitcher
            mode={switcherMode}
            copilotAvailable={drawn.copilotAvailable}
            copilotUnavailableReason={drawn.copilotUnavailableReason}
            isVisible={pointerOverPill || state.switcherRevealed}
          />
        )}
        {drawn.toast ? (
          <OverlayToastCard toast={drawn.toast} />
        ) : (
          <OverlayPillView
            view={drawn}
            isIdleLineExpanded={idleLineExpanded}
            isIdleHintShown={state.idleHintShown}
            optionFlash={state.optionFlash}
            waveCanvasRef={page.waveform.setCanvas}
            onIdleRailEnter={page.handleIdleRailEnter}
            onIdleRailLeave={page.handleIdleRailLeave}
          />
        )}
      </div>
    </div>
  );
}
