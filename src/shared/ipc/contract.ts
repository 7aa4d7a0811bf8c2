import type { AccountUsageStats, PublicAuthState } from "../cloud/account.ts";
import type { AppUpdateState } from "../cloud/app-update.ts";
import type {
  CloudFetchRequest,
  ExecutionSession,
  ExecutionSessionRequest,
  ProxiedCloudResponse,
} from "../cloud/protocol.ts";
import type {
  DesktopSource,
  DesktopSourcesOptions,
  DesktopSourceThumbnailRequest,
  DesktopSourceThumbnailResult,
  DesktopSourceType,
} from "../copilot/desktop-sources.ts";
import type {
  CopilotBatchPanelStreamRequest,
  CopilotBatchPanelStreamResult,
  CopilotChatSubmitRequest,
  CopilotTypeResultRequest,
  PanelContextUpdate,
  PanelContextUpdateRequest,
  PanelFocusRequest,
  PanelInitPayload,
  PanelLlmDelta,
  PanelLlmResult,
  PanelSessionRequest,
  PanelTranscriptionDone,
} from "../copilot/panel-messages.ts";
import type {
  CopilotPanelTabsSnapshot,
  CopilotRepositoryEvent,
  CopilotRepositoryRequest,
  CopilotRepositorySnapshot,
} from "../copilot/stored-tabs.ts";
import type {
  EngineCommand,
  EngineCommandOutcome,
  EngineCommandRequest,
  EngineCommandResult,
} from "../engine/engine-commands.ts";
import type { EngineState, EngineStatePatch } from "../engine/engine-state.ts";
import type { PowerEventPayload, RuntimeToastRequest } from "../engine/voice-types.ts";
import type { HistoryEntryPayload } from "../history/history-entry-payload.ts";
import type {
  ActivityKind,
  ActivityRequest,
  ActivityResult,
  HistoryDeleteResult,
  HistoryGetResult,
  HistoryListParams,
  HistoryListResult,
  HistorySaveResult,
  HistoryUpdateResult,
  MeetingDraftDiscardResult,
  MeetingDraftExtension,
  MeetingDraftLatestResult,
  MeetingDraftPayload,
  MeetingDraftSaveResult,
  MeetingEntryPayload,
  MeetingFinalizePayload,
  MeetingFinalizeResult,
  MeetingGetResult,
  MeetingListResult,
} from "../history/history-records.ts";
import type { RecordingSound } from "../history/recording-sound.ts";
import type {
  CloudMeetingAudio,
  CloudMeetingRealtimeEvent,
  CloudMeetingStart,
  CloudMeetingStartRequest,
  CloudMeetingStop,
  MeetingDebugAudio,
  MeetingSettingsForm,
  SavedMeetingSettings,
  SpeakerNamesRequest,
  SpeakerNamesResult,
} from "../meetings/cloud-meeting.ts";
import type { MeetingTranscriptChange } from "../meetings/transcript-change.ts";
import type {
  LocalSpeechAudio,
  LocalSpeechEvent,
  LocalSpeechFigures,
  LocalSpeechQueue,
  LocalSpeechStart,
} from "../models/local-speech.ts";
import type {
  ModelCheckAnswer,
  ModelDownloadAnswer,
  ModelInstallProgress,
  ModelRemovalAnswer,
  ModelStatusAnswer,
} from "../models/model-status.ts";
import type { ActiveWindowInfo } from "../native/active-window-info.ts";
import type { HotkeyTriggerPayload } from "../native/hotkey-trigger.ts";
import type {
  PlatformPermissionKind,
  PlatformPermissionStatus,
} from "../native/platform-permissions.ts";
import type {
  SelectedTextCapture,
  SelectedTextCaptureOptions,
} from "../native/selected-text-capture.ts";
import type {
  SystemAudioDuckingResult,
  SystemAudioPlaybackActivity,
} from "../native/system-audio.ts";
import type {
  DeliveryTarget,
  PasteTextOptions,
  PasteTextResult,
  TypeTextResult,
} from "../native/text-delivery.ts";
import type { OverlayAction } from "../overlay/overlay-action.ts";
import type { OverlayConfig } from "../overlay/overlay-config.ts";
import type { OverlayPayload, OverlayPreviewState } from "../overlay/overlay-payload.ts";
import type { IndicatorState } from "../overlay/overlay-session.ts";
import type { OverlayToastResult } from "../overlay/overlay-toast.ts";
import type {
  AppConfig,
  CleanupRules,
  DeepPartial,
  HotkeySettings,
  SettingsSectionId,
  UserContext,
} from "../settings/app-config.ts";
import type { CleanupRulesForm } from "../settings/cleanup-rules.ts";
import type { RuntimePolicy } from "../settings/runtime-policy.ts";
import type { TranscriptionSettingsForm } from "../settings/transcription-settings-form.ts";
import type { VoiceCapabilitySnapshot } from "../voice-capability/voice-start.ts";
import { bidirectional, event, type IpcDescriptor, invoke, send } from "./descriptor.ts";
import type { OperationResult } from "./operation-result.ts";
import * as to from "./surface-groups.ts";
import type { RendererSurface } from "./surface-pages.ts";
import * as rule from "./validators.ts";

/** A message whose fields belong to a feature that defines them more closely. */
type Fields = Record<string, unknown>;
type WithConfig = { config: AppConfig };

/**
 * The whole contract between the controller and its pages. A name that is not here cannot be used;
 * a row says who may use it, what passes, and, as types, what it takes and answers.
 */
export const IPC_CONTRACT = Object.freeze({
  // Start-up, settings and runtime policy
  "get-config": invoke<[], AppConfig>(to.mainEngine, rule.noArgs),
  "main-renderer-mounted": send<[]>(to.main, rule.noArgs),
  "startup-renderer-milestone": send<[{ stage: string; rendererElapsedMs: number }]>(
    to.main,
    rule.requiredRecord,
  ),
  "analytics-track": send<[name: string, properties?: Record<string, string | number | boolean>]>(
    to.main,
    rule.isAnalyticsTrackRequest,
  ),
  "config-state-changed": event<AppConfig>(to.mainEngine),
  "get-runtime-policy": invoke<[], RuntimePolicy>(to.mainEngine, rule.noArgs),
  "save-user-context": invoke<[Partial<UserContext>], OperationResult<WithConfig>>(
    to.main,
    rule.requiredRecord,
  ),
  "reset-settings-section": invoke<[SettingsSectionId], OperationResult<WithConfig>>(
    to.main,
    rule.requiredText,
  ),
  "reset-all-settings": invoke<[], OperationResult<WithConfig>>(to.main, rule.noArgs),
  "get-cleanup-rules": invoke<[], CleanupRules>(to.mainEngine, rule.noArgs),
  "save-config": invoke<[DeepPartial<AppConfig>], OperationResult<WithConfig>>(
    to.main,
    rule.requiredRecord,
  ),
  "save-hotkeys": invoke<[Partial<HotkeySettings>], OperationResult<HotkeySettings & WithConfig>>(
    to.main,
    rule.requiredRecord,
  ),
  "hotkeys-capture-mode": invoke<[boolean], OperationResult>(to.main, rule.requiredBoolean),
  "save-cleanup-rules": invoke<
    [CleanupRulesForm],
    OperationResult<{ rules: CleanupRules; vocabularyHints: string[] } & WithConfig>
  >(to.main, rule.requiredRecord),
  "save-audio-transcription-settings": invoke<
    [TranscriptionSettingsForm],
    OperationResult<WithConfig>
  >(to.main, rule.requiredRecord),

  // Account and voice capability
  "auth-get-state": invoke<[], PublicAuthState>(to.mainEngine, rule.noArgs),
  "auth-sign-in": invoke<[], OperationResult<{ authState: PublicAuthState } & WithConfig>>(
    to.main,
    rule.noArgs,
  ),
  "auth-refresh": invoke<[], OperationResult<{ authState: PublicAuthState } & WithConfig>>(
    to.mainEngine,
    rule.noArgs,
  ),
  "account-get": invoke<[], OperationResult<{ authState: PublicAuthState }>>(
    to.mainEngine,
    rule.noArgs,
  ),
  "account-stats-get": invoke<[], OperationResult<{ stats: AccountUsageStats }>>(
    to.main,
    rule.noArgs,
  ),
  "auth-refresh-preflight": invoke<[], OperationResult<{ authState: PublicAuthState }>>(
    to.mainEngine,
    rule.noArgs,
  ),
  "auth-ensure-fresh": invoke<
    [{ maxWaitMs?: number; minRemainingMs?: number }?],
    OperationResult<{
      authState: PublicAuthState;
      waitedMs: number;
      refreshStarted: boolean;
      refreshInFlight: boolean;
    }>
  >(to.mainEngine, rule.optionalRecord),
  "auth-sign-out": invoke<[], OperationResult<{ authState: PublicAuthState }>>(
    to.main,
    rule.noArgs,
  ),
  "auth-state-changed": event<PublicAuthState>(to.mainEngine),
  "voice-capability-get": invoke<[], VoiceCapabilitySnapshot>(to.main, rule.noArgs),
  "voice-capability-state": event<VoiceCapabilitySnapshot>(to.main),

  // Cloud voice requests
  "execution-session-create": invoke<[ExecutionSessionRequest], ExecutionSession>(
    to.engine,
    rule.isExecutionSessionRequest,
  ),
  "voice-latency-report": invoke<[CloudFetchRequest], ProxiedCloudResponse>(
    to.engine,
    rule.isCloudFetchRequest,
  ),
  "ai-audio-run": invoke<[CloudFetchRequest], ProxiedCloudResponse>(
    to.engine,
    rule.isCloudFetchRequest,
  ),
  "cloud-audio-cancel": invoke<[requestId: string], { success: boolean }>(
    to.engine,
    rule.requiredText,
  ),
  "cloud-opus-start": invoke<[{ sessionId: string; sampleRate: number }], { success: boolean }>(
    to.engine,
    rule.isCloudOpusRequest,
  ),
  "cloud-opus-audio": invoke<
    [{ sessionId: string; audio: ArrayBuffer | ArrayBufferView }],
    { success: boolean }
  >(to.engine, rule.isCloudOpusRequest),
  "cloud-opus-finish": invoke<[{ sessionId: string }], { success: boolean; audio?: Uint8Array }>(
    to.engine,
    rule.isCloudOpusRequest,
  ),
  "cloud-opus-cancel": invoke<[{ sessionId: string }], { success: boolean }>(
    to.engine,
    rule.isCloudOpusRequest,
  ),

  // Desktop context, notifications, permissions and text delivery
  "get-active-window-info": invoke<[], ActiveWindowInfo>(to.mainEnginePanel, rule.noArgs),
  "capture-selected-text": invoke<[SelectedTextCaptureOptions?], SelectedTextCapture>(
    to.mainEnginePanel,
    rule.optionalRecord,
  ),
  "get-desktop-sources": invoke<
    [types?: DesktopSourceType[] | DesktopSourcesOptions, options?: DesktopSourcesOptions],
    DesktopSource[]
  >(to.mainEnginePanel),
  "capture-desktop-source-thumbnail": invoke<
    [DesktopSourceThumbnailRequest],
    DesktopSourceThumbnailResult
  >(to.mainEnginePanel, rule.requiredRecord),
  "read-clipboard-text": invoke<[], string>(to.main, rule.noArgs),
  "show-desktop-notification": invoke<[RuntimeToastRequest], OverlayToastResult>(
    to.engine,
    rule.requiredRecord,
  ),
  "platform-permissions-get": invoke<[], PlatformPermissionStatus>(to.main, rule.noArgs),
  "platform-permissions-request": invoke<[PlatformPermissionKind], PlatformPermissionStatus>(
    to.main,
    rule.requiredText,
  ),
  "main-window-set-onboarding-mode": invoke<[boolean], unknown>(to.main, rule.requiredBoolean),
  "system-audio-ducking-acquire": invoke<[], SystemAudioDuckingResult>(to.engine, rule.noArgs),
  "system-audio-ducking-playback-activity": invoke<[], SystemAudioPlaybackActivity>(
    to.engine,
    rule.noArgs,
  ),
  "system-audio-ducking-release": invoke<[], SystemAudioDuckingResult>(to.engine, rule.noArgs),
  "system-audio-ducking-reset": invoke<[], void>(to.engine, rule.noArgs),
  "write-clipboard": invoke<[text: string], { success: boolean }>(
    to.mainEnginePanel,
    rule.isTextToDeliver,
  ),
  "account-open-referral": invoke<[address: string], OperationResult>(to.main, rule.requiredText),
  "privacy-open-link": invoke<[destination: string], OperationResult>(to.main, rule.requiredText),
  "paste-text": invoke<[text: string, options?: PasteTextOptions], PasteTextResult>(
    to.engine,
    rule.isPasteTextRequest,
  ),
  "type-text": invoke<[text: string, options?: DeliveryTarget], TypeTextResult>(
    to.engine,
    rule.isPasteTextRequest,
  ),
  "read-text-target": invoke<[], string>(to.engine, rule.noArgs),
  "text-delivery-cancel": send<[requestId: string]>(to.engine, rule.requiredText),

  // History
  "history-save-entry": invoke<[HistoryEntryPayload], HistorySaveResult>(
    to.engine,
    rule.isHistoryEntryRequest,
  ),
  "recording-sound": send<[RecordingSound]>(to.engine, rule.isRecordingSound),
  "request-discarded": send<[requestId: string]>(to.engine, rule.requiredText),
  "history-update": invoke<[id: number, entry: HistoryEntryPayload], HistoryUpdateResult>(
    to.mainEngine,
    rule.isHistoryUpdateRequest,
  ),
  "history-list": invoke<[HistoryListParams?], HistoryListResult>(
    to.mainEngine,
    rule.optionalRecord,
  ),
  "history-get": invoke<[id: number], HistoryGetResult>(to.mainEngine, rule.requiredNumber),
  "history-delete": invoke<[id: number], HistoryDeleteResult>(to.main, rule.requiredNumber),
  "history-clear": invoke<[], HistoryDeleteResult>(to.main, rule.noArgs),
  "activity-operation": invoke<[ActivityRequest], ActivityResult>(to.main, rule.isActivityRequest),
  "history-changed": event<ActivityKind>(to.main),

  // Overlay and live preview
  "indicator-state": bidirectional<[IndicatorState], OverlayPayload>(
    to.mainEngineOverlay,
    to.overlayPanel,
    rule.isIndicatorStateRequest,
  ),
  "overlay-waveform-level": bidirectional<[{ level: number }], { level: number }>(
    to.engine,
    to.overlay,
    rule.isOverlayWaveformLevelRequest,
  ),
  "overlay-set-transcription-improve-enabled": send<[boolean]>(
    to.mainEngineOverlayPanel,
    rule.requiredBoolean,
  ),
  "overlay-get-transcription-improve-enabled": invoke<[Fields?], boolean>(
    to.mainEngineOverlayPanel,
    rule.optionalRecord,
  ),
  "overlay-get-transcription-improve-capability": invoke<
    [],
    { available: boolean; engine: string; reason: string }
  >(to.mainEngineOverlayPanel, rule.noArgs),
  "overlay-dispatch-action": invoke<
    [OverlayAction],
    { success: boolean; actionId?: string; error?: string }
  >(to.overlayPanel, rule.isOverlayActionRequest),
  "overlay-action": event<OverlayAction>(to.mainEngine, rule.isOverlayActionRequest),
  "overlay-input-health": send<[Fields]>(to.overlay, rule.isOverlayInputHealthRequest),
  "overlay-drag-start": send<[]>(to.overlay, rule.noArgs),
  "overlay-set-position": send<[{ x: number; y: number }]>(
    to.overlay,
    rule.isOverlayPositionRequest,
  ),
  "overlay-drag-end": send<[]>(to.overlay, rule.noArgs),
  "overlay-get-style": invoke<[], OverlayConfig>(to.overlay, rule.noArgs),
  "overlay-set-size": send<[{ size: { width: number; height: number } }]>(
    to.overlay,
    rule.isOverlaySizeRequest,
  ),
  "overlay-resize-end": send<[{ size: { width: number; height: number } }]>(
    to.overlay,
    rule.isOverlaySizeRequest,
  ),
  "overlay-renderer-ready": send<[]>(to.overlay, rule.noArgs),
  "overlay-report-paint": send<[{ generation: number; sequence: number }]>(
    to.overlay,
    rule.isOverlayPaintRequest,
  ),
  "overlay-report-interaction-region": send<
    [{ x: number; y: number; width: number; height: number; capturing?: boolean }]
  >(to.overlay, rule.isOverlayInteractionRegionRequest),
  "overlay-style": event<OverlayConfig>(to.overlay),
  "overlay-preview-state": event<OverlayPreviewState>(to.preview),
  "overlay-preview-set-temporary-mode": send<[{ mode: "compact" | "full" }]>(
    to.preview,
    rule.isOverlayPreviewPresentationRequest,
  ),
  "overlay-preview-report-content-height": send<[{ sequence: number; height: number }]>(
    to.preview,
    rule.isOverlayPreviewContentHeightRequest,
  ),
  "overlay-preview-report-paint": send<[{ generation: number; sequence: number }]>(
    to.preview,
    rule.isOverlayPaintRequest,
  ),

  // Hotkeys, quick cancel and power events
  "toggle-transcription": event<HotkeyTriggerPayload>(to.engine),
  "toggle-copilot": event<HotkeyTriggerPayload>(to.engine),
  "hotkeys-clear-latched-state": send<[reason?: string]>(to.engine, rule.optionalText),
  "hotkeys-set-latched-state": send<[{ mode: string; reason: string }?]>(
    to.engine,
    rule.optionalRecord,
  ),
  "quick-recording-cancel": event<{ reason: string; triggeredAtMs: number }>(to.engine),
  "power-event": event<PowerEventPayload>(to.enginePanel),

  // Copilot panel
  "copilot-chat-open-panel": invoke<[PanelSessionRequest], number | undefined>(
    to.mainEnginePanel,
    rule.isPanelSessionRequest,
  ),
  "copilot-chat-update-panel-context": send<[PanelContextUpdateRequest]>(
    to.mainEngine,
    rule.isPanelSessionRequest,
  ),
  "copilot-chat-recording-done": send<[PanelTranscriptionDone]>(
    to.engine,
    rule.isPanelSessionRequest,
  ),
  "copilot-panel-tabs-load": invoke<[], CopilotPanelTabsSnapshot | null>(to.panel, rule.noArgs),
  "copilot-panel-tabs-save": invoke<[CopilotPanelTabsSnapshot], OperationResult>(
    to.panel,
    rule.isCopilotPanelTabsSnapshotRequest,
  ),
  "copilot-repository-command": invoke<
    [CopilotRepositoryRequest],
    OperationResult<{ snapshot: CopilotRepositorySnapshot }>
  >(to.panel, rule.requiredRecord),
  "copilot-repository-event": event<CopilotRepositoryEvent>(
    to.panel,
    rule.isRichMediaRecordRequest,
  ),
  "panel-ready": send<[]>(to.panel, rule.noArgs),
  "panel-session-applied": send<[{ sessionId: number }]>(to.panel, rule.requiredRecord),
  "panel-new-session": event<PanelInitPayload>(to.panel, rule.isRichMediaRecordRequest),
  "panel-context-update": event<PanelContextUpdate>(to.panel, rule.isRichMediaRecordRequest),
  "panel-focus-input": event<PanelFocusRequest>(to.panel),
  "panel-transcription-done": event<PanelTranscriptionDone>(
    to.panel,
    rule.isRichMediaRecordRequest,
  ),
  "copilot-chat-submit": invoke<[CopilotChatSubmitRequest], OperationResult>(
    to.panel,
    rule.isRichMediaRecordRequest,
  ),
  "copilot-batch-panel-stream": invoke<
    [CopilotBatchPanelStreamRequest],
    CopilotBatchPanelStreamResult
  >(to.engine, rule.isRichMediaRecordRequest),
  "copilot-batch-panel-stream-cancel": invoke<
    [{ operationId: string }],
    { success: boolean; cancelled?: boolean }
  >(to.engine, rule.isCopilotBatchStreamCancelRequest),
  "copilot-chat-panel-stream": send<[PanelLlmDelta]>(to.engine, rule.isPanelLlmDeltaRequest),
  "copilot-chat-panel-result": send<[PanelLlmResult]>(to.engine, rule.isPanelLlmResultRequest),
  "copilot-chat-type-result": send<[CopilotTypeResultRequest]>(
    to.panel,
    rule.isRichMediaRecordRequest,
  ),
  "copilot-chat-close-panel": send<[]>(to.panel, rule.noArgs),
  "copilot-chat-minimize": send<[]>(to.panel, rule.noArgs),
  "copilot-chat-maximize-toggle": send<[]>(to.panel, rule.noArgs),
  "panel-llm-result": event<PanelLlmResult>(to.panel, rule.isRichMediaRecordRequest),
  "panel-llm-delta": event<PanelLlmDelta>(to.panel, rule.isRichMediaRecordRequest),

  // Meetings
  "cloud-meeting-realtime-start": invoke<
    [CloudMeetingStartRequest],
    OperationResult<CloudMeetingStart>
  >(to.engine, rule.isCloudMeetingStartRequest),
  "cloud-meeting-realtime-audio": invoke<[CloudMeetingAudio], OperationResult>(
    to.engine,
    rule.isCloudMeetingAudioRequest,
  ),
  "cloud-meeting-realtime-stop": invoke<[], OperationResult<CloudMeetingStop>>(
    to.engine,
    rule.noArgs,
  ),
  "cloud-meeting-realtime-cancel": invoke<[], OperationResult>(to.engine, rule.noArgs),
  "cloud-meeting-realtime-event": event<CloudMeetingRealtimeEvent>(
    to.engine,
    rule.isMeetingEntryRequest,
  ),
  "meeting-transcript": send<[MeetingTranscriptChange]>(to.engine, rule.isTranscriptChange),
  "meeting-transcript-changed": event<MeetingTranscriptChange>(to.main, rule.isTranscriptChange),
  "meeting-transcript-get": invoke<[], MeetingTranscriptChange>(to.main, rule.noArgs),
  "cleanup-local-text": invoke<
    [{ text: string }],
    OperationResult<{ text: string; diagnostics: Fields }>
  >(to.engine, rule.requiredRecord),
  "infer-speaker-names": invoke<[SpeakerNamesRequest], SpeakerNamesResult>(
    to.engine,
    rule.isMeetingEntryRequest,
  ),
  "meeting-save-entry": invoke<[MeetingEntryPayload], HistorySaveResult>(
    to.main,
    rule.isMeetingEntryRequest,
  ),
  "meeting-draft-save": invoke<[MeetingDraftPayload], MeetingDraftSaveResult>(
    to.engine,
    rule.isMeetingEntryRequest,
  ),
  "meeting-draft-extend": invoke<[MeetingDraftExtension], OperationResult>(
    to.engine,
    rule.isMeetingDraftExtension,
  ),
  "meeting-draft-get-latest": invoke<[], MeetingDraftLatestResult>(to.engine, rule.noArgs),
  "meeting-draft-finalize": invoke<[MeetingFinalizePayload], MeetingFinalizeResult>(
    to.engine,
    rule.isMeetingEntryRequest,
  ),
  "meeting-draft-discard": invoke<[requestId: string], MeetingDraftDiscardResult>(
    to.main,
    rule.requiredText,
  ),
  "meeting-list": invoke<[HistoryListParams?], MeetingListResult>(to.main, rule.optionalRecord),
  "meeting-get": invoke<[id: number], MeetingGetResult>(to.main, rule.requiredNumber),
  "meeting-delete": invoke<[id: number], HistoryDeleteResult>(to.main, rule.requiredNumber),
  "meeting-clear": invoke<[], HistoryDeleteResult>(to.main, rule.noArgs),
  "save-meeting-settings": invoke<
    [MeetingSettingsForm],
    OperationResult<SavedMeetingSettings & WithConfig>
  >(to.main, rule.requiredRecord),
  "save-meeting-capture-mode": invoke<
    [{ captureMode: "both" | "microphone" }],
    OperationResult<{ captureMode: string }>
  >(to.engine, rule.isCaptureModeRequest),
  "save-meeting-identify-speakers": invoke<
    [{ identifySpeakers: boolean }],
    OperationResult<{ identifySpeakers: boolean }>
  >(to.engine, rule.isMeetingIdentifySpeakersRequest),
  "save-meeting-debug-audio": invoke<[MeetingDebugAudio], OperationResult<{ filePath: string }>>(
    to.engine,
    rule.isMeetingDebugAudioRequest,
  ),
  "get-meeting-debug-audio-enabled": invoke<[], { enabled: boolean }>(to.engine, rule.noArgs),

  // Local models and application updates
  "get-local-transcription-model-status": invoke<[modelId: string], ModelStatusAnswer>(
    to.mainEngine,
    rule.requiredText,
  ),
  "check-local-transcription-model": invoke<[modelId: string], ModelCheckAnswer>(
    to.main,
    rule.requiredText,
  ),
  "download-local-transcription-model": invoke<
    [modelId: string, again?: boolean],
    ModelDownloadAnswer
  >(to.main, rule.isModelDownloadRequest),
  "remove-local-transcription-model": invoke<[modelId: string], ModelRemovalAnswer>(
    to.main,
    rule.requiredText,
  ),
  "get-local-cleanup-model-status": invoke<[], ModelStatusAnswer>(to.main, rule.noArgs),
  "check-local-cleanup-model": invoke<[], ModelCheckAnswer>(to.main, rule.noArgs),
  "download-local-cleanup-model": invoke<[again?: boolean], ModelDownloadAnswer>(
    to.main,
    rule.optionalBoolean,
  ),
  "remove-local-cleanup-model": invoke<[], ModelRemovalAnswer>(to.main, rule.noArgs),
  "local-cleanup-download-progress": event<ModelInstallProgress>(to.main),
  "get-local-meeting-model-status": invoke<[], ModelStatusAnswer>(to.main, rule.noArgs),
  "download-local-meeting-model": invoke<[], ModelDownloadAnswer>(to.main, rule.noArgs),
  "app-update-get-state": invoke<[], AppUpdateState>(to.main, rule.noArgs),
  "app-update-check": invoke<[], AppUpdateState>(to.main, rule.noArgs),
  "app-update-install": invoke<[], OperationResult>(to.main, rule.noArgs),
  "app-update-open-release-notes": invoke<[], OperationResult>(to.main, rule.noArgs),
  "local-transcription-model-download-progress": event<ModelInstallProgress>(to.main),
  "meeting-model-download-progress": event<ModelInstallProgress>(to.main),
  "app-update-state-changed": event<AppUpdateState>(to.main),

  // Local speech sessions
  "local-realtime-asr-start": invoke<[LocalSpeechStart], OperationResult>(
    to.engine,
    rule.isRealtimeAsrStartRequest,
  ),
  "local-realtime-asr-audio": invoke<[LocalSpeechAudio], OperationResult<LocalSpeechQueue>>(
    to.engine,
    rule.isLocalRealtimeAsrAudioRequest,
  ),
  "local-realtime-asr-stop": invoke<
    [{ sessionId: string; sequence: number }],
    OperationResult<LocalSpeechFigures>
  >(to.engine, rule.isRealtimeAsrStopRequest),
  "local-realtime-asr-cancel": invoke<[{ sessionId: string }], OperationResult>(
    to.engine,
    rule.isRealtimeAsrSessionRequest,
  ),
  "local-realtime-asr-event": event<LocalSpeechEvent>(to.engine, rule.isMeetingEntryRequest),

  // Realtime sockets
  "realtime-socket-open": send<[{ socketId: string; url: string }]>(
    to.engine,
    rule.isRealtimeSocketOpenRequest,
  ),
  "realtime-socket-send": send<
    [{ socketId: string; data: string | ArrayBuffer | ArrayBufferView }]
  >(to.engine, rule.isRealtimeSocketSendRequest),
  "realtime-socket-close": send<[{ socketId: string; code?: number; reason?: string }]>(
    to.engine,
    rule.isRealtimeSocketCloseRequest,
  ),
  "realtime-socket-event": event<RealtimeSocketEvent>(to.engine, rule.isRichMediaRecordRequest),

  // Engine relay
  "engine-ready": send<[]>(to.engine, rule.noArgs),
  "engine-state": send<[EngineStatePatch]>(to.engine, rule.isEngineStateRecord),
  "engine-state-changed": event<EngineStatePatch>(to.main, rule.isEngineStateRecord),
  "engine-get-state": invoke<[], Partial<EngineState>>(to.main, rule.noArgs),
  "engine-invoke": invoke<[EngineCommandRequest], EngineCommandOutcome>(
    to.main,
    rule.isEngineCommandRecord,
  ),
  "engine-command": event<EngineCommand>(to.engine, rule.isEngineCommandRecord),
  "engine-command-result": send<[EngineCommandResult]>(to.engine, rule.isRichMediaRecordRequest),

  // Surface health
  "renderer-health-check": event<{ requestId: string; label: string }>(to.all),
  "renderer-health-response": send<[RendererHealthSnapshot]>(to.all, rule.requiredRecord),
});

export type RealtimeSocketEvent =
  | { socketId: string; type: "open" | "error" }
  | { socketId: string; type: "message"; data: string | Uint8Array }
  | { socketId: string; type: "close"; code: number; reason: string; wasClean: boolean };

/** A page's answer to a health probe. */
export interface RendererHealthSnapshot {
  requestId: string;
  ok: boolean;
  surface: RendererSurface | "";
  readyState?: string;
  rootChildren?: number;
  error?: string;
}

type Contract = typeof IPC_CONTRACT;
type IpcChannel = keyof Contract;

type Carried<Channel extends IpcChannel> = NonNullable<Contract[Channel]["carries"]>;
type ChannelsCarrying<Shape> = {
  [Channel in IpcChannel]: Carried<Channel> extends Shape ? Channel : never;
}[IpcChannel];

export type InvokeChannelName = ChannelsCarrying<{ reply: unknown }>;
export type SendChannelName = ChannelsCarrying<{ message: readonly unknown[] }>;
export type EventChannelName = ChannelsCarrying<{ payload: unknown }>;

export type RequestOf<Channel extends InvokeChannelName> =
  Carried<Channel> extends { request: infer Args extends readonly unknown[] } ? Args : never;
export type ReplyOf<Channel extends InvokeChannelName> =
  Carried<Channel> extends { reply: infer Reply } ? Reply : never;
export type MessageOf<Channel extends SendChannelName> =
  Carried<Channel> extends { message: infer Args extends readonly unknown[] } ? Args : never;
export type PayloadOf<Channel extends EventChannelName> =
  Carried<Channel> extends { payload: infer Payload } ? Payload : never;

export function getIpcDescriptor(channel: string): IpcDescriptor | undefined {
  return Object.hasOwn(IPC_CONTRACT, channel) ? IPC_CONTRACT[channel as IpcChannel] : undefined;
}
