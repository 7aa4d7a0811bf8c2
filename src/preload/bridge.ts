import { contextBridge, type IpcRendererEvent, ipcRenderer } from "electron";
import { errorMessage } from "../shared/errors/error-message.ts";
import { EVENT_MEMBERS, REQUEST_MEMBERS, SEND_MEMBERS } from "../shared/ipc/bridge-members.ts";
import type { RendererHealthSnapshot } from "../shared/ipc/contract.ts";
import type { PageBridge } from "../shared/ipc/page-bridge.ts";
import type { RendererSurface } from "../shared/ipc/surface-pages.ts";

type Shape = (...args: unknown[]) => unknown[];

const text = (value: unknown): string => (typeof value === "string" ? value : "");
const latchMode = (mode: unknown): string =>
  mode === "dictation" || mode === "copilot" ? mode : "";
const orEmptyRecord: Shape = (value) => [value ?? {}];

/** What travels, for members whose parameters differ from it. All others forward theirs. */
const SHAPES: { readonly [Member in string]?: Shape } = {
  notifyStartupMilestone: (stage, rendererElapsedMs) => [{ stage, rendererElapsedMs }],
  trackAnalyticsEvent: (name, properties) =>
    properties === undefined ? [name] : [name, properties],
  authEnsureFresh: (options = {}) => [options],
  captureSelectedText: (options = {}) => [options],
  getOverlayTranscriptionImproveEnabled: (options = {}) => [options],
  getDesktopSources: (types = ["window"], options = {}) => [types, options],
  pasteText: (value, options = {}) => [value, options],
  typeText: (value, options = {}) => [value, options],
  setMainWindowOnboardingMode: (enabled) => [Boolean(enabled)],
  setOverlayTranscriptionImproveEnabled: (enabled) => [Boolean(enabled)],
  setHotkeysCaptureMode: (active) => [active === true],
  setOverlayWaveformLevel: (level) => [{ level }],
  overlaySetPosition: (x, y) => [{ x, y }],
  overlaySetSize: (size) => [{ size }],
  overlayResizeEnd: (size) => [{ size }],
  overlayPreviewSetTemporaryMode: (mode) => [{ mode }],
  panelSessionApplied: (sessionId) => [{ sessionId }],
  overlayInputHealth: orEmptyRecord,
  overlayReportInteractionRegion: orEmptyRecord,
  overlayPreviewReportContentHeight: orEmptyRecord,
  invokeEngine: (name, args = []) => [{ name, args }],
  clearNativeHotkeyLatchState: (reason) => [text(reason)],
  setNativeHotkeyLatchState: (mode, reason) => [{ mode: latchMode(mode), reason: text(reason) }],
};

const emptyRecord = () => ({});
const nothing = () => null;

/** What a callback gets when an event carries no payload; members not listed get it as it came. */
const EMPTY_PAYLOADS: { readonly [Member in string]?: () => unknown } = {
  onVoiceCapabilityState: emptyRecord,
  onOverlayStyle: emptyRecord,
  onOverlayPreviewState: emptyRecord,
  onEngineCommand: emptyRecord,
  onRealtimeSocketEvent: emptyRecord,
  onEngineStateChanged: emptyRecord,
  onOverlayAction: emptyRecord,
  onQuickRecordingCancel: emptyRecord,
  onPowerEvent: emptyRecord,
  onCopilotRepositoryEvent: emptyRecord,
  onPanelFocusInput: emptyRecord,
  onCloudMeetingRealtimeEvent: emptyRecord,
  onAppUpdateStateChanged: emptyRecord,
  onLocalRealtimeAsrEvent: emptyRecord,
  onOverlayWaveformLevel: () => ({ level: 0 }),
  onToggleTranscription: nothing,
  onToggleCopilot: nothing,
};

function argumentsOf(member: string, count: number, given: unknown[]): unknown[] {
  // A parameter that the page leaves out still travels, so that the controller refuses the call.
  // Surplus ones, the event of a click for example, stay in the page.
  return SHAPES[member]?.(...given) ?? Array.from({ length: count }, (_, index) => given[index]);
}

function membersFrom<Row>(
  table: Readonly<Record<string, Row>>,
  make: (member: string, row: Row) => unknown,
): Record<string, unknown> {
  return Object.fromEntries(
    Object.entries(table).map(([member, row]) => [member, make(member, row)]),
  );
}

const requests = membersFrom(
  REQUEST_MEMBERS,
  (member, [channel, count]) =>
    (...given: unknown[]) =>
      ipcRenderer.invoke(channel, ...argumentsOf(member, count, given)),
);

const sends = membersFrom(SEND_MEMBERS, (member, [channel, count]) => (...given: unknown[]) => {
  ipcRenderer.send(channel, ...argumentsOf(member, count, given));
});

const events = membersFrom(
  EVENT_MEMBERS,
  (member, channel) => (listener: (payload: unknown) => void) => {
    const onEvent = (_event: IpcRendererEvent, payload: unknown): void =>
      listener(payload ?? (EMPTY_PAYLOADS[member] ? EMPTY_PAYLOADS[member]() : payload));
    ipcRenderer.on(channel, onEvent);
    return () => {
      ipcRenderer.removeListener(channel, onEvent);
    };
  },
);

let registeredSurface: RendererSurface | "" = "";

function healthOfPage(requestId: string, label: string): RendererHealthSnapshot {
  const surface = registeredSurface;
  try {
    const rootChildren = document.getElementById("root")?.childElementCount ?? 0;
    const { readyState } = document;
    const isExpected = surface !== "" && (label === "" || label === surface);
    const ok = isExpected && readyState !== "loading" && rootChildren > 0;
    return { requestId, ok, surface, readyState, rootChildren };
  } catch (error) {
    return { requestId, ok: false, surface, error: errorMessage(error) };
  }
}

ipcRenderer.on(
  "renderer-health-check",
  (_event, probe?: { requestId?: string; label?: string }) => {
    const requestId = text(probe?.requestId);
    if (requestId) {
      ipcRenderer.send("renderer-health-response", healthOfPage(requestId, text(probe?.label)));
    }
  },
);

const api = {
  ...requests,
  ...sends,
  ...events,
  platform: process.platform,
  registerRendererHealth: (surface: unknown) => {
    registeredSurface = text(surface) as RendererSurface | "";
  },
  overlayAction: async (action?: unknown) => {
    try {
      return await ipcRenderer.invoke(REQUEST_MEMBERS.overlayAction[0], action ?? {});
    } catch (error) {
      return { success: false, error: errorMessage(error) };
    }
  },
} as unknown as PageBridge;

contextBridge.exposeInMainWorld("api", api);
