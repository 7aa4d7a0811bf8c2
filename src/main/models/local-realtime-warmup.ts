import { errorMessage } from "../../shared/errors/error-message.ts";
import { canHear } from "../../shared/models/model-status.ts";
import type { AppConfig } from "../../shared/settings/app-config.ts";
import {
  chooseLocalTranscriptionModel,
  getLocalTranscriptionModelStatus,
} from "./dictation-models.ts";
import { markSystemResume } from "./local-audio-session.ts";
import { getLocalRealtimeAsrService, type RewarmOutcome } from "./local-realtime-asr-service.ts";
import { getDictationModelConfig, type RealtimeModelConfig } from "./realtime-model-config.ts";

/** The computer often reports a wake twice: when it resumes, and when it is unlocked. */
const RESUME_REWARM_COALESCE_MS = 15_000;

type Failure = { reason: "failed"; error: unknown };
type WarmOutcome =
  | { warmed: true }
  | { warmed: false; reason: "not-applicable" | "active-session" }
  | ({ warmed: false } & Failure);
type WakeRewarmOutcome =
  | RewarmOutcome
  | { rewarmed: false; reason: "not-applicable" | "recently-rewarmed" }
  | ({ rewarmed: false } & Failure);

type WarmupTarget = { model: string; key: string; load: () => RealtimeModelConfig };

/** Null when dictation runs in the cloud, or its model is not installed. */
function getWarmupTarget(config: AppConfig): WarmupTarget | null {
  if (config.routing.transcription.mode !== "local") return null;
  if (!canHear(getLocalTranscriptionModelStatus(config))) return null;
  const model = chooseLocalTranscriptionModel(config);
  const { language, languageHints } = config.modes.transcription.transcription;
  return {
    model,
    key: [model, language, languageHints.join(",")].join(":"),
    load: () => getDictationModelConfig(model, language, languageHints),
  };
}

const usesLocalSpeech = ({ routing }: AppConfig): boolean =>
  [routing.transcription.mode, routing.meeting.mode].includes("local");

function log(stage: string, details: Record<string, unknown>): void {
  const line = JSON.stringify({ stage, ...details });
  if (stage.endsWith("failed")) console.warn("[local-realtime-warmup]", line);
  else console.info("[local-realtime-warmup]", line);
}

/**
 * Loads the local dictation model ahead of its use, so that the first words after a start or a wake
 * are heard as soon as any others. Nothing here rejects.
 */
export function createLocalRealtimeWarmupCoordinator() {
  let isStartupOver = false;
  let scheduledCount = 0;
  let runningRewarm: { key: string; outcome: Promise<WakeRewarmOutcome> } | null = null;
  let lastRewarm = { key: "", atMs: 0 };

  async function warm(config: AppConfig, reason: string): Promise<WarmOutcome> {
    const startedAtMs = Date.now();
    let model = "";
    try {
      const target = getWarmupTarget(config);
      if (!target) {
        if (!usesLocalSpeech(config)) getLocalRealtimeAsrService().releaseModel();
        log("skipped", { reason });
        return { warmed: false, reason: "not-applicable" };
      }
      model = target.model;
      log("started", { reason, model });
      const isLoaded = await getLocalRealtimeAsrService().warmModel(target.load());
      const elapsedMs = Date.now() - startedAtMs;
      if (isLoaded) {
        log("ready", { reason, model, elapsedMs });
        return { warmed: true };
      }
      log("skipped", { reason, model, elapsedMs, skipReason: "active-session" });
      return { warmed: false, reason: "active-session" };
    } catch (error) {
      const elapsedMs = Date.now() - startedAtMs;
      log("failed", { reason, model, elapsedMs, error: errorMessage(error) });
      return { warmed: false, reason: "failed", error };
    }
  }

  /** Once the application has time for it. Settings that change earlier are in `config` by then. */
  async function warmAtStartup(config: AppConfig): Promise<WarmOutcome> {
    isStartupOver = true;
    return warm(config, "app-startup");
  }

  /** Of several within one turn, only the last one counts. */
  function scheduleWarmup(config: AppConfig, reason: string): void {
    if (!isStartupOver) return;
    scheduledCount += 1;
    const mine = scheduledCount;
    log("queued", { reason });
    setImmediate(() => {
      if (mine === scheduledCount) void warm(config, reason);
      else log("superseded", { reason });
    });
  }

  async function rewarm(target: WarmupTarget, reason: string): Promise<WakeRewarmOutcome> {
    const { model, key } = target;
    const startedAtMs = Date.now();
    const finished = (stage: string, details: Record<string, unknown> = {}) =>
      log(stage, { reason, model, elapsedMs: Date.now() - startedAtMs, ...details });
    log("rewarm-started", { reason, model });
    try {
      const outcome = await getLocalRealtimeAsrService().rewarmModel(target.load());
      if (outcome.rewarmed) {
        lastRewarm = { key, atMs: Date.now() };
        finished("rewarm-ready");
      } else {
        finished("rewarm-skipped", { skipReason: outcome.reason });
      }
      return outcome;
    } catch (error) {
      finished("rewarm-failed", { error: errorMessage(error) });
      return { rewarmed: false, reason: "failed", error };
    }
  }

  async function rewarmAfterWake(config: AppConfig, reason: string): Promise<WakeRewarmOutcome> {
    const wokeAtMs = Date.now();
    markSystemResume(wokeAtMs);
    try {
      const target = getWarmupTarget(config);
      if (!target) {
        log("rewarm-skipped", { reason });
        return { rewarmed: false, reason: "not-applicable" };
      }
      const { model, key } = target;
      if (runningRewarm?.key === key) {
        log("rewarm-coalesced", { reason, model });
        return runningRewarm.outcome;
      }
      if (lastRewarm.key === key && wokeAtMs - lastRewarm.atMs < RESUME_REWARM_COALESCE_MS) {
        log("rewarm-coalesced", { reason, model });
        return { rewarmed: false, reason: "recently-rewarmed" };
      }
      const running = { key, outcome: rewarm(target, reason) };
      runningRewarm = running;
      const outcome = await running.outcome;
      if (runningRewarm === running) runningRewarm = null;
      return outcome;
    } catch (error) {
      log("rewarm-failed", { reason, error: errorMessage(error) });
      return { rewarmed: false, reason: "failed", error };
    }
  }

  return { warmAtStartup, scheduleWarmup, rewarmAfterWake };
}

export const localRealtimeWarmupCoordinator = createLocalRealtimeWarmupCoordinator();
