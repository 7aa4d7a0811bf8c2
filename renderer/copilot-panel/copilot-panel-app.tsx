import { useEffect } from "react";
import type { PowerEventPayload } from "../../src/shared/engine/voice-types.ts";
import { shouldRunWakeRecoveryWork } from "../../src/shared/engine/wake-recovery.ts";
import { bridge } from "../../src/shared/ipc/page-bridge.ts";
import { ViewNet } from "../ui/failure-net.tsx";
import { refreshScreenshotSources } from "./context/screenshot-sources.ts";
import { useCopilotConversation } from "./conversation/answers.ts";
import { followIndicator, receiveTranscription } from "./conversation/panel-dictation.ts";
import { focusInputWhenIdle } from "./conversation/question-inputs.ts";
import { CopilotResultView } from "./conversation/result-view.tsx";
import { useForegroundWindowTracker } from "./foreground-tracker.ts";
import { CopilotTabStrip } from "./frame/copilot-tab-strip.tsx";
import { CopilotPanelTitleBar } from "./frame/panel-title-bar.tsx";
import { NoChatView } from "./no-chat-view.tsx";
import { CopilotReviewView } from "./review-view.tsx";
import { useCopilotPanelSessionIntake } from "./session-intake.ts";
import { useCopilotPanelStore } from "./tabs/copilot-panel-store.ts";
import { startTabPersistence } from "./tabs/tab-persistence.ts";

let sawSuspend = false;

/** The windows of before a sleep may be gone. */
function followPower({ type, wakeRecoveryCompleted }: PowerEventPayload): void {
  if (type === "suspend") sawSuspend = true;
  if (!shouldRunWakeRecoveryWork(type, sawSuspend, wakeRecoveryCompleted)) return;
  sawSuspend = false;
  // A panel out of sight looks once it is opened. Some systems ask their user before they tell.
  const isInSight = useCopilotPanelStore.getState().hadSession && !document.hidden;
  if (isInSight) void refreshScreenshotSources();
}

function followSystem(): () => void {
  const stops = [
    bridge().onIndicatorState(followIndicator),
    bridge().onPanelTranscriptionDone(receiveTranscription),
    bridge().onPowerEvent(followPower),
  ];
  return () => {
    for (const stop of stops) stop();
  };
}

export function CopilotPanelApp() {
  const phase = useCopilotPanelStore((panel) => panel.phase);
  const isSubmitting = useCopilotPanelStore((panel) => panel.isSubmitting);
  const tabId = useCopilotPanelStore((panel) => panel.activeTabId);
  useEffect(startTabPersistence, []);
  useEffect(followSystem, []);
  useCopilotConversation();
  // Last of those that listen: it tells the controller that the panel is ready.
  useCopilotPanelSessionIntake();
  useForegroundWindowTracker();
  return (
    <div className="flex h-full flex-col overflow-hidden rounded-xl border bg-background text-foreground">
      <CopilotPanelTitleBar />
      <ViewNet>
        <CopilotTabStrip />
      </ViewNet>
      <main aria-busy={isSubmitting} className="flex min-h-0 flex-1 flex-col">
        <ViewNet shown={tabId} onShownAgain={focusInputWhenIdle}>
          <NoChatView />
          <CopilotReviewView hidden={phase !== "review"} />
          <CopilotResultView hidden={phase !== "result"} />
        </ViewNet>
      </main>
    </div>
  );
}
