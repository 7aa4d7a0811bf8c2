import "./pill.css";
import { Camera, MessageSquare, Sparkles, X } from "lucide-react";
import type { ComponentProps, KeyboardEvent, RefCallback } from "react";
import { canSeeFrontWindow } from "../../src/shared/copilot/window-sight.ts";
import type { OverlayAppBadge } from "../../src/shared/overlay/overlay-session.ts";
import { formatShortcutDisplayText } from "../../src/shared/settings/hotkey-grammar.ts";
import { Button } from "../ui/button.tsx";
import { StaticLogoMark } from "../ui/static-logo-mark.tsx";
import type { OverlayPageState } from "./overlay-page.ts";
import { getStatusLine, type OverlayViewState } from "./view-state.ts";

function PillButton(settings: ComponentProps<typeof Button>) {
  return <Button variant="ghost" className="overlay-control" {...settings} />;
}

function ResizeHandle() {
  return (
    <div
      className="overlay-resize-handle"
      data-overlay-resize-handle="true"
      title="Drag to resize mini bar"
    />
  );
}

interface IdleRailProps {
  dictationShortcut: string;
  isExpanded: boolean;
  isHintShown: boolean;
  onEnter: () => void;
  onLeave: () => void;
}

function IdleRail({ dictationShortcut, isExpanded, isHintShown, onEnter, onLeave }: IdleRailProps) {
  const shortcut = formatShortcutDisplayText(dictationShortcut) || "your Dictation shortcut";
  const holdText = `Hold ${shortcut} to dictate`;
  return (
    <div
      className="overlay-idle-rail"
      data-overlay-drag-surface="true"
      onPointerEnter={onEnter}
      onPointerLeave={onLeave}
    >
      <div className="overlay-idle-line" />
      <button
        type="button"
        className="overlay-idle-launcher"
        data-overlay-action="start_transcription"
        aria-label={`Click to start Dictation. ${holdText}.`}
        title={`Click to start Dictation\n${holdText}`}
        tabIndex={isExpanded ? 0 : -1}
      >
        <StaticLogoMark stroke="currentColor" />
      </button>
      {isHintShown && (
        <div className="overlay-badge-line overlay-hint" role="status">
          Click to dictate · Right-click for options
        </div>
      )}
      {/* Outside the rail it would close the bar: the pointer has to leave the rail to reach it. */}
      <ResizeHandle />
    </div>
  );
}

function AppBadge({ badge }: { badge: OverlayAppBadge }) {
  const label = badge.label || "Active app";
  return (
    <div
      className="overlay-app-badge"
      data-overlay-drag-surface="true"
      role="img"
      aria-label={label}
      title={label}
    >
      {badge.iconDataUrl ? (
        <img src={badge.iconDataUrl} alt="" draggable={false} />
      ) : badge.loading ? (
        <span className="overlay-app-spinner" />
      ) : (
        <span className="overlay-app-letter">{badge.letter}</span>
      )}
    </div>
  );
}

function pressWithKeys(event: KeyboardEvent<HTMLElement>): void {
  if (event.key !== "Enter" && event.key !== " ") return;
  event.preventDefault();
  event.currentTarget.click();
}

interface WaveformProps {
  view: OverlayViewState;
  waveCanvasRef: RefCallback<HTMLCanvasElement>;
}

function Waveform({ view, waveCanvasRef }: WaveformProps) {
  const { phase, mode, statusTooltip } = view;
  const isRecording = phase === "recording";
  const opensChat = isRecording && mode === "copilot";
  const status = getStatusLine(view);
  const texts = isRecording
    ? {
        "aria-label": statusTooltip || "Listening",
        title: statusTooltip || "Drag to move mini bar",
      }
    : { "aria-label": statusTooltip || status, title: statusTooltip || status };
  const chatControl = opensChat && {
    role: "button",
    tabIndex: 0,
    "aria-label": "Open Copilot chat with this recording",
    title: "Click to open Copilot chat · drag to move",
    "data-overlay-action": "open_chat",
    "data-overlay-drag-mode": "hybrid",
    onKeyDown: pressWithKeys,
  };
  return (
    <div
      className="overlay-waveform"
      data-overlay-drag-surface="true"
      role={isRecording ? "img" : "status"}
      {...texts}
      {...chatControl}
    >
      <canvas ref={waveCanvasRef} className="overlay-wave-bars" />
      {!isRecording && <span className="overlay-status">{status}</span>}
      {opensChat && <MessageSquare aria-hidden />}
    </div>
  );
}

/** The round buttons of a session; folded away they take no pointer. */
function getControls({ mode, phase, processing, cancelable, ...view }: OverlayViewState) {
  const isMeeting = mode === "meeting";
  const isBusy = processing || phase === "starting";
  const shortcutHint = phase === "recording" ? " (Shortcut: backtick)" : "";
  const [cancelLabel, cancelTitle] = isMeeting
    ? ["Stop and save meeting", "Stop and save meeting"]
    : processing
      ? ["Cancel", "Cancel"]
      : ["Cancel recording", "Cancel and discard recording"];
  const cancel = (
    <PillButton
      data-overlay-action="cancel"
      aria-label={cancelLabel}
      title={cancelTitle}
      disabled={processing && !cancelable}
    >
      <X aria-hidden />
    </PillButton>
  );
  const wand = mode === "transcription" && (
    <PillButton
      data-overlay-action="toggle_improve"
      data-wand="true"
      aria-label="AI rewrite"
      aria-pressed={view.improveWritingEnabled}
      title={`Turn ${view.improveWritingEnabled ? "off" : "on"} AI rewrite${shortcutHint}`}
      disabled={isBusy}
    >
      <Sparkles aria-hidden />
    </PillButton>
  );
  const screenshot = mode === "copilot" && canSeeFrontWindow() && (
    <PillButton
      data-overlay-action="toggle_screenshot"
      aria-label="Include screenshot context"
      aria-pressed={view.includeScreenshot}
      title={`${view.includeScreenshot ? "Exclude" : "Include"} screenshot context`}
      disabled={isBusy}
    >
      <Camera aria-hidden />
    </PillButton>
  );
  const stop = (
    <PillButton
      data-overlay-action="stop"
      aria-label="Stop recording"
      title="Finish recording"
      disabled={processing}
    >
      <span className="overlay-stop-square" />
    </PillButton>
  );
  return { cancel, wand, screenshot, stop };
}

interface OverlayPillViewProps {
  view: OverlayViewState;
  isIdleLineExpanded: boolean;
  isIdleHintShown: boolean;
  optionFlash: OverlayPageState["optionFlash"];
  waveCanvasRef: RefCallback<HTMLCanvasElement>;
  onIdleRailEnter: () => void;
  onIdleRailLeave: () => void;
}

export function OverlayPillView({
  view,
  isIdleLineExpanded,
  isIdleHintShown,
  optionFlash,
  waveCanvasRef,
  onIdleRailEnter,
  onIdleRailLeave,
}: OverlayPillViewProps) {
  const { mode, phase, appBadge } = view;
  const isSession = phase === "starting" || phase === "recording" || phase === "processing";
  const controls = isSession ? getControls(view) : null;
  return (
    <>
      <div className="overlay-pill" data-overlay-drag-surface="true">
        {mode === "idle-line" && (
          <IdleRail
            dictationShortcut={view.dictationShortcut}
            isExpanded={isIdleLineExpanded}
            isHintShown={isIdleHintShown}
            onEnter={onIdleRailEnter}
            onLeave={onIdleRailLeave}
          />
        )}
        {controls?.cancel}
        {controls?.wand}
        {controls?.screenshot}
        {isSession && <Waveform view={view} waveCanvasRef={waveCanvasRef} />}
        {mode === "meeting" && phase === "recording" && (
          <span className="overlay-meeting-timer" data-overlay-drag-surface="true" role="timer">
            {view.meetingTimerText}
          </span>
        )}
        {appBadge && phase === "recording" && mode !== "meeting" && <AppBadge badge={appBadge} />}
        {controls?.stop}
        {mode !== "idle-line" && <ResizeHandle />}
      </div>
      {view.notice && (
        <div className="overlay-badge-line overlay-hint" role="status">
          {view.notice}
        </div>
      )}
      {optionFlash && (
        <div
          key={optionFlash.counter}
          className="overlay-badge-line overlay-option-flash"
          role="status"
        >
          {optionFlash.label}&nbsp;<b>{optionFlash.status}</b>
        </div>
      )}
    </>
  );
}
