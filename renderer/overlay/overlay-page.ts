import { canSeeFrontWindow } from "../../src/shared/copilot/window-sight.ts";
import { DOUBLE_CLICK_MS } from "../../src/shared/double-click.ts";
import { bridge, type PageBridge } from "../../src/shared/ipc/page-bridge.ts";
import { createOverlaySizeForScale } from "../../src/shared/overlay/overlay-geometry.ts";
import type { OverlayPayload } from "../../src/shared/overlay/overlay-payload.ts";
import { scheduleTwoFramePaintAck } from "../ui/two-frame-paint-ack.ts";
import type { OverlayActionDescriptor } from "./action-descriptor.ts";
import { dispatchControl, dispatchOverlayAction, reportHover } from "./action-dispatch.ts";
import { createOverlayGestures } from "./gestures.ts";
import { createIdleHint } from "./idle-hint.ts";
import { watchInteractionRegion } from "./interaction-region.ts";
import { applyOverlaySize, applyOverlayStyle } from "./overlay-style.ts";
import { createOverlayStartAckTracker } from "./start-ack-tracker.ts";
import {
  buildOverlayViewState,
  getHeldView,
  getSwitcherMode,
  INITIAL_OVERLAY_VIEW,
  type OverlayViewState,
} from "./view-state.ts";
import { createWaveformAnimator } from "./waveform-animator.ts";

const STATUS_HOLD_MS = 220;
const SWITCHER_REVEAL_MS = 900;
const OPTION_FLASH_MS = 1500;
/** The fade takes 160 ms; the window may go only after it. */
const HIDDEN_PAINT_DELAY_MS = 180;

export interface OverlayPageState {
  /** The view of the last payload, or the start that was drawn before the engine confirmed it. */
  view: OverlayViewState;
  /** Drawn in place of a hidden view while the pill fades out with its last status. */
  heldView: OverlayViewState | null;
  pointerOverPill: boolean;
  idleLineExpanded: boolean;
  switcherRevealed: boolean;
  optionFlash: { label: string; status: string; counter: number } | null;
  idleHintShown: boolean;
  dragging: boolean;
  resizing: boolean;
}

export type OverlayPage = ReturnType<typeof createOverlayPage>;

/** One running timer at most; a new one takes the place of the last. */
function createSingleTimer() {
  let timer: ReturnType<typeof setTimeout> | undefined;
  return {
    start(callback: () => void, delayMs: number): void {
      clearTimeout(timer);
      timer = setTimeout(callback, delayMs);
    },
    stop: () => clearTimeout(timer),
  };
}

function describeView(view: OverlayViewState) {
  const { generation, sequence, active, mode, processing, latched, statusText } = view;
  return { generation, sequence, active, mode, processing, latched, statusText };
}

function getSignature({ active, mode, processing, latched, statusText }: OverlayViewState): string {
  return JSON.stringify([active, mode, processing, latched, statusText]);
}

function logDiagnostic(event: string, details: object): void {
  console.info("[overlay-diagnostic]", JSON.stringify({ event, source: "renderer", ...details }));
}

/** Everything that the page knows and does; the components only draw its state. */
export function createOverlayPage() {
  let state: OverlayPageState = {
    view: INITIAL_OVERLAY_VIEW,
    heldView: null,
    pointerOverPill: false,
    idleLineExpanded: false,
    switcherRevealed: false,
    optionFlash: null,
    idleHintShown: false,
    dragging: false,
    resizing: false,
  };
  const listeners = new Set<() => void>();
  let root: HTMLElement | null = null;
  let region: ReturnType<typeof watchInteractionRegion> | null = null;

  let lastIdleView: OverlayViewState = INITIAL_OVERLAY_VIEW;
  let toastGoneAtMs = Number.NEGATIVE_INFINITY;
  let endedAtMs = Number.NEGATIVE_INFINITY;
  let rememberedScreenshot: boolean | null = null;
  let receivedSignature = "";
  let paintedSignature = "";
  const holdTimer = createSingleTimer();
  const revealTimer = createSingleTimer();
  const flashTimer = createSingleTimer();
  const hiddenPaintTimer = createSingleTimer();

  const waveform = createWaveformAnimator();
  const idleHint = createIdleHint((idleHintShown) => update({ idleHintShown }));
  const startAck = createOverlayStartAckTracker(restoreIdleView);
  const gestures = createOverlayGestures({
    getRoot: () => root,
    getView: () => state.view,
    runAction,
    hideIdleHint: idleHint.cancel,
    setDragging: (dragging) => setCapturing({ dragging }),
    setResizing: (resizing) => setCapturing({ resizing }),
  });

  function update(change: Partial<OverlayPageState>): void {
    const isChanged = Object.entries(change).some(
      ([name, value]) => state[name as keyof OverlayPageState] !== value,
    );
    if (!isChanged) return;
    state = { ...state, ...change };
    for (const listener of listeners) listener();
  }

  function setCapturing(change: Partial<OverlayPageState>): void {
    update(change);
    region?.measure();
  }

  function flashScreenshotChange(view: OverlayViewState): void {
    const { includeScreenshot, mode, phase } = view;
    const hasChanged = rememberedScreenshot !== null && rememberedScreenshot !== includeScreenshot;
    // Where none can be taken, a question that begins as a dictation leaves nothing out.
    const canHaveOne = mode === "copilot" || canSeeFrontWindow();
    rememberedScreenshot = canHaveOne ? includeScreenshot : null;
    if (!hasChanged || mode !== "copilot" || phase !== "recording") return;
    const status = includeScreenshot ? "included" : "excluded";
    const counter = (state.optionFlash?.counter ?? 0) + 1;
    update({ optionFlash: { label: "Screenshot", status, counter } });
    flashTimer.start(() => update({ optionFlash: null }), OPTION_FLASH_MS);
  }

  function revealSwitcher(previous: OverlayViewState, next: OverlayViewState): void {
    const mode = getSwitcherMode(next);
    if (mode === null || mode === getSwitcherMode(previous)) return;
    update({ switcherRevealed: true });
    revealTimer.start(() => update({ switcherRevealed: false }), SWITCHER_REVEAL_MS);
  }

  function showView(view: OverlayViewState): void {
    const previous = state.view;
    const heldView = getHeldView(state.heldView ?? previous, state.heldView !== null, view);
    if (heldView) holdTimer.start(() => update({ heldView: null }), STATUS_HOLD_MS);
    else holdTimer.stop();
    if (view.phase !== "recording" && view.phase !== previous.phase) waveform.setLevel(0);
    if (previous.mode === "toast" && view.mode !== "toast") toastGoneAtMs = performance.now();
    const isIdleLine = view.mode === "idle-line";
    update({ view, heldView, idleLineExpanded: isIdleLine && view.idleHovered });
    revealSwitcher(previous, view);
  }

  function restoreIdleView(): void {
    showView(lastIdleView);
  }

  function handleIndicatorStatePayload(payload: OverlayPayload): void {
    const view = buildOverlayViewState(payload);
    const isIdle = view.phase === "idle";
    if (isIdle || !view.active) {
      rememberedScreenshot = null;
      flashTimer.stop();
      // The page doesn't see the pointer leave a window that lets clicks through.
      update({ optionFlash: null, pointerOverPill: view.idleHovered });
    } else {
      flashScreenshotChange(view);
    }
    if (isIdle) lastIdleView = view;
    else idleHint.cancel();
    // No release reaches a pill that vanishes in the user's hand.
    if (!view.active) gestures.endAll("pointer-cancel");
    if (startAck.isOutdated(view.phase)) return;

    const signature = getSignature(view);
    if (signature !== receivedSignature) {
      receivedSignature = signature;
      const { sequence, phase, mode } = payload;
      const normalized = describeView(view);
      logDiagnostic("received-indicator-state", { payload: { sequence, phase, mode }, normalized });
    }
    showView(view);
  }

  /** Draws the start at once; the engine confirms it, or the mini bar comes back. */
  async function startTranscription(view: OverlayViewState): Promise<void> {
    idleHint.cancel();
    startAck.begin();
    showView({
      ...state.view,
      active: true,
      phase: "starting",
      mode: "transcription",
      latched: true,
      statusText: "Starting...",
      processing: false,
      disabled: false,
    });
    if (!(await dispatchOverlayAction(view, "start_transcription"))) startAck.fail();
  }

  function runAction(descriptor: OverlayActionDescriptor, view: OverlayViewState): void {
    const { type } = descriptor;
    const nowMs = performance.now();
    // Each appears under a pointer that has clicked the one before it, and may click once more.
    if (type === "start_transcription" && nowMs - toastGoneAtMs < DOUBLE_CLICK_MS) return;
    if (view.mode === "toast" && nowMs - endedAtMs < DOUBLE_CLICK_MS) return;
    if (type === "stop" || type === "cancel") endedAtMs = nowMs;
    if (type === "start_transcription") void startTranscription(view);
    else void dispatchControl(descriptor, view);
  }

  /** Called once the current view stands in the page, before the browser has painted it. */
  function acknowledgeView(view: OverlayViewState): void {
    hiddenPaintTimer.stop();
    const { generation, sequence } = view;
    if (sequence === 0) return;
    const report = () => bridge().overlayReportPaint({ generation, sequence });
    if (!view.active) {
      hiddenPaintTimer.start(() => {
        logDiagnostic("report-paint-delayed", { normalized: describeView(view) });
        report();
      }, HIDDEN_PAINT_DELAY_MS);
      return;
    }
    scheduleTwoFramePaintAck(() => {
      const signature = getSignature(view);
      if (signature !== paintedSignature) {
        paintedSignature = signature;
        logDiagnostic("report-paint", { normalized: describeView(view) });
      }
      report();
    });
  }

  /** The page speaks up only after it listens, since the answer is its first state. */
  function connect(rootElement: HTMLElement): () => void {
    root = rootElement;
    let isTornDown = false;
    const api = bridge();
    const { onOverlayStyle, overlayGetStyle }: Partial<PageBridge> = api;
    const applyStyle = (style: object | null | undefined) => {
      if (!isTornDown) applyOverlayStyle(rootElement, style ?? {});
    };

    region = watchInteractionRegion(rootElement, () => state.dragging || state.resizing);
    const stops = [
      region.stop,
      api.onOverlayWaveformLevel((payload) => waveform.setLevel(payload.level)),
      gestures.watchWindow(),
    ];
    applyOverlaySize(rootElement, createOverlaySizeForScale(1));
    stops.push(api.onIndicatorState(handleIndicatorStatePayload));
    api.overlayRendererReady();
    if (onOverlayStyle) stops.push(onOverlayStyle(applyStyle));
    // Without a reply the pill keeps its size until the next style event.
    overlayGetStyle?.().then(applyStyle, () => {});

    return () => {
      isTornDown = true;
      for (const stop of stops) stop();
      for (const timer of [holdTimer, revealTimer, flashTimer, hiddenPaintTimer]) timer.stop();
      startAck.stop();
      idleHint.cancel();
      waveform.stop();
    };
  }

  return {
    getState: () => state,
    subscribe(listener: () => void): () => void {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
    connect,
    acknowledgeView,
    waveform,
    gestures,
    handlePillEnter: () => update({ pointerOverPill: true }),
    handlePillLeave: () => update({ pointerOverPill: false }),
    handleIdleRailEnter(): void {
      reportHover("idle_hover", true);
      update({ idleLineExpanded: true });
      idleHint.schedule();
    },
    handleIdleRailLeave(): void {
      if (!gestures.mayIdleRailCollapse()) return;
      idleHint.cancel();
      reportHover("idle_hover", false);
      update({ idleLineExpanded: false });
    },
  };
}
