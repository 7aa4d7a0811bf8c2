import { canSeeFrontWindow } from "../../../../src/shared/copilot/window-sight.ts";
import { SettingsCard } from "../../layout/settings-card.tsx";
import { ResettablePage, type ResettablePageProps } from "../resettable-page.tsx";
import { SwitchRow } from "../switch-row.tsx";
import { useSettingsSection } from "../use-settings-section.ts";

export function CopilotModeSettingsPage(page: ResettablePageProps) {
  const { draft, change } = useSettingsSection("copilot");
  const canCapture = canSeeFrontWindow();
  return (
    <ResettablePage
      {...page}
      id="copilot"
      title="Copilot"
      description="Choose how Copilot starts. Selected text is included only when it can be tied to the active source window."
    >
      <SettingsCard title="Default context">
        <SwitchRow
          title="Include screenshot by default"
          description={
            canCapture
              ? "Capture the active window automatically when you start Copilot"
              : "Available on Windows and macOS only."
          }
          checked={canCapture && draft.includeScreenshot}
          disabled={!canCapture}
          onChange={(includeScreenshot) => change({ includeScreenshot })}
        />
        <SwitchRow
          title="Open Copilot chat by default on hotkey"
          description="Open Copilot Chat immediately when you press the Copilot hotkey and keep listening while you speak"
          checked={draft.openChatByDefaultOnHotkey}
          onChange={(openChatByDefaultOnHotkey) => change({ openChatByDefaultOnHotkey })}
        />
      </SettingsCard>
    </ResettablePage>
  );
}
