import { beforeEach, expect, it, vi } from "vitest";
import { getUserFacingError } from "../../shared/errors/user-facing-error.ts";
import { LOCAL_DICTATION_MODEL_IDS } from "../../shared/settings/local-model-ids.ts";
import { getModelDirectory } from "./dictation-models.ts";
import { LocalRealtimeAsrService } from "./local-realtime-asr-service.ts";
import { getDictationModelConfig, getMeetingModelConfig } from "./realtime-model-config.ts";
import { scriptHelper } from "./scripted-helper.fixture.ts";

vi.mock("electron", () => import("../surfaces/fake-shell.fixture.ts"));

const { english: ENGLISH, multilingual: MULTILINGUAL } = LOCAL_DICTATION_MODEL_IDS;
const english = getDictationModelConfig(ENGLISH, "en", []);
const german = getDictationModelConfig(MULTILINGUAL, "de", []);
const meeting = getMeetingModelConfig(true);
const SECOND = new Uint8Array(32_000);

let script: ReturnType<typeof scriptHelper>;
let service: LocalRealtimeAsrService;

beforeEach(() => {
  vi.spyOn(console, "warn").mockReturnValue();
  script = scriptHelper();
  service = new LocalRealtimeAsrService(script.helper);
});

const acknowledge = (sessionId: string, sequence: number) =>
  script.say({ type: "audio-processed", sessionId, sequence, inferredSamples: 16_000 * sequence });

it("hears one recording after the other with one loaded model, a chunk at a time", async () => {
  const events: unknown[] = [];
  service.on("event", (event) => events.push(event));
  await Promise.all([service.warmModel(english), service.startSession("one", english)]);
  expect(script.received).toEqual([
    { command: "load", ...english },
    { command: "start", sessionId: "one", targetLanguage: "en-US" },
  ]);

  expect(service.sendAudio("one", 1, SECOND)).toEqual({
    queuedAudioMs: 1000,
    maxQueuedAudioMs: 1000,
  });
  service.sendAudio("one", 2, SECOND);
  const stopped = service.stopSession("one", 3);
  await vi.waitFor(() => expect(script.commands().slice(2)).toEqual(["audio"]));
  acknowledge("one", 1);
  await vi.waitFor(() => expect(script.commands().slice(2)).toEqual(["audio", "audio"]));
  script.say({ type: "partial", sessionId: "one", text: "hello" });
  acknowledge("one", 2);
  expect(await stopped).toMatchObject({
    modelKind: "nemotron",
    inferredAudioMs: 2000,
    maxQueuedAudioMs: 2000,
    nativeSilenceFlushInferenceMs: null,
  });
  expect(events).toEqual([
    expect.objectContaining({ type: "audio-processed", queuedAudioMs: 1000 }),
    { type: "partial", sessionId: "one", text: "hello" },
    expect.objectContaining({ type: "audio-processed", queuedAudioMs: 0 }),
  ]);

  await service.startSession("two", english);
  expect(script.commands().filter((command) => command === "load")).toHaveLength(1);
  await expect(service.stopSession("one", 4)).rejects.toThrow("not active");
  // What comes late for the first recording leaves the second alone.
  await service.cancelSession("one");
  service.sendAudio("two", 1, SECOND);
});

it.each([
  [
    "an acknowledgement out of order",
    "sequence 7 while waiting for 1",
    () => acknowledge("one", 7),
  ],
  ["a failure", "too warm", () => script.say({ type: "error", error: "too warm" })],
  ["its end", "exited", () => script.exit()],
])(
  "refuses all further sound after %s of the helper, until a cancel",
  async (_what, error, fail) => {
    await service.startSession("one", english);
    service.sendAudio("one", 1, SECOND);
    script.say({ type: "error", sessionId: "other", error: "not ours" });
    const stopped = service.stopSession("one", 2);
    fail();
    await expect(stopped).rejects.toThrow(error);

    // Whoever speaks on right away need not know that the helper has to start again.
    await service.startSession("two", english);
    service.sendAudio("two", 1, SECOND);
    script.say({ type: "error", sessionId: "two", error: "again" });
    await vi.waitFor(() => expect(() => service.sendAudio("two", 2, SECOND)).toThrow("again"));
    await service.cancelSession("two");
    expect(() => service.sendAudio("two", 3, SECOND)).toThrow("not active");
  },
);

it("lets go at once of a recording that is cancelled, also when the helper hangs", async () => {
  await service.startSession("one", english);
  service.sendAudio("one", 1, SECOND);
  service.sendAudio("one", 2, SECOND);
  await service.cancelSession("one");
  await service.startSession("two", english);
  acknowledge("one", 1);
  service.sendAudio("two", 1, SECOND);
  expect(script.commands()).toEqual(["load", "start", "audio", "cancel", "start", "audio"]);
});

it("gives up on a model that stays a minute behind, and not before", async () => {
  await service.startSession("one", english);
  for (const bytes of [new Uint8Array(3), new Uint8Array()]) {
    expect(() => service.sendAudio("one", 1, bytes)).toThrow("complete PCM16 samples");
  }
  for (let second = 1; second <= 60; second += 1) service.sendAudio("one", second, SECOND);
  expect(() => service.sendAudio("one", 61, new Uint8Array(32))).toThrow("cannot keep up");
});

it("keeps a running meeting's model, whoever wants another one", async () => {
  await service.startSession("meeting", meeting);
  expect(await service.warmModel(english)).toBe(false);
  const outcome = { rewarmed: false, reason: "active-session" };
  expect(await service.rewarmModel(english)).toEqual(outcome);
  await expect(service.startSession("dictation", english)).rejects.toThrow("local meeting");
  expect(script.commands()).toEqual(["load", "start"]);

  await service.cancelSession("meeting");
  expect(await service.rewarmModel(english)).toEqual({ rewarmed: true });
  expect(script.received.slice(-2)).toEqual([
    { command: "load", ...english },
    { command: "rewarm", targetLanguage: "en-US" },
  ]);
});

it("keeps the model of a dictation from a meeting that wants to begin", async () => {
  await service.startSession("dictation", english);
  await expect(service.startSession("meeting", meeting)).rejects.toThrow("local dictation");
  service.sendAudio("dictation", 1, SECOND);
  expect(script.commands()).toEqual(["load", "start", "audio"]);
});

it("loads the earlier model again after another one failed, and says what is wrong with that", async () => {
  await service.warmModel(english);
  script.answer = async ({ command, modelDir }) => {
    if (command === "load" && modelDir === german.modelDir) throw new Error("no such file");
    return {};
  };
  await expect(service.startSession("one", german)).rejects.toThrow("is not downloaded");
  await service.startSession("two", english);
  expect(script.commands()).toEqual(["load", "load", "load", "start"]);
});

it("says why a meeting's model doesn't load", async () => {
  script.answer = () => Promise.reject(new Error("Not enough memory: 3.1 GB needed"));
  const failure = await service.startSession("one", meeting).catch((error: unknown) => error);
  const told = getUserFacingError(failure, { operation: "Meetings" });
  expect(told.message).toMatch(/^Check their model in Settings/);
  expect(told.diagnosticText).toContain("Not enough memory: 3.1 GB needed");
});

it("gives a model's memory back, but not while somebody speaks", async () => {
  await service.startSession("one", english);
  service.releaseModel();
  expect(script.helper.proc).not.toBeNull();
  await service.stopSession("one", 1);
  service.releaseModel();
  expect(script.helper.proc).toBeNull();
  await service.startSession("two", english);
  expect(script.starts).toBe(2);
});

it("hears again after a restart, with a new helper program", async () => {
  await service.startSession("one", english);
  service.shutdown();
  expect(() => service.sendAudio("one", 1, SECOND)).toThrow("not active");
  service.restart();
  await service.startSession("two", english);
  service.sendAudio("two", 1, SECOND);
  expect([script.starts, script.commands().slice(2)]).toEqual([2, ["load", "start", "audio"]]);
});

it("lets go of model files while they change, and of no others", async () => {
  const englishDir = getModelDirectory(ENGLISH);
  await service.startSession("one", english);
  const change = (folder: string, mutation = async () => "changed") =>
    service.withModelFilesReleased(folder, mutation);
  await expect(change(englishDir)).rejects.toThrow("Stop Local Dictation");
  const { proc } = script.helper;
  expect(await change(getModelDirectory(MULTILINGUAL))).toBe("changed");
  expect(script.helper.proc).toBe(proc);
  await service.cancelSession("one");

  await change(englishDir, async () => {
    expect(script.helper.proc).toBeNull();
    await expect(service.startSession("two", english)).rejects.toThrow("Wait for the local");
    await expect(change(englishDir)).rejects.toThrow("already in progress");
    return "";
  });
  await service.startSession("two", english);
  expect(script.starts).toBe(2);
});

it("loads the model again when its helper would not let go of the files in time", async () => {
  await service.warmModel(english);
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  Object.assign(script.helper.proc ?? {}, { kill: () => true });
  const change = service.withModelFilesReleased(getModelDirectory(ENGLISH), () => {});
  const refusal = expect(change).rejects.toThrow("did not release its model files");
  await vi.advanceTimersByTimeAsync(5000);
  vi.useRealTimers();
  await refusal;
  await service.startSession("one", english);
  expect(script.commands()).toEqual(["load", "load", "start"]);
});

it.each([
  [ENGLISH, "en", ""],
  [ENGLISH, "auto", null],
  [ENGLISH, "de", null],
  [MULTILINGUAL, "auto", "auto"],
  [MULTILINGUAL, "pt", "pt-BR"],
] as const)("loads %s for %s with the language %j", (model, language, targetLanguage) => {
  const configure = () => getDictationModelConfig(model, language, []);
  if (targetLanguage === null) expect(configure).toThrow("fixed English only");
  else expect(configure()).toMatchObject({ targetLanguage });
});
