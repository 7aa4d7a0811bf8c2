import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { DEFAULT_CONFIG } from "../../shared/settings/config-defaults.ts";
import { connectEnginePage } from "../hotkeys/engine-page.fixture.ts";
import { registerHotkey } from "../hotkeys/hotkeys.ts";
import { keyListener } from "../hotkeys/scripted-key-listener.fixture.ts";
import { followSettings } from "./follow-settings.ts";

vi.mock("electron", () => import("../surfaces/fake-shell.fixture.ts"));
vi.mock(
  "../hotkeys/native-global-key-listener.ts",
  () => import("../hotkeys/scripted-key-listener.fixture.ts"),
);

const withHotkey = (baseAssistantHotkey: string) => ({
  ...DEFAULT_CONFIG,
  app: { ...DEFAULT_CONFIG.app, baseAssistantHotkey },
});
const strike = (event: "keydown" | "keyup") => {
  for (const key of ["Ctrl", "Meta"]) keyListener.emit(event, { key });
};

let sent: ReturnType<typeof connectEnginePage>;
beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, "info").mockReturnValue();
  sent = connectEnginePage();
  registerHotkey(DEFAULT_CONFIG);
  strike("keydown");
  followSettings({}, DEFAULT_CONFIG, withHotkey("Ctrl+Alt"));
  followSettings({}, withHotkey("Ctrl+Alt"), withHotkey("Ctrl+Shift"));
});
afterEach(() => {
  registerHotkey.stop();
  vi.useRealTimers();
  vi.restoreAllMocks();
});

const NEWEST = expect.arrayContaining([{ keys: ["Ctrl", "Shift"] }]);

it("takes the newest hotkey once the sentence under the old one is over", async () => {
  await vi.advanceTimersByTimeAsync(60_000);
  expect(keyListener.chords).not.toEqual(NEWEST);
  strike("keyup");
  await vi.advanceTimersByTimeAsync(200);
  expect(sent.map(({ payload }) => payload.phase)).toEqual(["down", "up"]);
  expect(keyListener.chords).toEqual(NEWEST);
});

it("doesn't wait for a key whose release got lost", async () => {
  const handledTrigger = sent.at(-1)?.payload.number ?? 0;
  registerHotkey.handleIndicatorState({ phase: "idle", mode: "none", overlay: { handledTrigger } });
  await vi.advanceTimersByTimeAsync(10_000);
  expect(keyListener.chords).toEqual(NEWEST);
});
