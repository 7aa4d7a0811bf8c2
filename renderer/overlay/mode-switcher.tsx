import "./mode-switcher.css";
import { Bot, Mic } from "lucide-react";

interface OverlayModeSwitcherProps {
  mode: "transcription" | "copilot";
  copilotAvailable: boolean;
  copilotUnavailableReason: string;
  isVisible: boolean;
}

export function OverlayModeSwitcher({
  mode,
  copilotAvailable,
  copilotUnavailableReason,
  isVisible,
}: OverlayModeSwitcherProps) {
  const isCopilot = mode === "copilot";
  const copilotHint = copilotAvailable ? "Switch to Copilot" : copilotUnavailableReason;
  const tabIndex = isVisible ? 0 : -1;
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset brings its own borders and minimum width
    <div
      className="overlay-mode-switcher"
      role="group"
      aria-label="Switch recording mode"
      aria-hidden={!isVisible}
      data-visible={isVisible}
    >
      <button
        type="button"
        data-overlay-action="switch_mode"
        data-overlay-target-mode="transcription"
        aria-label="Switch to dictation"
        aria-pressed={!isCopilot}
        title={isCopilot ? "Switch to dictation" : "Dictation active"}
        tabIndex={tabIndex}
        disabled={!isVisible}
      >
        <Mic />
      </button>
      <button
        type="button"
        data-overlay-action="switch_mode"
        data-overlay-target-mode="copilot"
        aria-label="Switch to Copilot"
        aria-pressed={isCopilot}
        title={isCopilot ? "Copilot active" : copilotHint}
        tabIndex={tabIndex}
        disabled={!(isVisible && copilotAvailable)}
      >
        <Bot />
      </button>
    </div>
  );
}
