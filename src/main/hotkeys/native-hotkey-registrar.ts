import { setTimeout as delay } from "node:timers/promises";
import type {
  HotkeyGesture,
  HotkeyLatchMode,
  HotkeyPhase,
  HotkeyTriggerPayload,
} from "../../shared/native/hotkey-trigger.ts";
import type { AppConfig, HotkeySettings } from "../../shared/settings/app-config.ts";
import {
  DEFAULT_BASE_ASSISTANT_HOTKEY,
  DEFAULT_COPILOT_LATCH_KEY,
  DEFAULT_DICTATION_LATCH_KEY,
  normalizeHotkeyToken,
  parseHotkey,
} from "../../shared/settings/hotkey-grammar.ts";
import { createGestureReleaseWaits, type GestureReleaseWait } from "./gesture-release-waits.ts";
import { reportDeadHotkeys, sendHotkeyTrigger } from "./hotkey-event-bridge.ts";
import {
  createNativeGlobalKeyListener,
  type NativeGlobalKeyListener,
} from "./native-global-key-listener.ts";

const DOUBLE_TAP_LATCH_MS = 350;
const STUCK_KEY_TIMEOUT_MS = 5000;
const STUCK_KEY_SWEEP_PERIOD_MS = 1000;
/** How late the listener may tell of the keys that another program has pressed for us. */
const OWN_KEYS_DELAY_MS = 50;
const MODIFIER_KEYS = ["Ctrl", "Meta", "Shift", "Alt"];

type Chords = {
  /** As the settings write it; triggers carry it so. */
  baseHotkey: string;
  baseKeys: string[];
  latchKeys: Record<HotkeyLatchMode, string>;
  gestureKeys: Set<string>;
};

type BaseGesture = {
  downAtMs: number;
  /** 0 while the base chord is held. */
  releasedAtMs: number;
  latched: boolean;
  mode: HotkeyLatchMode;
};

export type HotkeyRegistrar = {
  (config: AppConfig): void;
  stop(): void;
  /** A latch that is newer than `lastHotkeyAtMs` stays. */
  clearLatchedState(reason?: string, lastHotkeyAtMs?: number): void;
  /** An empty mode means no latch. */
  setLatchedState(mode: HotkeyLatchMode | "", reason?: string): void;
  resetInputState(reason?: string): void;
  /** The keys of the hotkeys, and all modifiers: while one is down, no paste is safe. */
  getPressedGestureKeys(): string[];
  /** How long the listener has seen the key held; 0 when it has not. */
  getHeldMs(key: string): number;
  waitForGestureKeysReleased: GestureReleaseWait;
  askKeyListener: NativeGlobalKeyListener["ask"];
  /** Presses Ctrl+V on Linux. False: a held key was in the way, and nothing was pasted. */
  pressPaste(): Promise<boolean>;
  /**
   * Elsewhere another program presses the keys. Spoiled: a press came in between, which made another
   * shortcut of them.
   */
  watchPaste<Reply>(press: () => Promise<Reply>): Promise<{ reply: Reply; isSpoiled: boolean }>;
  /** While on, a new shortcut can be recorded without setting off gestures. False: no listener. */
  setCaptureMode(active: boolean): boolean;
};

/**
 * Turns key events into gestures. Holding the base chord dictates while it is held; a double tap,
 * or the base chord with a latch key, goes on hands-free until the base chord is pressed again.
 */
export function createNativeHotkeyRegistrar(
  options: {
    createKeyListener?: (options: {
      logger: Pick<Console, "info" | "warn">;
    }) => Pick<
      NativeGlobalKeyListener,
      "on" | "start" | "stop" | "registerHotkeys" | "resetInputState" | "pressPaste" | "ask"
    >;
    logger?: Pick<Console, "info" | "warn">;
  } = {},
): HotkeyRegistrar {
  const createKeyListener = options.createKeyListener ?? createNativeGlobalKeyListener;
  const logger = options.logger ?? console;

  let listener: ReturnType<typeof createKeyListener> | null = null;
  let chords: Chords | null = null;
  let captureMode = false;

  /** When each key went down, for the gestures. A key whose release got lost is swept out. */
  const pressedKeys = new Map<string, number>();
  /** What the listener says is down, for those who wait for the release. */
  const observedPressedKeys = new Set<string>();
  let baseWasPressed = false;
  let activeGesture: BaseGesture | null = null;
  let latchedMode: HotkeyLatchMode | null = null;
  /** 0 for a latch that the engine has set, which no press on its way belongs to. */
  let latchedAtMs = 0;
  /** The hold that a latch key made hands-free: the engine may refuse that. */
  let latchedHold: BaseGesture | null = null;
  /** Armed by the press that ends a latched recording; sent when the chord is let go. */
  let pendingLatchedStop: HotkeyLatchMode | null = null;
  let ignoreUntilBaseReleased = false;

  let tapStopTimer: NodeJS.Timeout | null = null;
  let partialReleaseTimer: NodeJS.Timeout | null = null;
  let stuckKeyTimer: NodeJS.Timeout | null = null;

  /** Told, at the V of our own paste, whether that was spoiled. */
  let onOwnPaste: ((isSpoiled: boolean) => void) | null = null;

  const releaseWaits = createGestureReleaseWaits(getPressedGestureKeys, isHotkeyHeld);

  function registerHotkey(config: AppConfig): void {
    stop();
    chords = readChords(config.app);
    const next = createKeyListener({ logger });
    listener = next;
    next.on("keydown", ({ key }) => handleKeyDown(readKeyName(key)));
    next.on("keyup", ({ key }) => handleKeyUp(readKeyName(key)));
    next.on("error", (error) => logger.warn(`Native hotkey listener error: ${error.message}`));
    next.on("lost", () => {
      endGesture();
      // It may be long before the listener is back, and texts wait for the release of these keys.
      forgetKeys();
    });
    next.on("ready", () => {
      resetInputState("listener-ready");
      sendChords();
    });
    next.on("failing", reportDeadHotkeys);
    next.start();
    // X11 tells of every release, and never again of a key that stays down.
    if (process.platform === "linux") return;
    stuckKeyTimer = setInterval(sweepStuckKeys, STUCK_KEY_SWEEP_PERIOD_MS).unref();
  }

  function stop(): void {
    endGesture();
    clearInterval(stuckKeyTimer ?? undefined);
    stuckKeyTimer = null;
    listener?.stop();
    listener = null;
    chords = null;
    captureMode = false;
    forgetLatch();
    forgetKeys("listener_stopped");
  }

  function clearLatchedState(reason = "", lastHotkeyAtMs = Number.POSITIVE_INFINITY): void {
    // A hold must come to its release, or the recording that it starts would never end.
    const isHeld = activeGesture !== null && !activeGesture.latched;
    // The press on its way starts the next recording, and what it latched belongs to that one.
    const isOnItsWay = latchedAtMs > lastHotkeyAtMs;
    if (!isHeld && !isOnItsWay) {
      // The press that ended the recording may still be held, and starts nothing more.
      const isStillIgnored = ignoreUntilBaseReleased;
      forgetLatch();
      ignoreUntilBaseReleased = isStillIgnored;
    }
    log("native_clear_latched_state", { reason });
  }

  function setLatchedState(mode: HotkeyLatchMode | "", reason = ""): void {
    const hold = latchedHold ?? (activeGesture?.latched ? null : activeGesture);
    forgetLatch();
    if (mode) {
      latchedMode = mode;
      activeGesture = { downAtMs: Date.now(), releasedAtMs: 0, latched: true, mode };
    } else if (hold) {
      // What the hold has started is still running, and must end with it.
      activeGesture = Object.assign(hold, { latched: false, mode: "dictation" });
      if (hold.releasedAtMs > 0) endHold(hold, hold.releasedAtMs);
    }
    log("native_set_latched_state", { reason, mode });
  }

  function resetInputState(reason = ""): void {
    endGesture();
    forgetLatch();
    clearLatchedState(reason);
    forgetKeys();
    listener?.resetInputState(reason);
    log("native_reset_input_state", { reason });
  }

  function getPressedGestureKeys(): string[] {
    const keys = new Set([...(chords?.gestureKeys ?? []), ...MODIFIER_KEYS]);
    return [...keys].filter((key) => observedPressedKeys.has(key));
  }

  function isHotkeyHeld(): boolean {
    return chords?.baseKeys.every((key) => observedPressedKeys.has(key)) === true;
  }

  const waitForGestureKeysReleased: GestureReleaseWait = async (options) => {
    const result = await releaseWaits.wait(options);
    // Their release got lost. That may cost one text its way, but not all that follow.
    if (result.reason === "timeout") {
      for (const key of result.remainingKeys) observedPressedKeys.delete(key);
    }
    return result;
  };

  async function pressPaste(): Promise<boolean> {
    if (!listener) throw new Error("There is no key listener.");
    return listener.pressPaste();
  }

  async function watchPaste<Reply>(press: () => Promise<Reply>) {
    const ownPaste = Promise.withResolvers<boolean>();
    onOwnPaste = ownPaste.resolve;
    try {
      const reply = await press();
      const isSpoiled = await Promise.race([ownPaste.promise, delay(OWN_KEYS_DELAY_MS, false)]);
      return { reply, isSpoiled };
    } finally {
      onOwnPaste = null;
    }
  }

  function getHeldMs(key: string): number {
    const nowMs = Date.now();
    return nowMs - (pressedKeys.get(key) ?? nowMs);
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
    listener?.registerHotkeys(captureMode || !chords ? [] : listChords(chords));
  }

  function handleKeyDown(key: string): void {
    if (!key) return;
    if (key === "V" && onOwnPaste) {
      const spoilers = process.platform === "darwin" ? ["Ctrl", "Alt"] : ["Meta", "Alt"];
      onOwnPaste(spoilers.some((spoiler) => observedPressedKeys.has(spoiler)));
      // In the list of pressed keys it would make a longer chord of a press that comes now.
      return;
    }
    observedPressedKeys.add(key);
    const isRepeat = pressedKeys.has(key);
    if (!isRepeat) pressedKeys.set(key, Date.now());
    releaseWaits.refresh();
    // A latch key that repeats would start one recording after the other where none can begin.
    reconcile("keydown", isRepeat ? "" : key);
  }

  function handleKeyUp(key: string): void {
    observedPressedKeys.delete(key);
    pressedKeys.delete(key);
    releaseWaits.refresh();
    reconcile("keyup", key);
  }

  function reconcile(event: "keydown" | "keyup", key: string): void {
    if (captureMode || !chords) return;
    const { baseKeys, gestureKeys } = chords;
    const nowMs = Date.now();
    const heldBaseKeys = baseKeys.filter((baseKey) => pressedKeys.has(baseKey));
    const isBaseHeld = heldBaseKeys.length === baseKeys.length;

    if (event === "keydown") {
      // A key that went down before the chord is the last letter of a word, not of a longer chord.
      const inOrder = [...pressedKeys.keys()];
      const sinceBase = inOrder.slice(inOrder.findIndex((pressed) => baseKeys.includes(pressed)));
      const isAlone = sinceBase.every((pressed) => gestureKeys.has(pressed));
      if (isBaseHeld && isAlone) handlePressOnBase(key, nowMs, chords);
    } else if (baseWasPressed && heldBaseKeys.length === 0) {
      handleBaseUp(nowMs);
    } else if (baseWasPressed && !isBaseHeld) {
      armPartialReleaseFallback(heldBaseKeys);
    }
    // Last, because all of the above asks what was so before this event. Letting go of one base
    // key and pressing it again is the same press.
    baseWasPressed = isBaseHeld || (baseWasPressed && heldBaseKeys.length > 0);
  }

  function handlePressOnBase(key: string, nowMs: number, { latchKeys }: Chords): void {
    if (!baseWasPressed) handleBaseDown(nowMs);
    if (pendingLatchedStop && key === latchKeys[pendingLatchedStop]) {
      // The press that ends the recording must not start the next one.
      sendPendingStop(nowMs);
      return;
    }
    if (key === latchKeys.dictation) latch("dictation", key, nowMs);
    if (key === latchKeys.copilot) latch("copilot", key, nowMs);
  }

  function handleBaseDown(nowMs: number): void {
    cancelPartialReleaseFallback();
    // Its release got lost. The next one sends the stop, unless that has been sent.
    if (pendingLatchedStop) return;
    ignoreUntilBaseReleased = false;
    latchedHold = null;
    if (latchedMode) {
      pendingLatchedStop = latchedMode;
      latchedMode = null;
      activeGesture = null;
      ignoreUntilBaseReleased = true;
      return;
    }
    const isDoubleTap =
      tapStopTimer && activeGesture && nowMs - activeGesture.releasedAtMs <= DOUBLE_TAP_LATCH_MS;
    cancelTapStop();
    if (isDoubleTap && activeGesture) {
      activeGesture.latched = true;
      latchedMode = "dictation";
      latchedAtMs = nowMs;
      send("latch-dictation", "down", nowMs);
      return;
    }
    activeGesture = { downAtMs: nowMs, releasedAtMs: 0, latched: false, mode: "dictation" };
    send("hold-dictation", "down", nowMs);
  }

  function handleBaseUp(nowMs: number): void {
    cancelPartialReleaseFallback();
    if (ignoreUntilBaseReleased) {
      sendPendingStop(nowMs);
      ignoreUntilBaseReleased = false;
      activeGesture = null;
      return;
    }
    if (!activeGesture) return;
    if (activeGesture.latched) {
      activeGesture.releasedAtMs = nowMs;
      activeGesture = null;
      return;
    }
    if (nowMs - activeGesture.downAtMs > DOUBLE_TAP_LATCH_MS) endHold(activeGesture, nowMs);
    else scheduleTapStop(activeGesture, nowMs);
  }

  /** A second tap may follow and latch the recording, so the release of the first is held back. */
  function scheduleTapStop(gesture: BaseGesture, releasedAtMs: number): void {
    cancelTapStop();
    gesture.releasedAtMs = releasedAtMs;
    tapStopTimer = setTimeout(() => {
      tapStopTimer = null;
      endHold(gesture, releasedAtMs);
    }, DOUBLE_TAP_LATCH_MS).unref();
  }

  function endHold(gesture: BaseGesture, releasedAtMs: number): void {
    const pressDurationMs = Math.max(0, Math.round(releasedAtMs - gesture.downAtMs));
    send("hold-dictation", "up", releasedAtMs, { pressDurationMs });
    activeGesture = null;
  }

  function latch(mode: HotkeyLatchMode, latchKey: string, nowMs: number): void {
    if (pendingLatchedStop && pendingLatchedStop !== mode) {
      // The other latch key switches the running recording over, with no stop between.
      pendingLatchedStop = null;
      ignoreUntilBaseReleased = false;
      activeGesture = null;
    }
    if (ignoreUntilBaseReleased || latchedMode === mode) return;
    cancelTapStop();
    if (activeGesture && !activeGesture.latched) latchedHold = activeGesture;
    activeGesture ??= { downAtMs: nowMs, releasedAtMs: 0, latched: false, mode };
    activeGesture.latched = true;
    activeGesture.mode = mode;
    latchedMode = mode;
    latchedAtMs = nowMs;
    send(`latch-${mode}`, "down", nowMs, { latchKey });
  }

  /** Before a press is forgotten: its release will not be seen, and the microphone would stay open. */
  function endGesture(): void {
    const nowMs = Date.now();
    sendPendingStop(nowMs);
    cancelTapStop();
    if (activeGesture && !activeGesture.latched) {
      endHold(activeGesture, activeGesture.releasedAtMs || nowMs);
    }
  }

  function sendPendingStop(nowMs: number): void {
    if (pendingLatchedStop) send(`stop-latched-${pendingLatchedStop}`, "down", nowMs);
    pendingLatchedStop = null;
  }

  /**
   * When the release of a letter in the base chord gets lost, the hold would never end. A modifier
   * that stays down is taken at its word: people do let go of the chord one key after the other.
   */
  function armPartialReleaseFallback(heldBaseKeys: string[]): void {
    if (partialReleaseTimer || !activeGesture || activeGesture.latched) return;
    if (heldBaseKeys.some((key) => MODIFIER_KEYS.includes(key))) return;
    partialReleaseTimer = setTimeout(() => {
      partialReleaseTimer = null;
      if (!activeGesture || activeGesture.latched) return;
      for (const key of chords?.baseKeys ?? []) pressedKeys.delete(key);
      handleBaseUp(Date.now());
      baseWasPressed = false;
    }, STUCK_KEY_TIMEOUT_MS).unref();
  }

  function sweepStuckKeys(): void {
    const nowMs = Date.now();
    for (const [key, downAtMs] of pressedKeys) {
      if (activeGesture && chords?.baseKeys.includes(key)) continue;
      if (nowMs - downAtMs >= STUCK_KEY_TIMEOUT_MS) pressedKeys.delete(key);
    }
  }

  function forgetLatch(): void {
    cancelTapStop();
    cancelPartialReleaseFallback();
    activeGesture = null;
    latchedMode = null;
    latchedAtMs = 0;
    latchedHold = null;
    pendingLatchedStop = null;
    ignoreUntilBaseReleased = false;
  }

  function forgetKeys(reason: "input_reset" | "listener_stopped" = "input_reset"): void {
    baseWasPressed = false;
    pressedKeys.clear();
    observedPressedKeys.clear();
    releaseWaits.endAll(reason);
  }

  function cancelTapStop(): void {
    clearTimeout(tapStopTimer ?? undefined);
    tapStopTimer = null;
  }

  function cancelPartialReleaseFallback(): void {
    clearTimeout(partialReleaseTimer ?? undefined);
    partialReleaseTimer = null;
  }

  function send(
    gesture: HotkeyGesture,
    phase: HotkeyPhase,
    triggeredAtMs: number,
    details: { latchKey?: string; pressDurationMs?: number } = {},
  ): void {
    const baseHotkey = chords?.baseHotkey ?? "";
    const latched = gesture !== "hold-dictation";
    const payload: HotkeyTriggerPayload = {
      source: "native-global-hotkey",
      hotkey: details.latchKey ? `${baseHotkey}+${details.latchKey}` : baseHotkey,
      event: gesture.endsWith("copilot") ? "toggle-copilot" : "toggle-transcription",
      phase,
      effectiveRecordingHotkeyMode: latched ? "toggle" : "hold",
      gesture,
      latched,
      pressDurationMs: details.pressDurationMs ?? null,
      triggeredAtMs,
    };
    log("native_emit", {
      eventName: payload.event,
      phase,
      hotkey: payload.hotkey,
      effectiveMode: payload.effectiveRecordingHotkeyMode,
      gesture,
      latched,
      pressDurationMs: payload.pressDurationMs,
    });
    sendHotkeyTrigger(payload);
  }

  function log(stage: string, fields: Record<string, unknown>): void {
    const record = {
      stage,
      ...fields,
      activeGesture: activeGesture && {
        mode: activeGesture.mode,
        latched: activeGesture.latched,
        released: activeGesture.releasedAtMs > 0,
      },
      latchedMode: latchedMode ?? "",
      pendingLatchedStop: pendingLatchedStop ?? "",
      ignoreUntilBaseReleased,
      // Only the keys of the hotkeys: any other would tell what the user is typing.
      pressedKeys: [...pressedKeys.keys()].filter((key) => chords?.gestureKeys.has(key)),
    };
    logger.info(`[hotkey/latch] ${JSON.stringify(record)}`);
  }

  return Object.assign(registerHotkey, {
    stop,
    clearLatchedState,
    setLatchedState,
    resetInputState,
    getPressedGestureKeys,
    getHeldMs,
    waitForGestureKeysReleased,
    pressPaste,
    watchPaste,
    setCaptureMode,
    askKeyListener: async (command: string, fields?: Record<string, unknown>) =>
      listener?.ask(command, fields) ?? {},
  });
}

/** The listener may name the space bar by what it writes. */
const readKeyName = (key: unknown): string => (key === " " ? "Space" : normalizeHotkeyToken(key));

function readChords(settings: HotkeySettings): Chords {
  const configured = settings.baseAssistantHotkey.trim();
  // A text without a key name, "+" for example, would make a chord that is always held.
  const baseHotkey =
    parseHotkey(configured).length > 0 ? configured : DEFAULT_BASE_ASSISTANT_HOTKEY;
  const baseKeys = parseHotkey(baseHotkey);
  const latchKeys = {
    dictation: parseHotkey(settings.dictationLatchKey)[0] ?? DEFAULT_DICTATION_LATCH_KEY,
    copilot: parseHotkey(settings.copilotLatchKey)[0] ?? DEFAULT_COPILOT_LATCH_KEY,
  };
  const gestureKeys = new Set([...baseKeys, latchKeys.dictation, latchKeys.copilot]);
  return { baseHotkey, baseKeys, latchKeys, gestureKeys };
}

/**
 * What the listener holds back from other applications. The chord with both latch keys has no
 * gesture, but comes up when the user goes from one latch key to the other.
 */
function listChords({ baseKeys, latchKeys, gestureKeys }: Chords): { keys: string[] }[] {
  const withKey = (key: string) => ({ keys: [...new Set([...baseKeys, key])] });
  const chords = [{ keys: baseKeys }, withKey(latchKeys.dictation), withKey(latchKeys.copilot)];
  if (gestureKeys.size > baseKeys.length + 1) chords.push({ keys: [...gestureKeys] });
  return chords;
}
