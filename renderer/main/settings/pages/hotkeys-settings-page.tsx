import { useEffect } from "react";
import { SettingsCard } from "../../layout/settings-card.tsx";
import { SettingsRow } from "../../layout/settings-row.tsx";
import { StatusLine } from "../../layout/status-line.tsx";
import { HintText } from "../../layout/texts.tsx";
import { deriveHotkeys } from "../../state/derived-hotkeys.ts";
import { readKeysFor, stopHotkeyRecording, toggleHotkeyRecording } from "../hotkey-recording.ts";
import { ResettablePage, type ResettablePageProps } from "../resettable-page.tsx";
import { useSettingsUiStore } from "../settings-ui-store.ts";
import { ShortcutField } from "../shortcut-field.tsx";
import { useSettingsSection } from "../use-settings-section.ts";

const EXTRA_KEY = { prompt: "Press key...", subject: "extra key" };

export function HotkeysSettingsPage(page: ResettablePageProps) {
  const { draft, status } = useSettingsSection("hotkeys");
  const target = useSettingsUiStore((store) => store.hotkeyRecordingTarget);
  const hotkeys = deriveHotkeys(draft);
  useEffect(() => (target ? readKeysFor(target) : undefined), [target]);
  useEffect(() => {
    if (!page.isActive) stopHotkeyRecording();
  }, [page.isActive]);

  return (
    <ResettablePage
      {...page}
      id="hotkeys"
      title="Hotkeys"
      description="Choose the base shortcut and the extra keys for hands-free modes"
    >
      <SettingsCard
        title="Assistant gesture"
        description="Hold the base shortcut, then press one extra key to lock Dictation or Copilot"
      >
        <SettingsRow
          title="Push to talk"
          description="Hold to dictate"
          control={
            <ShortcutField
              shortcut={hotkeys.baseAssistantHotkey}
              isRecording={target === "baseAssistant"}
              prompt="Press keys..."
              subject="shortcut"
              onEdit={() => toggleHotkeyRecording("baseAssistant")}
            />
          }
        >
          <HintText>Tip: Press the hotkey twice to activate hands-free Dictation.</HintText>
        </SettingsRow>
        <SettingsRow
          title="Hands-free Dictation"
          description="While holding the base shortcut, press this extra key to lock Dictation"
          control={
            <ShortcutField
              {...EXTRA_KEY}
              shortcut={hotkeys.dictationLatchHotkey}
              isRecording={target === "dictationLatch"}
              onEdit={() => toggleHotkeyRecording("dictationLatch")}
            />
          }
        />
        <SettingsRow
          title="Hands-free Copilot"
          description="While holding the base shortcut, press this extra key to lock Copilot"
          control={
            <ShortcutField
              {...EXTRA_KEY}
              shortcut={hotkeys.copilotLatchHotkey}
              isRecording={target === "copilotLatch"}
              onEdit={() => toggleHotkeyRecording("copilotLatch")}
            />
          }
        />
        <StatusLine {...status} />
      </SettingsCard>
    </ResettablePage>
  );
}
