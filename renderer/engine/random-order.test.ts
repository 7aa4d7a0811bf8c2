import { afterEach, expect, test, vi } from "vitest";
import { createNativeHotkeyRegistrar } from "../../src/main/hotkeys/native-hotkey-registrar.ts";
import { ScriptedKeyListener } from "../../src/main/hotkeys/scripted-key-listener.fixture.ts";
import { signedOutAuthState } from "../../src/shared/cloud/account.ts";
import type { RuntimeToastRequest } from "../../src/shared/engine/voice-types.ts";
import {
  CLOSED_MESSAGE,
  type HistoryEntryPayload,
} from "../../src/shared/history/history-entry-payload.ts";
import { getIpcDescriptor } from "../../src/shared/ipc/contract.ts";
import type { HotkeyTriggerPayload } from "../../src/shared/native/hotkey-trigger.ts";
import type { DeliveryTarget } from "../../src/shared/native/text-delivery.ts";
import type { OverlayAction } from "../../src/shared/overlay/overlay-action.ts";
import type { IndicatorState } from "../../src/shared/overlay/overlay-session.ts";
import { DEFAULT_CONFIG } from "../../src/shared/settings/config-defaults.ts";
import { untilAborted } from "../../src/shared/until-aborted.ts";
import { createRandom, createScriptedMachine } from "./scripted-machine.fixture.ts";
import { createScriptedService, writeAs } from "./scripted-service.fixture.ts";

// The whole engine page, from its boot on, with the real bridge, and with what makes gestures of
// real keys. Below it and behind the wire stands a script that is slow, refuses and breaks at random.
// Time is the script's too.
//
// Whatever happens in whatever order:
// - texts reach the controller in the order in which they were spoken, and each only once;
// - one that was taken back is never called written, and one that was written never failed;
// - what was understood is written, kept in the history, in a chat, or was given up by its user;
// - nothing is thrown away first and saved afterwards;
// - a sleep or a quit keeps what was said, and a quit ends in time;
// - whoever presses is heard, and nothing is left running.

type Listener = (event: unknown, payload?: unknown) => void;
const wire = vi.hoisted(() => ({
  listeners: new Map<string, Set<Listener>>(),
  invoke: async (_channel: string, _args: unknown[]): Promise<unknown> => undefined,
  send: (_channel: string, _args: unknown[]): void => {},
  sendHotkey: (_trigger: HotkeyTriggerPayload): void => {},
}));
vi.mock("../../src/main/hotkeys/hotkey-event-bridge.ts", () => ({
  sendHotkeyTrigger: (trigger: HotkeyTriggerPayload) => {
    wire.sendHotkey(trigger);
    return true;
  },
  reportDeadHotkeys: () => {},
}));
vi.mock("electron", () => ({
  app: {},
  contextBridge: { exposeInMainWorld: vi.stubGlobal },
  ipcRenderer: {
    invoke: (channel: string, ...args: unknown[]) => wire.invoke(channel, args),
    send: (channel: string, ...args: unknown[]) => wire.send(channel, args),
    on: (channel: string, listener: Listener) =>
      wire.listeners.set(channel, (wire.listeners.get(channel) ?? new Set()).add(listener)),
    removeListener: (channel: string, listener: Listener) =>
      wire.listeners.get(channel)?.delete(listener),
  },
}));

// Steps take no time of their own, but a busy machine does.
vi.setConfig({ testTimeout: 120_000 });

const FAKED = [
  "setTimeout",
  "clearTimeout",
  "setInterval",
  "clearInterval",
  "Date",
  "performance",
] as const;
const SLICE_MS = 50;
const HOTKEY = ["Ctrl", "Meta"];
const KEYSTROKE_MS = 5;
const REPEAT_MS = 300;
/**
 * The controller gives up on its helper programs itself, and on a session that the service doesn't
 * open; the engine counts on its answer.
 */
const CONTROLLER_LIMIT_MS = 150_000;
const CONTROLLER_DELAY_MS = 2000;
/** Before a text is written, its user lets go of all keys. */
const KEYS_HELD_MS = 10_000;
/** Then Tovrin ends, ready or not. */
const QUIT_LIMIT_MS = 4000;
const SAVE_AGAIN_MS = 10_000;
/** Whoever has spoken for less may have touched the key by mistake. */
const LONGEST_SLIP_MS = 1000;
const LONGEST_REQUEST_MS = 400_000;
const STEPS_BETWEEN_CALMS = 250;

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

/** What may happen, and how often compared with the others. */
type Events = Record<string, [weight: number, run: () => unknown]>;

/** Everything that follows from what just happened, without time passing. */
const settle = () => new Promise((resolve) => setImmediate(resolve));

async function pass(durationMs: number, sliceMs = SLICE_MS): Promise<void> {
  for (let passedMs = 0; passedMs < durationMs; passedMs += sliceMs) {
    vi.advanceTimersByTime(sliceMs);
    await settle();
  }
}

async function startEngine(seed: number) {
  const random = createRandom(seed);
  const fails = (once: number) => random(once) === 0 && !isPrompt;
  const waiting: (() => void)[] = [];
  let isPrompt = true;
  const answer = async <Value>(value: () => Value): Promise<Value> => {
    if (!isPrompt && random(3) > 0) await new Promise<void>((resolve) => waiting.push(resolve));
    return value();
  };
  /** The controller itself is never slow for long; only what it asks others for may be. */
  const answerSoon = async <Value>(
    value: () => Value,
    limitMs = CONTROLLER_DELAY_MS,
  ): Promise<Value> => {
    const limit = new Promise<void>((resolve) => setTimeout(resolve, limitMs));
    await Promise.race([answer(() => {}), limit]);
    return value();
  };
  const machine = createScriptedMachine({ answer, fails, random });
  for (const [name, value] of Object.entries(machine.globals)) vi.stubGlobal(name, value);
  vi.stubGlobal("addEventListener", () => {});
  // Reading takes real time, which would change the order from run to run.
  vi.spyOn(Blob.prototype, "arrayBuffer").mockImplementation(async () => new ArrayBuffer(64));
  for (const level of ["info", "warn", "error", "debug"] as const) {
    vi.spyOn(console, level).mockReturnValue();
  }
  const tell = (channel: string, payload?: unknown) => {
    for (const listener of [...(wire.listeners.get(channel) ?? [])]) listener({}, payload);
  };
  const service = createScriptedService({ answer, fails, random }, (event) =>
    tell("realtime-socket-event", event),
  );

  const account = signedOutAuthState();
  const settings = {
    auth: {
      ...account,
      isAuthenticated: true,
      entitlements: {
        ...account.entitlements,
        cloudAccess: true,
        copilotAccess: true,
        historyAccess: true,
      },
    },
    config: DEFAULT_CONFIG,
    isRewriteOn: false,
  };
  /** Every request, in the order of its press. */
  const spoken: string[] = [];
  /** Every text that reached the controller, in that order. */
  const handedOver: string[] = [];
  const written = new Set<string>();
  const takenBack = new Set<string>();
  const saved: HistoryEntryPayload[] = [];
  const thrownAway = new Set<string>();
  const faults: string[] = [];
  vi.stubGlobal("reportError", (fault: Error) => faults.push(String(fault.stack)));
  const encoders = new Set<string>();
  let loweredVolumes = 0;
  let shownPhase = "";
  let isReadyToQuit = false;
  let handledTrigger = 0;
  const canceled = new Set<string>();
  /** By a sleep or a quit: whoever spoke will look for their words. */
  const interrupted = new Set<string>();
  /** What the controller keeps of each request until it is saved or thrown away. */
  const drafts = new Set<string>();
  const inChat = new Set<string>();
  /** What a notice with Retry tells of. */
  let unwritten: string[] = [];

  function noteSpoken(): void {
    // One may have begun and been let go of since the last look.
    for (const { requestId } of [...getUnfinishedRecordings(), state.recording]) {
      if (requestId && !spoken.includes(requestId)) spoken.push(requestId);
    }
  }
  const cancels = new Map<string, AbortController>();
  let lastPaste: Promise<unknown> = Promise.resolve();
  /** One at a time, as the controller does, and what is being pasted already can't be taken back. */
  function paste(text: string, { requestId = "" }: DeliveryTarget) {
    const isRetried = requestId.startsWith("retry-");
    if (isRetried && getUnfinishedRecordings().length === 0) faults.push("nobody retries this");
    if (canceled.has(requestId)) faults.push(`${requestId} is handed over after its cancel`);
    if (handedOver.includes(requestId)) faults.push(`${requestId} is handed over twice`);
    noteSpoken();
    const later = spoken.slice(spoken.indexOf(requestId) + 1);
    if (!isRetried && handedOver.some((known) => later.includes(known))) {
      faults.push(`${requestId} is handed over after what was said later`);
    }
    handedOver.push(requestId);
    const cancel = new AbortController();
    cancels.set(requestId, cancel);
    const turn = Promise.all([lastPaste, answerSoon(() => {}, KEYS_HELD_MS)]);
    async function write() {
      try {
        await untilAborted(turn, cancel.signal, () => new Error("Nobody wants it any more."));
      } catch (failure) {
        takenBack.add(requestId);
        throw failure;
      }
      return answerSoon(() => {
        if (fails(15)) throw new Error("No window takes text.");
        written.add(requestId);
        return { success: true, channel: "paste", insertedText: text, traceDetails: [] };
      });
    }
    const pasting = write();
    lastPaste = Promise.allSettled([lastPaste, pasting]);
    return pasting;
  }
  function checkStatus({ errorMessage, requestId, status }: HistoryEntryPayload): void {
    const isFailure = status === "error";
    // A quit doesn't wait for a program that hangs, and that may take the text in the end.
    const isKnown = errorMessage !== CLOSED_MESSAGE;
    if (isFailure && isKnown && written.has(requestId ?? ""))
      faults.push(`${requestId} was written, and is said to have failed: ${errorMessage}`);
    if (!isFailure && takenBack.has(requestId ?? ""))
      faults.push(`${requestId} was taken back, and is called written`);
  }
  function save(entry: HistoryEntryPayload) {
    const { errorMessage, finalText, mode, originalText, requestId, status } = entry;
    if (saved.some((known) => known.requestId === requestId)) {
      faults.push(`${requestId} ended twice`);
    }
    const wrongTask = mode === "transcription" ? "dictation" : "transcription";
    // A question for the chat goes there as it was said.
    const isWriting = status === "success" && mode !== "copilot";
    if (isWriting && finalText === writeAs(wrongTask, requestId ?? "")) {
      faults.push(`${requestId} was answered as another task than ${mode}`);
    }
    // A question without an answer is kept, but not written.
    const kept = mode === "copilot" ? originalText : finalText;
    const isLost = status === "error" && !kept && errorMessage !== "Recording canceled.";
    if (isLost && service.understood.has(requestId ?? "")) faults.push("understood words are lost");
    if (thrownAway.has(requestId ?? "")) faults.push(`${requestId} was thrown away, and is saved`);
    checkStatus(entry);
    // The controller keeps its words until the next try.
    if (fails(12)) return { success: false, error: "The database is locked." };
    saved.push(entry);
    drafts.delete(requestId ?? "");
    return { success: true, id: saved.length };
  }
  /** Whether somebody misses it once it is thrown away. */
  function isWanted(requestId: string): boolean {
    if (inChat.has(requestId)) return false;
    const isUnderstood = service.understood.has(requestId);
    if (!interrupted.has(requestId)) return isUnderstood && !canceled.has(requestId);
    // Until then there is only the sound, where that is kept.
    return isUnderstood || settings.config.app.privacy.persistAudio;
  }
  const listFailed = () =>
    saved.flatMap(({ audio, mode, requestId, status }, index) => {
      const audioSizeBytes = audio?.bytes.length ?? 0;
      return status === "error" ? { id: index + 1, requestId, mode, status, audioSizeBytes } : [];
    });
  const readEntry = (id: number) => {
    const { audio = null, ...entry } = saved[id - 1] ?? {};
    return { ...entry, id, audioBytes: audio?.bytes ?? null, audioMimeType: audio?.mimeType };
  };
  const mostly = () => answer(() => ({ success: !fails(15), queuedAudioMs: random(3000) }));

  const requests: Record<string, (...args: never[]) => unknown> = {
    "get-config": () => settings.config,
    "get-runtime-policy": () => ({ cloud: { baseUrl: "https://cloud.test" } }),
    "auth-get-state": () => answerSoon(() => settings.auth),
    "auth-refresh": () => ({ success: false }),
    "auth-refresh-preflight": () => answerSoon(() => ({ success: false })),
    "overlay-get-transcription-improve-enabled": () => answerSoon(() => settings.isRewriteOn),
    "overlay-get-transcription-improve-capability": () =>
      answerSoon(() => ({ available: random(5) > 0, engine: "cloud", reason: "" })),
    "get-active-window-info": () => answerSoon(() => ({ title: "Letter", processName: "letter" })),
    "get-desktop-sources": () => answerSoon(() => []),
    "capture-selected-text": () => answerSoon(() => ({ status: "empty", text: "" })),
    "paste-text": paste,
    "type-text": paste,
    "history-save-entry": save,
    "history-list": () => answerSoon(() => ({ items: listFailed().toReversed() })),
    "history-get": (id: number) => answerSoon(() => ({ item: readEntry(id) })),
    "history-update": (_row: number, entry: HistoryEntryPayload) => {
      checkStatus(entry);
      return answerSoon(() => ({ success: !fails(15), updated: 1 }));
    },
    "show-desktop-notification": ({ action }: RuntimeToastRequest) => {
      if (action?.kind === "retry") unwritten.push(action.requestId ?? "");
    },
    "execution-session-create": service.createSession,
    "ai-audio-run": service.upload,
    "cloud-audio-cancel": service.cancelUpload,
    "get-local-transcription-model-status": () => answerSoon(() => ({ downloaded: !fails(30) })),
    "copilot-chat-open-panel": () => 1,
    "local-realtime-asr-start": mostly,
    "local-realtime-asr-audio": mostly,
    "local-realtime-asr-stop": mostly,
    "local-realtime-asr-cancel": mostly,
    "cloud-opus-start": ({ sessionId }: { sessionId: string }) => {
      encoders.add(sessionId);
      return mostly();
    },
    "cloud-opus-audio": mostly,
    "cloud-opus-finish": ({ sessionId }: { sessionId: string }) => {
      encoders.delete(sessionId);
      return answer(() => ({ success: true, audio: new Uint8Array(8) }));
    },
    "cloud-opus-cancel": ({ sessionId }: { sessionId: string }) => {
      encoders.delete(sessionId);
      return { success: true };
    },
    "system-audio-ducking-playback-activity": () =>
      answerSoon(() => ({ platform: "win32", supported: true, active: true })),
    "system-audio-ducking-acquire": () =>
      answerSoon(() => {
        loweredVolumes += 1;
        return { active: true };
      }),
    "system-audio-ducking-release": () => {
      loweredVolumes = Math.max(0, loweredVolumes - 1);
    },
    "system-audio-ducking-reset": () => {
      loweredVolumes = 0;
    },
  };
  const messages: Record<string, (...args: never[]) => unknown> = {
    "overlay-set-transcription-improve-enabled": (enabled: boolean) => {
      settings.isRewriteOn = enabled;
    },
    "indicator-state": (shown: IndicatorState) => {
      shownPhase = shown.phase;
      handledTrigger = shown.overlay?.handledTrigger ?? handledTrigger;
      hotkeys.handleIndicatorState(shown);
      const { isOver, request } = shown.overlay ?? {};
      if (request && !isOver) drafts.add(request.id);
    },
    "copilot-chat-recording-done": (done: { requestId: string; transcript?: string }) => {
      if (done.transcript) inChat.add(done.requestId);
    },
    "text-delivery-cancel": (requestId: string) => cancels.get(requestId)?.abort(),
    "request-discarded": (requestId: string) => {
      thrownAway.add(requestId);
      drafts.delete(requestId);
      const isSaved = saved.some((known) => known.requestId === requestId);
      if (isSaved || isWanted(requestId)) faults.push(`${requestId} is thrown away`);
    },
    "engine-command-result": ({ id, ok }: { id: string; ok: boolean }) => {
      if (id !== "keepRecordings") return;
      isReadyToQuit = true;
      if (!ok) faults.push("a quit fails");
    },
    "realtime-socket-open": service.open,
    "realtime-socket-send": service.receive,
    "realtime-socket-close": service.close,
  };
  function check(channel: string, args: unknown[]): void {
    if (getIpcDescriptor(channel)?.validate(args)) return;
    faults.push(`${channel} refuses ${JSON.stringify(args)}`);
  }
  wire.listeners.clear();
  wire.invoke = async (channel, args) => {
    check(channel, args);
    const limit = Promise.withResolvers<never>();
    const fail = () => limit.reject(new Error("The helper did not answer."));
    const isUpload = channel === "ai-audio-run";
    const timer = isUpload ? undefined : setTimeout(fail, CONTROLLER_LIMIT_MS);
    const work = Promise.resolve(requests[channel]?.(...(args as never[])) ?? { success: true });
    return Promise.race([work, limit.promise]).finally(() => clearTimeout(timer));
  };
  wire.send = (channel, args) => {
    check(channel, args);
    messages[channel]?.(...(args as never[]));
  };

  wire.sendHotkey = (trigger) => {
    const isStop = trigger.gesture.startsWith("stop-latched-");
    // What the mouse has begun meanwhile ends with the press.
    if (isStop && isPressedToSpeak && !isListening())
      faults.push("whoever wants to speak is taken to have spoken");
    lastSent = { number: trigger.number, atMs: performance.now() };
    tell(trigger.event, trigger);
  };
  const keyListener = new ScriptedKeyListener();
  const hotkeys = createNativeHotkeyRegistrar({
    createKeyListener: () => keyListener as never,
    logger: { info: () => {}, warn: () => {} },
  });
  hotkeys(DEFAULT_CONFIG);

  vi.resetModules();
  await import("../../src/preload/bridge.ts");
  const { startVoiceEngine } = await import("./boot.ts");
  const {
    getAwaitedRecording,
    getUnfinishedRecordings,
    isListening,
    getWrittenRecordings,
    recordingLifecycle,
    state,
  } = await import("./state/runtime-state.ts");
  const { getSpokenMs } = await import("./state/voice-recording.ts");
  const { getActiveVoiceSession } = await import("./session/session-store.ts");
  await startVoiceEngine();
  isPrompt = false;

  let isHeld = false;
  let isPressedToSpeak = false;
  let lastSent = { number: 0, atMs: 0 };
  /** Nobody presses two keys within the same millisecond. */
  function strike(event: "keydown" | "keyup", ...keys: string[]): void {
    for (const key of keys) {
      vi.advanceTimersByTime(KEYSTROKE_MS);
      keyListener.emit(event, { key });
    }
  }
  function holdOrRelease(): void {
    // What the last press has begun may still be on its way.
    const isBeginning =
      shownPhase === "starting" ||
      handledTrigger < lastSent.number ||
      performance.now() - lastSent.atMs < CONTROLLER_DELAY_MS;
    if (!isHeld) isPressedToSpeak = !isListening() && !isBeginning;
    const { number } = lastSent;
    strike(isHeld ? "keyup" : "keydown", ...HOTKEY);
    isHeld = !isHeld;
    if (isHeld && isPressedToSpeak && lastSent.number === number)
      faults.push("a press isn't heard");
  }
  async function latch(key: string): Promise<void> {
    // Sooner, it would be taken for a repeat.
    await pass(REPEAT_MS);
    if (!isHeld) holdOrRelease();
    await settle();
    strike("keydown", key);
    strike("keyup", key);
    await settle();
    holdOrRelease();
  }
  /** It concerns what is being spoken, else the newest text that is still on its way. */
  function noteCancel(): void {
    const isSpoken = recordingLifecycle.isBusy && !recordingLifecycle.isProcessing;
    const recording = isSpoken ? state.recording : getAwaitedRecording();
    if (recording) canceled.add(recording.requestId);
  }
  function act(action: OverlayAction): void {
    if (action.type === "cancel") noteCancel();
    tell("overlay-action", { actionId: crypto.randomUUID(), ...action });
  }
  function retry(): void {
    const requestIds = [...new Set(unwritten)];
    unwritten = [];
    if (requestIds.length === 0) return;
    act({ type: "toast_click", action: { kind: "retry", label: "Retry", requestIds } });
  }
  function noteInterruption(): void {
    const underWay = [...getWrittenRecordings(), ...(state.isRecording ? [state.recording] : [])];
    for (const recording of underWay) {
      // A tap that began nothing is given up by the engine itself.
      const isGivenUp = recording.stopIntent === "cancel";
      const isSaid = getSpokenMs(recording) > LONGEST_SLIP_MS;
      if (isSaid && !isGivenUp) interrupted.add(recording.requestId);
    }
  }
  function suspend(): void {
    noteInterruption();
    noteCancel();
    for (const { requestId } of getWrittenRecordings()) canceled.add(requestId);
    tell("power-event", { type: "suspend" });
  }
  async function quit(): Promise<void> {
    noteInterruption();
    isReadyToQuit = false;
    command("keepRecordings");
    for (let ms = 0; ms < QUIT_LIMIT_MS && !isReadyToQuit; ms += SLICE_MS) {
      if (random(2)) answerAny();
      else service.deliver();
      await settle();
      await pass(SLICE_MS);
    }
    if (!isReadyToQuit) faults.push("a quit takes too long");
  }
  const answerAny = () => waiting.splice(random(waiting.length), 1)[0]?.();
  function command(name: string, ...args: unknown[]): void {
    tell("engine-command", { id: name, name, args });
  }
  function changeSettings(): void {
    const { app, routing } = settings.config;
    const permissionMode = random(2) ? "continuous" : "per_recording";
    const microphone = {
      ...app.microphone,
      permissionMode,
      inputDeviceId: `${random(2)}`,
    } as const;
    const copilot = { ...app.copilot, openChatByDefaultOnHotkey: random(3) === 0 };
    const transcription = {
      ...routing.transcription,
      mode: random(3) ? "cloud" : "local",
    } as const;
    const privacy = { ...app.privacy, persistAudio: random(2) > 0 };
    settings.config = {
      ...settings.config,
      app: { ...app, copilot, microphone, privacy },
      routing: { ...routing, transcription },
    };
    tell("config-state-changed", settings.config);
  }
  const setClock = () => vi.setSystemTime(Date.now() + (random(3) - 1) * 3_600_000);
  function signInOrOut(isAuthenticated: boolean): void {
    settings.auth = { ...settings.auth, isAuthenticated };
    tell("auth-state-changed", settings.auth);
  }
  function hear(type = "partial"): void {
    const { activeVoiceRequestId: requestId } = state;
    const text = `heard ${requestId}`;
    tell("local-realtime-asr-event", { sessionId: `${requestId}:local`, type, text });
  }

  const often: Events = {
    press: [5, () => !isHeld && holdOrRelease()],
    release: [2, () => isHeld && holdOrRelease()],
    hear: [1, () => hear()],
    speak: [2, machine.speak],
    wait: [3, () => pass(random(4000), 100)],
    answer: [8, answerAny],
    deliver: [6, service.deliver],
  };
  const rare: Events = {
    "latch dictation": [2, () => latch("Space")],
    "latch copilot": [2, () => latch("C")],
    "start the key listener anew": [1, () => keyListener.start()],
    "start from the overlay": [1, () => act({ type: "start_transcription" })],
    "start from the panel": [
      1,
      () => act({ type: "start_transcription", source: "copilot-panel" }),
    ],
    "start from the main window": [1, () => command("toggleRecording", "transcription")],
    "ask for a rewrite": [1, () => command("setOverlayImproveWritingEnabled", random(2) > 0)],
    stop: [1, () => act({ type: "stop" })],
    "stop from the panel": [1, () => act({ type: "stop", source: "copilot-panel" })],
    cancel: [2, () => act({ type: "cancel" })],
    retry: [3, retry],
    "open chat": [1, () => act({ type: "open_chat" })],
    "toggle rewrite": [5, () => act({ type: "toggle_improve", source: "overlay-wand" })],
    "switch to copilot": [1, () => act({ type: "switch_mode", targetMode: "copilot" })],
    "switch to dictation": [1, () => act({ type: "switch_mode", targetMode: "transcription" })],
    suspend: [1, suspend],
    quit: [1, quit],
    resume: [1, () => tell("power-event", { type: "resume", wakeRecoveryCompleted: true })],
    "set the clock": [1, setClock],
    "change settings": [2, changeSettings],
    "sign out": [1, () => signInOrOut(false)],
    "sign in": [5, () => signInOrOut(true)],
    "drop a socket": [2, service.drop],
    "break the local speech service": [1, () => hear("error")],
    "unplug the microphone": [1, machine.unplug],
    "change the devices": [1, machine.changeDevices],
    "unplug the loudspeakers": [1, machine.loseOutput],
    "break the recorder": [1, machine.breakRecorder],
  };
  const drawFrom = (events: Events) => {
    const tickets = Object.entries(events).flatMap(([name, [count, run]]) =>
      Array.from({ length: count }, () => ({ name, run })),
    );
    return () => tickets[random(tickets.length)] as (typeof tickets)[number];
  };
  const drawOften = drawFrom(often);
  const drawRare = drawFrom(rare);
  const trail: string[] = [];

  /** What must hold at any moment. */
  function inspect(): string[] {
    const { phase } = recordingLifecycle;
    noteSpoken();
    const isWriting = getUnfinishedRecordings().length > 0;
    const keepsMicrophone = settings.config.app.microphone.permissionMode === "continuous";
    const microphones = machine.liveMicrophones();
    if (phase === "idle") {
      if (microphones > (keepsMicrophone ? 1 : 0)) faults.push("a microphone is open while idle");
      if (machine.capturing() > 0 && !isWriting) faults.push("something records without an owner");
      if (state.recording.mediaRecorder) faults.push("a recorder is left behind");
      if (getActiveVoiceSession()) faults.push("a voice session is left behind");
    }
    if (phase === "recording") {
      if (!state.recording.mediaRecorder || !getActiveVoiceSession())
        faults.push("nobody owns the recording");
      const isStopping =
        state.recording.pendingStopRequestedAtMs !== null || state.recording.captureFailure;
      if (microphones === 0 && !isStopping) faults.push("nobody says that the microphone is gone");
      if (microphones > 1) faults.push("two microphones are open");
    }
    return faults;
  }

  async function answerEverything(): Promise<void> {
    isPrompt = true;
    for (let round = 0; round < 10; round += 1) {
      for (const resolve of waiting.splice(0)) resolve();
      while (service.deliver()) await settle();
      await pass(SLICE_MS);
    }
  }

  /** Whatever was begun must come to its end once the user wants it to, even if nobody answers. */
  async function calmDown(): Promise<string[]> {
    if (isHeld) holdOrRelease();
    const isAnswered = random(2) === 0;
    trail.push(isAnswered ? "everything is answered" : "nobody answers any more");
    if (isAnswered) await answerEverything();
    // A press that still waited for its turn may begin something after the first stop.
    for (let stops = 0; stops < 5; stops += 1) {
      act({ type: "stop" });
      await pass(LONGEST_REQUEST_MS / 5, 500);
    }
    // Their texts are pasted one after the other, each when a silent recogniser was given up.
    const isAnyLeft = () => recordingLifecycle.isBusy || getUnfinishedRecordings().length > 0;
    let waitMs = (getUnfinishedRecordings().length + 1) * LONGEST_REQUEST_MS;
    for (; isAnyLeft() && waitMs > 0; waitMs -= 500) await pass(500, 500);
    const { phase } = recordingLifecycle;
    if (phase !== "idle") faults.push(`still ${phase} long after a stop`);
    if (getUnfinishedRecordings().length > 0) faults.push("a text is never finished");
    await answerEverything();
    // What the history didn't take is given to it again.
    await pass(SAVE_AGAIN_MS, 500);
    if (machine.openPorts() > 0) faults.push("the memory of a recording is never freed");
    if (machine.runningGraphs() > 0) faults.push("an audio graph is left running");
    if (service.openSockets() > 0) faults.push("a socket is left open");
    if (encoders.size > 0) faults.push("an encoder is left running");
    if (shownPhase !== "idle") faults.push(`the pill still shows "${shownPhase}"`);
    if (loweredVolumes > 0) faults.push("other programs stay quiet");
    if (drafts.size > 0) faults.push(`nobody says what is to become of ${[...drafts]}`);
    return inspect();
  }

  /** An engine that has broken down may look as idle as any other. */
  async function dictateOnce(): Promise<string[]> {
    signInOrOut(true);
    holdOrRelease();
    await pass(2000);
    setClock();
    hear();
    machine.loseOutput();
    await settle();
    if (!machine.isHearing()) faults.push("without its loudspeakers the computer is deaf");
    machine.speak();
    noteSpoken();
    const { requestId } = state.recording;
    holdOrRelease();
    await pass(500);
    await answerEverything();
    if (!written.has(requestId)) faults.push("nothing can be dictated any more");
    isPrompt = false;
    return inspect();
  }

  return {
    async step() {
      const { name, run } = random(6) ? drawOften() : drawRare();
      trail.push(`${recordingLifecycle.phase}: ${name}`);
      await run();
      await settle();
      return inspect();
    },
    trail: () => trail.slice(-30).join("\n"),
    async calmDown() {
      await calmDown();
      return dictateOnce();
    },
  };
}

async function storm(seed: number, steps: number): Promise<void> {
  vi.useFakeTimers({ toFake: [...FAKED], now: Date.UTC(2030, 0) });
  const engine = await startEngine(seed);
  for (let step = 1; step <= steps; step += 1) {
    const faults = step % STEPS_BETWEEN_CALMS ? await engine.step() : await engine.calmDown();
    expect(faults, `seed ${seed}, step ${step}, after\n${engine.trail()}\n`).toEqual([]);
  }
}

// The same orders for everybody, so that they fail only for whoever broke something. Changes to the
// engine deserve others too: `STORM_SEED=$RANDOM npm run unit -- random-order`.
const ownSeed = Number(process.env.STORM_SEED);
const seeds = ownSeed ? [ownSeed] : Array.from({ length: 20 }, (_, index) => index + 1);
test.each(seeds)("nothing that happens in whatever order breaks the engine (seed %i)", (seed) =>
  storm(seed, 10_000),
);
