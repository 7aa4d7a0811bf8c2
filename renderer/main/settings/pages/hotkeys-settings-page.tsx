import { type ReactNode, useEffect } from "react";
import { FirstKeyHint } from "../../layout/first-key-hint.tsx";
import { SettingsCard } from "../../layout/settings-card.tsx";
import { SettingsRow } from "../../layout/settings-row.tsx";
import { StatusLine } from "../../layout/status-line.tsx";
import { HintText } from "../../layout/texts.tsx";
import { deriveHotkeys } from "../../state/derived-hotkeys.ts";
import { readKeysFor, stopHotkeyRecording, toggleHotkeyRecording } from "../hotkey-recording.ts";
import { ResettablePage, type ResettablePageProps } from "../resettable-page.tsx";
import { type HotkeyRecordingTarget, NO_STATUS, useSettingsUiStore } from "../settings-ui-store.ts";
import { ShortcutField } from "../shortcut-field.tsx";
import { useSettingsSection } from "../use-settings-section.ts";

interface ShortcutRowProps {
  target: NonNullable<HotkeyRecordingTarget>;
  title: string;
  description: string;
  shortcut: string;
  prompt?: string;
  subject?: string;
  children?: ReactNode;
}

function ShortcutRow({
  target,
  title,
  description,
  shortcut,
  prompt = "Press key...",
  subject = "extra key",
  children,
}: ShortcutRowProps) {
  const { status } = useSettingsSection("hotkeys");
  const isRecording = useSettingsUiStore((store) => store.hotkeyRecordingTarget === target);
  return (
    <SettingsRow
      title={title}
      description={description}
      control={
        <ShortcutField
          title={title}
          shortcut={shortcut}
          isRecording={isRecording}
          prompt={prompt}
          subject={subject}
          onEdit={() => toggleHotkeyRecording(target)}
        />
      }
    >
      <StatusLine {...(status.shortcut === target ? status : NO_STATUS)} />
      {children}
    </SettingsRow>
  );
}

export function HotkeysSettingsPage(page: ResettablePageProps) {
  const { draft, status } = useSettingsSection("hotkeys");
  const target = useSettingsUiStore((store) => store.hotkeyRecordingTarget);
  const hotkeys = deriveHotkeys(draft);
  useEffect(() => (target ? readKeysFor(target) : undefined), [target]);
  // Also when other shortcuts arrive in the middle of it.
  // biome-ignore lint/correctness/useExhaustiveDependencies: they end a recording
  useEffect(() => stopHotkeyRecording, [page.isActive, draft]);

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
        <ShortcutRow
          target="baseAssistant"
          title="Push to talk"
          description="Hold to dictate"
          shortcut={hotkeys.baseAssistantHotkey}
          prompt="Press keys..."
          subject="shortcut"
        >
          <HintText>Tip: Press the hotkey twice to activate hands-free Dictation.</HintText>
          <FirstKeyHint shortcut={hotkeys.baseAssistantHotkey} />
        </ShortcutRow>
        <ShortcutRow
          target="dictationLatch"
          title="Hands-free Dictation"
          description="While holding the base shortcut, press this extra key to lock Dictation"
          shortcut={hotkeys.dictationLatchHotkey}
        />
        <ShortcutRow
          target="copilotLatch"
          title="Hands-free Copilot"
          description="While holding the base shortcut, press this extra key to lock Copilot"
          shortcut={hotkeys.copilotLatchHotkey}
        />
        <StatusLine {...(status.isError && !status.shortcut ? status : NO_STATUS)} />
      </SettingsCard>
    </ResettablePage>
  );
}
