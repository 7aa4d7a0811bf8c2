import { beforeEach, expect, it, vi } from "vitest";
import type { AppConfig } from "../../shared/settings/app-config.ts";
import { DEFAULT_CONFIG } from "../../shared/settings/config-defaults.ts";
import type { WhisperLanguageCode } from "../../shared/settings/languages.ts";
import { simplemerge } from "../../shared/settings/simplemerge.ts";
import { createLocalRealtimeWarmupCoordinator } from "./local-realtime-warmup.ts";

const service = vi.hoisted(() => ({
  warmModel: vi.fn(),
  rewarmModel: vi.fn(),
  releaseModel: vi.fn(),
}));
const getStatus = vi.hoisted(() => vi.fn());
vi.mock("electron", () => import("../surfaces/fake-shell.fixture.ts"));
vi.mock("./local-realtime-asr-service.ts", () => ({ getLocalRealtimeAsrService: () => service }));
vi.mock("./dictation-models.ts", async (load) => ({
  ...(await load<object>()),
  getLocalTranscriptionModelStatus: getStatus,
}));

const local = (language: WhisperLanguageCode): AppConfig =>
  simplemerge<AppConfig>(DEFAULT_CONFIG, {
    routing: { transcription: { mode: "local" } },
    localTranscription: { model: "tovrin-asr-multilingual" },
    modes: { transcription: { transcription: { language } } },
  });

let coordinator: ReturnType<typeof createLocalRealtimeWarmupCoordinator>;
beforeEach(() => {
  vi.useRealTimers();
  vi.spyOn(console, "info").mockReturnValue();
  vi.spyOn(console, "warn").mockReturnValue();
  getStatus.mockReset().mockReturnValue({ downloaded: true });
  service.warmModel.mockReset().mockResolvedValue(true);
  service.rewarmModel.mockReset().mockResolvedValue({ rewarmed: true });
  coordinator = createLocalRealtimeWarmupCoordinator();
});

it("loads only a model that is there and wanted, and never fails its caller", async () => {
  const notApplicable = { warmed: false, reason: "not-applicable" };
  expect(await coordinator.warmAtStartup(DEFAULT_CONFIG)).toEqual(notApplicable);
  expect(service.releaseModel).toHaveBeenCalledOnce();
  getStatus.mockReturnValue({ downloaded: false });
  expect(await coordinator.warmAtStartup(local("de"))).toEqual(notApplicable);
  getStatus.mockImplementation(() => {
    throw new Error("disk gone");
  });
  expect(await coordinator.warmAtStartup(local("de"))).toMatchObject({ reason: "failed" });
  expect(await coordinator.rewarmAfterWake(local("de"), "wake")).toMatchObject({
    reason: "failed",
  });
  expect(service.warmModel).not.toHaveBeenCalled();
  // A model that is needed now and then stays.
  expect(service.releaseModel).toHaveBeenCalledOnce();
  // An earlier version is dictated with, too.
  getStatus.mockReset().mockReturnValue({ downloaded: false, updateAvailable: true });
  expect(await coordinator.warmAtStartup(local("de"))).toEqual({ warmed: true });
});

it("loads once for several changes of the settings, with the last of them", async () => {
  coordinator.scheduleWarmup(local("es"), "before the start-up's own");
  await coordinator.warmAtStartup(DEFAULT_CONFIG);
  for (const language of ["de", "fr", "it"] as const)
    coordinator.scheduleWarmup(local(language), "saved");
  await vi.waitFor(() => expect(service.warmModel).toHaveBeenCalled());
  expect(service.warmModel.mock.calls).toEqual([
    [expect.objectContaining({ targetLanguage: "it-IT" })],
  ]);
});

it("takes a resume and the unlocking after it for one wake", async () => {
  vi.useFakeTimers();
  const wake = (language: WhisperLanguageCode = "de") =>
    coordinator.rewarmAfterWake(local(language), "wake");
  service.rewarmModel.mockResolvedValueOnce({ rewarmed: false, reason: "active-session" });
  expect(await wake()).toMatchObject({ reason: "active-session" });

  expect(await Promise.all([wake(), wake()])).toEqual([{ rewarmed: true }, { rewarmed: true }]);
  vi.advanceTimersByTime(14_999);
  expect(await wake()).toMatchObject({ reason: "recently-rewarmed" });
  expect(await wake("fr")).toEqual({ rewarmed: true });
  vi.advanceTimersByTime(15_000);
  expect(await wake("fr")).toEqual({ rewarmed: true });
  expect(service.rewarmModel).toHaveBeenCalledTimes(4);
});
