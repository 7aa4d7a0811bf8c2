import { boundedOption } from "./bounded-option.ts";
import { watchLoudness } from "./loudness-watch.ts";

/** A frame this little above the floor still counts as background. */
const QUIET_FRAME_FACTOR = 1.15;
const LOUD_FRAME_SHARE = 0.005;

interface MicrophoneLevelOptions {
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

const DEFAULT_LEVEL_OPTIONS: Readonly<MicrophoneLevelOptions> = {
  updateIntervalMs: 40,
  analyserFftSize: 1024,
  smoothingTimeConstant: 0.15,
  levelGain: 18,
  levelSmoothing: 0.35,
  quietFloor: 0.0025,
  quietRise: 0.004,
  autoStart: true,
};

interface MicrophoneLevelSnapshot {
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

  const meter = { frameCount: 0, rms: 0, noiseFloor: option("quietFloor", 0.0005), level: 0 };

  function measure(rms: number): void {
    const isQuiet = rms <= meter.noiseFloor * QUIET_FRAME_FACTOR;
    const share = isQuiet ? quietRise : LOUD_FRAME_SHARE;
    meter.frameCount += 1;
    meter.rms = rms;
    meter.noiseFloor = meter.noiseFloor * (1 - share) + rms * share;
    const target = clampUnit((rms - meter.noiseFloor) * levelGain);
    meter.level = clampUnit(meter.level + (target - meter.level) * levelSmoothing);
    const { level, ...details } = meter;
    given.onLevel?.(level, details);
  }

  const watch = watchLoudness(
    stream,
    {
      fftSize: Math.round(option("analyserFftSize", 256)),
      smoothingTimeConstant: option("smoothingTimeConstant", 0.01, 0.95),
      intervalMs: given.autoStart === false ? null : Math.round(option("updateIntervalMs", 16)),
    },
    measure,
  );
  const snapshot = () => ({ ...watch.status, ...meter });

  return {
    canSample: () => watch.status.supported && !watch.status.failed,
    sampleNow() {
      watch.measure();
      return snapshot();
    },
    snapshot,
    dispose: watch.release,
  };
}
