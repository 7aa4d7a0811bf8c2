import { useCallback, useEffect, useState } from "react";
import { errorMessage } from "../../../src/shared/errors/error-message.ts";
import { bridge } from "../../../src/shared/ipc/page-bridge.ts";
import type {
  PlatformPermissionKind,
  PlatformPermissionStatus,
} from "../../../src/shared/native/platform-permissions.ts";
import { Button } from "../../ui/button.tsx";
import { SettingsCard } from "../layout/settings-card.tsx";
import { SettingsRow } from "../layout/settings-row.tsx";
import { StatusLine } from "../layout/status-line.tsx";
import { NO_STATUS } from "./settings-ui-store.ts";

interface PermissionRow {
  kind: PlatformPermissionKind;
  title: string;
  description: string;
  action: string;
  isGranted: (permissions: PlatformPermissionStatus) => boolean;
}

const ROWS: readonly PermissionRow[] = [
  {
    kind: "accessibility",
    title: "Accessibility",
    description: "Allows Tovrin to paste dictated text into the focused app.",
    action: "Open",
    isGranted: ({ accessibility }) => accessibility === "granted",
  },
  {
    kind: "input-monitoring",
    title: "Input Monitoring",
    description: "Allows Tovrin to listen for your global recording hotkeys.",
    action: "Open",
    // The system doesn't tell.
    isGranted: () => false,
  },
  {
    kind: "microphone",
    title: "Microphone",
    description: "Allows Tovrin to record Dictation, Copilot, and Meetings audio.",
    action: "Request",
    isGranted: ({ microphone }) => microphone === "granted",
  },
];

function usePlatformPermissions() {
  const [permissions, setPermissions] = useState<PlatformPermissionStatus | null>(null);
  const [status, setStatus] = useState(NO_STATUS);
  const [isBusy, setBusy] = useState(false);

  const ask = useCallback(
    async (request: Promise<PlatformPermissionStatus>, done: string, failed: string) => {
      setBusy(true);
      try {
        setPermissions(await request);
        setStatus({ message: done, isError: false });
      } catch (error) {
        setStatus({ message: `${failed}: ${errorMessage(error)}`, isError: true });
      }
      setBusy(false);
    },
    [],
  );
  const refresh = useCallback(
    () => ask(bridge().getPlatformPermissions(), "", "Unable to check platform permissions"),
    [ask],
  );
  useEffect(() => void refresh(), [refresh]);

  return {
    permissions,
    status,
    isBusy,
    refresh,
    request: (kind: PlatformPermissionKind) =>
      ask(
        bridge().requestPlatformPermission(kind),
        "Permission status updated",
        "Unable to request permission",
      ),
  };
}

export function MacPermissionsCard() {
  const { permissions, status, isBusy, refresh, request } = usePlatformPermissions();
  const summary = [
    `Accessibility: ${permissions?.accessibility ?? "unknown"}`,
    `Input Monitoring: ${permissions?.inputMonitoring ?? "manual"}`,
    `Microphone: ${permissions?.microphone ?? "unknown"}`,
  ].join(" · ");
  return (
    <SettingsCard
      title="macOS permissions"
      description="Required for global hotkeys, text insertion, and microphone capture on macOS"
    >
      {ROWS.map(({ kind, title, description, action, isGranted }) => (
        <SettingsRow
          key={kind}
          title={title}
          description={description}
          control={
            <Button variant="outline" outOfUse={isBusy} onClick={() => request(kind)}>
              {permissions && isGranted(permissions) ? "Granted" : action}
            </Button>
          }
        />
      ))}
      <div className="flex items-center justify-between gap-4">
        <StatusLine message={status.message || summary} isError={status.isError} />
        <Button variant="outline" size="sm" outOfUse={isBusy} onClick={refresh}>
          Refresh
        </Button>
      </div>
    </SettingsCard>
  );
}
