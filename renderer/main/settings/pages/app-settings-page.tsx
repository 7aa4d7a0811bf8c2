import { type LucideIcon, Monitor, Moon, Sun } from "lucide-react";
import type { ThemeMode } from "../../../../src/shared/settings/app-config.ts";
import { Button } from "../../../ui/button.tsx";
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
} from "../../../ui/dropdown-menu.tsx";
import { SettingsCard } from "../../layout/settings-card.tsx";
import { SettingsRow } from "../../layout/settings-row.tsx";
import { MacPermissionsCard } from "../mac-permissions-card.tsx";
import { MicrophoneCard } from "../microphone-card.tsx";
import { MiniBarCard } from "../mini-bar-card.tsx";
import { platformFamily } from "../platform-family.ts";
import { ResettablePage, type ResettablePageProps } from "../resettable-page.tsx";
import { SoftwareUpdatesCard } from "../software-updates-card.tsx";
import { SwitchRow } from "../switch-row.tsx";
import { useSettingsSection } from "../use-settings-section.ts";

const THEMES: Record<ThemeMode, { label: string; icon: LucideIcon }> = {
  system: { label: "System", icon: Monitor },
  light: { label: "Light", icon: Sun },
  dark: { label: "Dark", icon: Moon },
};

function ThemeMenu({
  theme,
  onSelect,
}: {
  theme: ThemeMode;
  onSelect: (theme: ThemeMode) => void;
}) {
  const { label, icon: Icon } = THEMES[theme];
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <Button variant="outline" aria-label={`Color theme: ${label}`}>
          <Icon className="size-4" />
          {label}
        </Button>
      </DropdownMenuTrigger>
      <DropdownMenuContent align="end">
        {Object.entries(THEMES).map(([id, { label: name, icon: ItemIcon }]) => (
          <DropdownMenuItem key={id} onSelect={() => onSelect(id as ThemeMode)}>
            <ItemIcon />
            {name}
          </DropdownMenuItem>
        ))}
      </DropdownMenuContent>
    </DropdownMenu>
  );
}

interface AppSettingsPageProps extends ResettablePageProps {
  onReplayTutorial: () => void;
}

export function AppSettingsPage(props: AppSettingsPageProps) {
  const { onReplayTutorial, ...page } = props;
  const { draft, change } = useSettingsSection("app");
  const platform = platformFamily();
  return (
    <ResettablePage
      {...page}
      id="app"
      title="App"
      description="Appearance, mini bar, audio cues, microphone input, and startup behavior."
    >
      <SettingsCard title="Appearance">
        <SettingsRow
          title="Color theme"
          description="Pick the appearance that feels best on this device."
          control={<ThemeMenu theme={draft.theme} onSelect={(theme) => change({ theme })} />}
        />
      </SettingsCard>
      <MiniBarCard />
      <SettingsCard title="Audio cues">
        <SwitchRow
          title="Play a sound when recording starts"
          description="Hear a quick cue the moment recording begins."
          checked={draft.playStartSound}
          onChange={(playStartSound) => change({ playStartSound })}
        />
        <SwitchRow
          title="Play a sound when recording stops"
          description="Hear a quick cue when recording ends."
          checked={draft.playStopSound}
          onChange={(playStopSound) => change({ playStopSound })}
        />
        <SwitchRow
          title="Lower system audio while recording"
          description="Reduce system sound so less audio leaks back into the microphone."
          checked={draft.muteSystemAudioOnHotkeyRecording}
          onChange={(muteSystemAudioOnHotkeyRecording) =>
            change({ muteSystemAudioOnHotkeyRecording })
          }
        />
      </SettingsCard>
      <MicrophoneCard />
      {platform === "mac" && <MacPermissionsCard />}
      {platform === "windows" && (
        <SettingsCard title="Startup">
          <SwitchRow
            title="Launch on startup"
            description="Open Tovrin automatically when you sign in to Windows."
            checked={draft.launchAtLogin}
            onChange={(launchAtLogin) => change({ launchAtLogin })}
          />
          <SwitchRow
            title="Start minimized"
            description="Open quietly in the background when Tovrin launches automatically."
            checked={draft.startMinimized}
            onChange={(startMinimized) => change({ startMinimized })}
          />
        </SettingsCard>
      )}
      <SoftwareUpdatesCard />
      <SettingsCard title="Learning">
        <SettingsRow
          title="Replay onboarding"
          description="Open the post-sign-in walkthrough again to retry Dictation, Copilot, and personalization."
          control={
            <Button variant="outline" onClick={onReplayTutorial}>
              Replay tutorial
            </Button>
          }
        />
      </SettingsCard>
    </ResettablePage>
  );
}
