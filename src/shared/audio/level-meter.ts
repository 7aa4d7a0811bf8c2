import { type AnalyserTap, findAnalyserObstacle, openAnalyserTap } from "./analyser-tap.ts";
import { boundedOption } from "./bounded-option.ts";

/** A frame this little above the floor still counts as background. */
const QUIET_FRAME_FACTOR = 1.15;
const LOUD_FRAME_SHARE = 0.005;

export interface MicrophoneLevelOptions {
  updateIntervalMs: number;
  analyserFftSize: number;
  smoothingTimeConstant: number;
  levelGain: number;
  levelSmoothing: number;
  quietFloor: number;
  quietRise: number;
  autoStart: boolean;
  onLevel?: (
    level: number,
    details: { frameCount: number; rms: number; noiseFloor: number },
  ) => void;
}

export const DEFAULT_LEVEL_OPTIONS: Readonly<MicrophoneLevelOptions> = {
  updateIntervalMs: 40,
  analyserFftSize: 1024,
  smoothingTimeConstant: 0.15,
  levelGain: 18,
  levelSmoothing: 0.35,
  quietFloor: 0.0025,
  quietRise: 0.004,
  autoStart: true,
};

export interface MicrophoneLevelSnapshot {
  supported: boolean;
  failed: boolean;
  failureReason: string;
  frameCount: number;
  rms: number;
  noiseFloor: number;
  level: number;
}

export interface MicrophoneLevelMonitor {
  canSample(): boolean;
  sampleNow(): MicrophoneLevelSnapshot;
  snapshot(): MicrophoneLevelSnapshot;
  dispose(): void;
}

function clampUnit(value: number): number {
  return Math.min(1, Math.max(0, value));
}

export function normalizeWaveformLevel(value: unknown): number {
  return typeof value === "number" && Number.isFinite(value) ? clampUnit(value) : 0;
}

export function createLiveMicrophoneLevelMonitor(
  stream: MediaStream | null | undefined,
  given: Partial<MicrophoneLevelOptions> = {},
): MicrophoneLevelMonitor {
  const option = (name: keyof typeof DEFAULT_LEVEL_OPTIONS, min: number, max?: number) =>
    boundedOption(
      given[name] as number | undefined,
      DEFAULT_LEVEL_OPTIONS[name] as number,
      min,
      max,
    );
  const levelGain = option("levelGain", 4);
  const levelSmoothing = option("levelSmoothing", 0.05, 1);
  const quietRise = option("quietRise", 0.001, 0.05);

  const record: MicrophoneLevelSnapshot = {
    supported: false,
    failed: false,
    failureReason: findAnalyserObstacle(stream),
    frameCount: 0,
    rms: 0,
    noiseFloor: option("quietFloor", 0.0005),
    level: 0,
  };
  let tap: AnalyserTap | null = null;
  let timer: ReturnType<typeof setInterval> | undefined;

  function release(): void {
    clearInterval(timer);
    tap?.release();
    tap = null;
  }

  function guarded(step: () => void): void {
    try {
      step();
    } catch (error) {
      record.failed = true;
      record.failureReason = (error as Error)?.message || String(error);
      release();
    }
  }

  function measure(): void {
    if (!tap) return;
    tap.resume();
    const rms = tap.readRms();
    const isQuiet = rms <= record.noiseFloor * QUIET_FRAME_FACTOR;
    const share = isQuiet ? quietRise : LOUD_FRAME_SHARE;
    record.frameCount += 1;
    record.rms = rms;
    record.noiseFloor = record.noiseFloor * (1 - share) + rms * share;
    const target = clampUnit((rms - record.noiseFloor) * levelGain);
    record.level = clampUnit(record.level + (target - record.level) * levelSmoothing);
    const { frameCount, noiseFloor, level } = record;
    given.onLevel?.(level, { frameCount, rms, noiseFloor });
  }

  if (stream && !record.failureReason) {
    guarded(() => {
      tap = openAnalyserTap(stream, {
        fftSize: Math.round(option("analyserFftSize", 256)),
        smoothingTimeConstant: option("smoothingTimeConstant", 0.01, 0.95),
      });
      record.supported = true;
      measure();
      if (given.autoStart !== false) {
        timer = setInterval(() => guarded(measure), Math.round(option("updateIntervalMs", 16)));
      }
    });
  }

  return {
    canSample: () => record.supported && !record.failed,
    sampleNow() {
      guarded(measure);
      return { ...record };
    },
    snapshot: () => ({ ...record }),
    dispose: release,
  };
}
