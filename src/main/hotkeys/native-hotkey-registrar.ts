import type { HotkeyLatchMode, HotkeyTriggerPayload } from "../../shared/native/hotkey-trigger.ts";
import type { IndicatorState } from "../../shared/overlay/overlay-session.ts";
import type { AppConfig } from "../../shared/settings/app-config.ts";
import { normalizeHotkeyToken } from "../../shared/settings/hotkey-grammar.ts";
import { createBorrowedKeys, type KeyActions } from "./borrowed-keys.ts";
import { createChordPresses } from "./chord-presses.ts";
import { followRecording } from "./followed-recording.ts";
import type { GestureReleaseWait } from "./gesture-release-waits.ts";
import {
  DOUBLE_TAP_LATCH_MS,
  type GestureEvent,
  type GestureSignal,
  type GestureState,
  moveGesture,
} from "./gestures.ts";
import { createHeldKeys, isModifierKey } from "./held-keys.ts";
import { type HotkeyChords, listHotkeyChords, readHotkeyChords } from "./hotkey-chords.ts";
import { reportDeadHotkeys, sendHotkeyTrigger } from "./hotkey-event-bridge.ts";
import {
  createNativeGlobalKeyListener,
  type NativeGlobalKeyListener,
} from "./native-global-key-listener.ts";
import { createOwnPaste } from "./own-paste.ts";

const STUCK_KEY_SWEEP_PERIOD_MS = 1000;
/**
 * Pressed a moment before the hotkey is let go, they would send what is written so far, without what was just
 * said: many programs send with Ctrl+Enter. The second is the number pad's, as the listener names it on X11.
 */
const SENDING_KEYS = ["Enter", "Key-KPEN"];

export type HotkeyRegistrar = {
  (config: AppConfig): void;
  stop(): void;
  /** The latch is the recording's own: this tells of every change to it. */
  handleIndicatorState(state: IndicatorState): void;
  clearLatchedState(reason?: string): void;
  /** An empty mode means no latch. */
  setLatchedState(mode: HotkeyLatchMode | "", reason?: string): void;
  /** After a sleep, in which releases got lost. It ended every recording: who speaks has pressed since. */
  resetInputState(reason?: string): void;
  /** The keys of the hotkeys, and all modifiers: while one is down, no paste is safe. */
  getPressedGestureKeys(): string[];
  /** How long the listener has seen the key held; 0 when it has not. */
  getHeldMs(key: string): number;
  waitForGestureKeysReleased: GestureReleaseWait;
  /** Elsewhere another program presses the keys. */
  watchPaste: ReturnType<typeof createOwnPaste>["watch"];
  /** Takes these keys from the program in front, and gives all others back. */
  borrowKeys(actions: KeyActions): void;
  /** While on, a new shortcut can be recorded without setting off gestures. False: no listener. */
  setCaptureMode(active: boolean): boolean;
};

/** Brings the keys to the gestures, and the gestures to the engine. */
export function createNativeHotkeyRegistrar(
  options: {
    createKeyListener?: (options: {
      logger: Pick<Console, "info" | "warn">;
    }) => Pick<
      NativeGlobalKeyListener,
      "on" | "removeAllListeners" | "start" | "stop" | "registerHotkeys" | "resetInputState"
    >;
    logger?: Pick<Console, "info" | "warn">;
  } = {},
): HotkeyRegistrar {
  const createKeyListener = options.createKeyListener ?? createNativeGlobalKeyListener;
  const logger = options.logger ?? console;

  let listener: ReturnType<typeof createKeyListener> | null = null;
  let chords: HotkeyChords | null = null;
  let presses: ReturnType<typeof createChordPresses> | null = null;
  let captureMode = false;
  let gesture: GestureState = { name: "idle" };
  let tapTimer: NodeJS.Timeout | undefined;
  let sweepTimer: NodeJS.Timeout | undefined;
  let lastTriggerNumber = 0;

  const borrowedKeys = createBorrowedKeys();
  /** Until the hotkey is let go: for KDE, one Escape too many means that the next click kills a program. */
  let heldBackKeys: string[] = [];

  const recording = followRecording((told) => move({ type: "told", recording: told }));
  const isHotkeyHeld = () => presses?.isPressed() === true;
  const heldKeys = createHeldKeys(
    () => chords,
    () => isHotkeyHeld() && recording.isSpeaking(),
  );
  const ownPaste = createOwnPaste(heldKeys.observed);

  function registerHotkey(config: AppConfig): void {
    forgetKeys();
    captureMode = false;
    chords = readHotkeyChords(config.app);
    presses = createChordPresses(chords, heldKeys, move);
    // The program that listens goes on: it may be about to paste a text.
    if (listener) sendChords();
    else listener = connectKeyListener();
    listener.start();
  }

  function connectKeyListener() {
    const next = createKeyListener({ logger });
    next.on("keydown", ({ key }) => handleKeyDown(readKeyName(key)));
    next.on("keyup", ({ key }) => handleKeyUp(readKeyName(key)));
    next.on("error", (error) => logger.warn(`Native hotkey listener error: ${error.message}`));
    // It may be long before the listener is back, and texts wait for the release of these keys.
    next.on("lost", () => forgetKeys());
    next.on("ready", () => {
      resetInputState("listener-ready");
      sendChords();
    });
    next.on("failing", reportDeadHotkeys);
    // X11 tells of every release, and never again of a key that stays down.
    if (process.platform !== "linux") {
      sweepTimer = setInterval(sweepStuckKeys, STUCK_KEY_SWEEP_PERIOD_MS).unref();
    }
    return next;
  }

  function stop(): void {
    forgetKeys("listener_stopped");
    clearInterval(sweepTimer);
    listener?.stop();
    listener?.removeAllListeners();
    listener = null;
    chords = null;
    presses = null;
    captureMode = false;
  }

  function handleKeyDown(key: string): void {
    if (!key || ownPaste.claims(key)) return;
    const isNew = heldKeys.press(key);
    if (captureMode) return;
    presses?.keyDown(isNew ? key : "");
    if (isNew && isBorrowed(key)) borrowedKeys.press(key);
  }

  function isBorrowed(key: string): boolean {
    if (isHotkeyHeld()) {
      // Somebody may have chosen the same key to go on hands-free.
      if (chords?.gestureKeys.has(key)) return false;
      if (listBorrowedKeys().includes(key)) return true;
    }
    const modifiers = [...heldKeys.observed].filter(isModifierKey);
    const isHeldBack = ({ keys }: { keys: readonly string[] }) =>
      keys.includes(key) && modifiers.every((modifier) => keys.includes(modifier));
    return borrowedKeys.listChords().some(isHeldBack);
  }

  /**
   * Under the held hotkey. The shell's shortcuts want exactly their modifiers, so that they are heard
   * only where it has none, such as F9.
   */
  function listBorrowedKeys(): string[] {
    return chords?.baseKeys.some(isModifierKey) ? borrowedKeys.list() : [];
  }

  function borrowKeys(actions: KeyActions): void {
    const before = borrowedKeys.list().join();
    borrowedKeys.borrow(actions);
    if (borrowedKeys.list().join() !== before) sendChords();
  }

  function handleKeyUp(key: string): void {
    heldKeys.release(key);
    if (!captureMode) presses?.keyUp();
    const isOver = borrowedKeys.list().length === 0 && !isHotkeyHeld();
    if (isOver && heldBackKeys.length > 0) sendChords();
  }

  function sweepStuckKeys(): void {
    const isReleaseAwaited = ["holding", "latchedHeld"].includes(gesture.name);
    const isStillHeld = (key: string) => isReleaseAwaited && chords?.baseKeys.includes(key);
    heldKeys.forgetPresses(heldKeys.getStuckKeys().filter((key) => !isStillHeld(key)));
  }

  function move(event: GestureEvent): void {
    const { next, send } = moveGesture(gesture, event);
    if (next !== gesture) {
      clearTimeout(tapTimer);
      gesture = next;
      if (next.name === "tapped") {
        tapTimer = setTimeout(() => move({ type: "tapOver" }), DOUBLE_TAP_LATCH_MS).unref();
      }
    }
    if (send) sendGesture(send);
  }

  /** What is held ends here: its release will not be seen, and the microphone would stay open. */
  function forgetKeys(reason?: "listener_stopped"): void {
    move({ type: "release", atMs: performance.now() });
    move({ type: "tapOver" });
    presses?.forget();
    heldKeys.forget(reason);
  }

  function resetInputState(reason = ""): void {
    forgetKeys();
    listener?.resetInputState(reason);
    log("native_reset_input_state", { reason });
  }

  function clearLatchedState(reason = ""): void {
    recording.overrule(null);
    log("native_clear_latched_state", { reason });
  }

  function setLatchedState(mode: HotkeyLatchMode | "", reason = ""): void {
    recording.overrule(mode ? { mode, isLatched: true } : null);
    log("native_set_latched_state", { reason, mode });
  }

  function setCaptureMode(active: boolean): boolean {
    // Settings ends it whenever its page is built, also under a key that is held right now.
    if (!active && !captureMode) return listener !== null;
    captureMode = active && listener !== null;
    if (active && !listener) return false;
    resetInputState(active ? "capture-start" : "capture-end");
    sendChords();
    return listener !== null;
  }

  function sendChords(): void {
    if (!listener || !chords) return;
    const keys = listBorrowedKeys();
    if (keys.length > 0 && process.platform === "linux") keys.push(...SENDING_KEYS);
    if (keys.length > 0 || !isHotkeyHeld()) heldBackKeys = keys;
    const held = [...listHotkeyChords(chords, heldBackKeys), ...borrowedKeys.listChords()];
    listener.registerHotkeys(captureMode ? [] : held);
  }

  function getHeldMs(key: string): number {
    const nowMs = performance.now();
    return nowMs - (heldKeys.pressed.get(key) ?? nowMs);
  }

  function sendGesture(signal: GestureSignal): void {
    const { gesture: name, phase, atMs, pressDurationMs, withLatchKey } = signal;
    const baseHotkey = chords?.baseHotkey ?? "";
    const latched = name !== "hold-dictation";
    lastTriggerNumber += 1;
    const payload: HotkeyTriggerPayload = {
      source: "native-global-hotkey",
      hotkey: withLatchKey ? `${baseHotkey}+${chords?.latchKeys[withLatchKey]}` : baseHotkey,
      event: name.endsWith("copilot") ? "toggle-copilot" : "toggle-transcription",
      phase,
      effectiveRecordingHotkeyMode: latched ? "toggle" : "hold",
      gesture: name,
      latched,
      pressDurationMs: pressDurationMs === undefined ? null : Math.round(pressDurationMs),
      triggeredAtMs: Math.round(Date.now() - (performance.now() - atMs)),
      number: lastTriggerNumber,
    };
    log("native_emit", {
      eventName: payload.event,
      phase,
      hotkey: payload.hotkey,
      effectiveMode: payload.effectiveRecordingHotkeyMode,
      gesture: name,
      latched,
      pressDurationMs: payload.pressDurationMs,
    });
    if (sendHotkeyTrigger(payload)) recording.noteSent(payload.number);
  }

  function log(stage: string, fields: Record<string, unknown>): void {
    // Only the keys of the hotkeys: any other would tell what the user is typing.
    const pressedKeys = [...heldKeys.pressed.keys()].filter((key) => chords?.gestureKeys.has(key));
    const record = { stage, ...fields, ...describeGesture(gesture), pressedKeys };
    logger.info(`[hotkey/latch] ${JSON.stringify(record)}`);
  }

  return Object.assign(registerHotkey, {
    stop,
    handleIndicatorState: recording.handleIndicatorState,
    clearLatchedState,
    setLatchedState,
    resetInputState(reason?: string) {
      if (!recording.isSpeaking()) resetInputState(reason);
    },
    getPressedGestureKeys: heldKeys.getObservedGestureKeys,
    getHeldMs,
    waitForGestureKeysReleased: heldKeys.waitForRelease,
    watchPaste: ownPaste.watch,
    setCaptureMode,
    borrowKeys,
  });
}

function describeGesture(gesture: GestureState) {
  const { name } = gesture;
  const mode = "mode" in gesture ? gesture.mode : "dictation";
  const isLatched = name === "latched" || name === "latchedHeld";
  const isActive = name === "holding" || name === "tapped" || name === "latchedHeld";
  return {
    activeGesture: isActive ? { mode, latched: isLatched, released: name === "tapped" } : null,
    latchedMode: isLatched ? mode : "",
    pendingLatchedStop: name === "stopArmed" ? mode : "",
    ignoreUntilBaseReleased: name === "stopArmed" || name === "stopSent",
  };
}

/** The listener may name the space bar by what it writes. */
const readKeyName = (key: unknown): string => (key === " " ? "Space" : normalizeHotkeyToken(key));
