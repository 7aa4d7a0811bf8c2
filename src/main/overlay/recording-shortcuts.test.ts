/*
 * Checks which keys are taken during a recording, how presses are paired or dropped, and what then
 * reaches the engine page. Fakes replace Electron and the native key listener: one plays shortcuts
 * heard by the shell, the other raw key events, and the messages to the engine collect in one
 * list. Fake time drives the pairing. After each test the idle state, the clock and the platform
 * are put back, since tests share them.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import type { IndicatorState } from "../../shared/overlay/overlay-session.ts";
import { DEFAULT_CONFIG } from "../../shared/settings/config-defaults.ts";
import { connectEnginePage } from "../hotkeys/engine-page.fixture.ts";
import { registerHotkey } from "../hotkeys/hotkeys.ts";
import { keyListener } from "../hotkeys/scripted-key-listener.fixture.ts";
import * as shell from "../surfaces/fake-shell.fixture.ts";
import { followRecordingForShortcuts } from "./recording-shortcuts.ts";

// Vitest lifts these calls above the imports, so the modules under test load the fakes.
vi.mock("electron", () => import("../surfaces/fake-shell.fixture.ts"));
vi.mock(
  "../hotkeys/native-global-key-listener.ts",
  () => import("../hotkeys/scripted-key-listener.fixture.ts"),
);

const RECORDING: IndicatorState = { phase: "recording", mode: "transcription" };
const PROCESSING: IndicatorState = { phase: "processing", mode: "transcription" };
const IDLE: IndicatorState = { phase: "idle", mode: "none" };
const MEETING: IndicatorState = { phase: "recording", mode: "meeting" };

/**
 * Node's process.platform is read-only, so plain assignment would not change it.
 */
const setPlatform = (value: string) => Object.defineProperty(process, "platform", { value });
const realPlatform = process.platform;

let sent: ReturnType<typeof connectEnginePage> = [];

beforeEach(() => {
  setPlatform("win32");
  // A small clock: the first press must not pair with "no press yet".
  vi.useFakeTimers({ now: 100 });
  vi.spyOn(console, "info").mockImplementation(() => {});
  sent = connectEnginePage();
});
afterEach(() => {
  followRecordingForShortcuts(IDLE);
  vi.useRealTimers();
  vi.restoreAllMocks();
  setPlatform(realPlatform);
});

/** Presses the key at the given times after the recording began. */
function pressAt(accelerator: string, timesMs: readonly number[]): number {
  // Repeating the state continues the same recording, so a test can call this several times.
  followRecordingForShortcuts(RECORDING);
  for (const [index, timeMs] of timesMs.entries()) {
    // The times count from the start of the call, so the clock moves by differences: 0, 1001, 1301
    // advances by 0, 1001 and 300.
    vi.advanceTimersByTime(timeMs - (timesMs[index - 1] ?? 0));
    shell.press(accelerator);
  }
  // The total for the whole test so far, not for this call alone.
  return sent.length;
}

// A second Escape counts up to and including 1000 ms. One at 1001 is a new first press, which 1301
// completes; a finished pair starts over, so three quick presses send one message. The backtick
// sends at once and then ignores presses for 250 ms, counted from the press that was sent: 100 is
// dropped, yet 300 passes, though only 200 ms after the dropped one.
it.each([
  ["Escape", [0], 0],
  ["Escape", [0, 1000], 1],
  ["Escape", [0, 1001], 0],
  ["Escape", [0, 1001, 1301], 1],
  ["Escape", [0, 100, 200], 1],
  ["`", [0, 100, 300], 2],
  ["Ctrl+`", [0, 249], 1],
  ["Ctrl+`", [0, 250], 2],
])("%s pressed at %j ms reaches the engine %i time(s)", (accelerator, timesMs, times) => {
  expect(pressAt(accelerator, timesMs)).toBe(times);
});

it("takes a long Escape for one press", () => {
  registerHotkey(DEFAULT_CONFIG);
  keyListener.emit("keydown", { key: "Escape" });
  // The shell repeats a held key, and without a keyup between them the repeats at 500, 530 and 560
  // do not pair with the press at 0. After the release, one more press completes the pair.
  expect(pressAt("Escape", [0, 500, 530, 560])).toBe(0);
  keyListener.emit("keyup", { key: "Escape" });
  expect(pressAt("Escape", [100])).toBe(1);
  registerHotkey.stop();
});

it("discards by two presses that Slow Keys pass on late", () => {
  registerHotkey(DEFAULT_CONFIG);
  // The shell hears each press 300 ms after its keydown. The loop value is also the expected
  // total: none after the first round, one after the second.
  for (const times of [0, 1]) {
    keyListener.emit("keydown", { key: "Escape" });
    expect(pressAt("Escape", [300])).toBe(times);
    keyListener.emit("keyup", { key: "Escape" });
  }
  registerHotkey.stop();
});

it.each([
  ["Ctrl+Meta", 1],
  // There the shell hears its own shortcut, and twice would be a double press.
  ["F9", 0],
])("hears Escape from the key listener while %s is held, and only meanwhile", (hotkey, times) => {
  const { app } = DEFAULT_CONFIG;
  registerHotkey({ ...DEFAULT_CONFIG, app: { ...app, baseAssistantHotkey: hotkey } });
  const getChords = () => JSON.stringify(keyListener.chords);
  const before = getChords();
  followRecordingForShortcuts(RECORDING);
  // The expected count doubles as a flag: Escape is among the listener's chords just in the case
  // where it should be heard there.
  expect(getChords().includes("Escape")).toBe(times > 0);
  const keys = hotkey.split("+");
  for (const key of keys) keyListener.emit("keydown", { key });
  // Two full presses, since a single one discards nothing.
  for (const event of ["keydown", "keyup", "keydown", "keyup"]) {
    keyListener.emit(event, { key: "Escape" });
  }
  // Filtered by channel, so that anything the held hotkey itself sends is not counted.
  expect(sent.filter(({ channel }) => channel === "quick-recording-cancel")).toHaveLength(times);
  for (const key of keys) keyListener.emit("keyup", { key });
  followRecordingForShortcuts(IDLE);
  expect(getChords()).toBe(before);
  registerHotkey.stop();
});

it.each([
  ["", 1],
  ["Ctrl", 1],
  // The desktop's own: it goes to the program's next window.
  ["Alt", 0],
])("hears the backtick from the key listener on Linux, under %j %i time(s)", (modifier, times) => {
  setPlatform("linux");
  registerHotkey(DEFAULT_CONFIG);
  followRecordingForShortcuts(RECORDING);
  // On Linux the shell takes Escape alone, and the backtick is left to the key listener.
  expect(shell.takenShortcuts()).toEqual(["Escape"]);
  const keys = [modifier, "`"].filter(Boolean);
  // Compares the whole list of keys, so the bare backtick is not mistaken for the chord with Ctrl.
  const isHeldBack = () => JSON.stringify(keyListener.chords).includes(JSON.stringify({ keys }));
  expect(isHeldBack()).toBe(times > 0);
  for (const key of keys) keyListener.emit("keydown", { key });
  expect(sent).toHaveLength(times);
  followRecordingForShortcuts(IDLE);
  expect(isHeldBack()).toBe(false);
  registerHotkey.stop();
});

it("gives Escape back as soon as nobody speaks, and forgets a first press", () => {
  pressAt("Escape", [0]);
  followRecordingForShortcuts(PROCESSING);
  expect(shell.takenShortcuts()).toEqual([]);
  // Only 100 ms after the first press, this would complete a pair had the end of speech not
  // cleared it.
  expect(pressAt("Escape", [100])).toBe(0);
});

it("asks again for a key that another application has, and logs that once", () => {
  const warn = vi.spyOn(console, "warn").mockReturnValue();
  const register = vi.spyOn(shell.globalShortcut, "register").mockReturnValue(false);
  followRecordingForShortcuts(RECORDING);
  // The same state again is enough for a new attempt. Two refused rounds still give two warnings
  // in all, the first naming Escape.
  followRecordingForShortcuts(RECORDING);
  expect(warn.mock.calls).toEqual([[expect.stringContaining("Escape")], [expect.anything()]]);
  // From here the fake shell grants keys again, and the next round gets Escape.
  register.mockRestore();
  followRecordingForShortcuts(RECORDING);
  expect(shell.takenShortcuts()).toContain("Escape");
});

it("leaves the keys to other applications during a meeting, also after a dictation beside it", () => {
  followRecordingForShortcuts(MEETING);
  expect(shell.takenShortcuts()).toEqual([]);
  followRecordingForShortcuts(RECORDING);
  // Nine holds for win32, set before each test; on Linux it is Escape alone.
  expect(shell.takenShortcuts()).toHaveLength(9);
  // One that was too short, or cancelled, ends without being processed.
  followRecordingForShortcuts(MEETING);
  expect(shell.takenShortcuts()).toEqual([]);
});
