import { RefreshCw } from "lucide-react";
import { classNames } from "../../ui/class-names.ts";
import { NativeSelect } from "../../ui/native-select.tsx";
import { IconActionButton } from "../layout/icon-action-button.tsx";
import { SettingsCard } from "../layout/settings-card.tsx";
import { SettingsRow } from "../layout/settings-row.tsx";
import { StatusLine } from "../layout/status-line.tsx";
import { RowTitle } from "../layout/texts.tsx";
import { type Choice, ChoiceRows } from "./choice-rows.tsx";
import { useMicrophoneDevices } from "./microphone-devices.ts";
import type { AppSettingsDraft } from "./sections/app-section.ts";
import { useSettingsSection } from "./use-settings-section.ts";

const SELECT_ID = "app-microphone-input";
const UNAVAILABLE_MESSAGE =
  "Selected microphone is unavailable. Recording will fail until you choose another device.";

const PERMISSION_MODES: readonly Choice<AppSettingsDraft["microphonePermissionMode"]>[] = [
  {
    value: "per_recording",
    title: "Ask every time",
    description:
      "Starts a little slower, but Tovrin only requests microphone access when you record.",
  },
  {
    value: "continuous",
    title: "Keep microphone ready",
    description: "Starts faster, but Tovrin keeps microphone permission ready between recordings.",
  },
];

export function MicrophoneCard() {
  const { draft, change } = useSettingsSection("app");
  const { devices, status, isRefreshing, refresh } = useMicrophoneDevices();
  const selected = draft.microphoneInputDeviceId;
  const isMissing = Boolean(selected && devices && !devices.some(({ id }) => id === selected));
  return (
    <SettingsCard title="Microphone access">
      <SettingsRow
        title={<label htmlFor={SELECT_ID}>Microphone input</label>}
        description="Choose the input device used for Dictation, Copilot, and Meetings."
        control={
          <div className="flex items-center gap-2">
            <NativeSelect
              id={SELECT_ID}
              className="w-72"
              value={selected}
              onChange={({ target }) => change({ microphoneInputDeviceId: target.value })}
            >
              <option value="">System default</option>
              {isMissing && <option value={selected}>Saved microphone (unavailable)</option>}
              {devices?.map(({ id, label }) => (
                <option key={id} value={id}>
                  {label}
                </option>
              ))}
            </NativeSelect>
            <IconActionButton
              aria-label="Refresh microphone devices"
              tooltip="Refresh microphone devices"
              outOfUse={isRefreshing}
              onClick={refresh}
            >
              <RefreshCw className={classNames(isRefreshing && "animate-spin")} />
            </IconActionButton>
          </div>
        }
      >
        <StatusLine
          {...(isMissing && !status.message
            ? { message: UNAVAILABLE_MESSAGE, isError: true }
            : status)}
        />
      </SettingsRow>
      <div className="grid gap-3">
        <RowTitle>Quick recording start</RowTitle>
        <ChoiceRows
          name="microphone-permission-mode"
          label="Quick recording start"
          value={draft.microphonePermissionMode}
          choices={PERMISSION_MODES}
          onChange={(microphonePermissionMode) => change({ microphonePermissionMode })}
        />
      </div>
    </SettingsCard>
  );
}
