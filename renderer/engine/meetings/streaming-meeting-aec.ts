interface StreamingMeetingAecOptions {
  sampleRate?: number;
  /** How much of the room's echo the filter can hold, in samples. */
  filterLength?: number;
  stepSize?: number;
  /** Input power below which there is nothing to learn from. */
  epsilon?: number;
}

export interface EchoDiagnostics {
  aecState: "inactive" | "calibrating" | "active" | "fallback";
  /** Null until the delay was first estimated. */
  estimatedDelayMs: number | null;
  referenceCorrelation: number | null;
  doubleTalkFrames: number;
  fallbackFrames: number;
  clippedSamples: number;
}

interface CancelledFrame {
  cleanedMic: Float32Array<ArrayBuffer>;
  mixed: Float32Array<ArrayBuffer>;
  diagnostics: EchoDiagnostics;
}

/**
 * Takes what the computer plays out of what the microphone hears: finds how much later it arrives
 * there, and learns what the room makes of it.
 *
 * The audio thread gets this class as text. It must use no name from outside itself.
 */
export class StreamingMeetingAec {
  readonly sampleRate: number;
  readonly filterLength: number;
  readonly stepSize: number;
  readonly epsilon: number;

  readonly maxDelaySamples: number;
  readonly calibrationSamples: number;
  readonly refreshSamples: number;
  readonly correlationThreshold = 0.35;
  readonly referenceRmsThreshold = 0.01;
  /** -18 dB. */
  readonly fallbackGain = 10 ** (-18 / 20);

  /** Kept through a new delay: what they learned of the room still mostly holds. */
  readonly weights: Float32Array;
  readonly referenceRing: Float32Array;
  referenceSampleIndex = 0;

  /** The latest second in which the computer played something, of both sides. */
  readonly calibrationMic: Float32Array;
  readonly calibrationRef: Float32Array;
  calibrationWriteIndex = 0;
  calibrationCount = 0;

  samplesSinceEstimate = 0;
  estimateFailures = 0;
  estimatedDelaySamples = 0;
  referenceCorrelation: number | null = null;
  aecState: "calibrating" | "active" | "fallback" = "calibrating";
  doubleTalkFrames = 0;
  fallbackFrames = 0;
  clippedSamples = 0;

  constructor(options: StreamingMeetingAecOptions = {}) {
    this.sampleRate = options.sampleRate || 16000;
    this.filterLength = options.filterLength || 256;
    this.stepSize = options.stepSize || 0.05;
    // 256 taps at the faintest level that counts as sound. With less, a quiet moment of the computer
    // multiplies every correction, and the filter runs wild as soon as both sides speak.
    this.epsilon = options.epsilon || 0.0256;
    this.maxDelaySamples = Math.round(this.sampleRate * 0.2);
    this.calibrationSamples = this.sampleRate;
    this.refreshSamples = 5 * this.sampleRate;
    this.weights = new Float32Array(this.filterLength);
    this.referenceRing = new Float32Array(this.maxDelaySamples + this.filterLength + 4096);
    this.calibrationMic = new Float32Array(this.calibrationSamples);
    this.calibrationRef = new Float32Array(this.calibrationSamples);
  }

  diagnostics(): EchoDiagnostics {
    const { referenceCorrelation, doubleTalkFrames, fallbackFrames, clippedSamples } = this;
    return {
      aecState: this.aecState,
      estimatedDelayMs:
        referenceCorrelation === null
          ? null
          : (this.estimatedDelaySamples * 1000) / this.sampleRate,
      referenceCorrelation,
      doubleTalkFrames,
      fallbackFrames,
      clippedSamples,
    };
  }

  /** Both sides of the same stretch of time. A missing one, or the end of a shorter one, is silence. */
  processFrame(mic: Float32Array | null, reference: Float32Array | null): CancelledFrame {
    const length = Math.max(mic?.length ?? 0, reference?.length ?? 0);
    const microphone = new Float32Array(length);
    const system = new Float32Array(length);
    if (mic) microphone.set(mic);
    if (reference) system.set(reference);
    if (length === 0) {
      return { cleanedMic: microphone, mixed: system, diagnostics: this.diagnostics() };
    }

    const systemRms = this.rms(system);
    const isReferenceActive = systemRms >= this.referenceRmsThreshold;
    if (isReferenceActive) this.recordCalibration(microphone, system);
    this.maybeUpdateDelay(isReferenceActive);

    const history = this.takeReference(system);
    const delayed = history.subarray(this.filterLength - 1);
    const correlation = isReferenceActive ? this.normalizedCorrelation(microphone, delayed, 0) : 0;
    const isEcho = correlation >= this.correlationThreshold;
    const isDoubleTalk =
      isReferenceActive && !isEcho && this.rms(microphone) > Math.max(0.08, 0.8 * systemRms);
    if (isDoubleTalk) this.doubleTalkFrames += 1;

    let cleanedMic = microphone;
    if (this.aecState === "active" && isReferenceActive) {
      cleanedMic = this.cancelEcho(microphone, history, !isDoubleTalk);
    } else if (this.aecState === "fallback" && isEcho) {
      this.fallbackFrames += 1;
      cleanedMic = microphone.map((sample) => sample * this.fallbackGain);
    }
    return { cleanedMic, mixed: this.mix(cleanedMic, system), diagnostics: this.diagnostics() };
  }

  /**
   * Stores the frame, and answers what the filter needs for it: the system audio as it is expected to
   * arrive at the microphone, with one filter length less a sample of what came before.
   */
  takeReference(system: Float32Array): Float32Array {
    const { referenceRing, filterLength } = this;
    const frameBase = this.referenceSampleIndex;
    for (let i = 0; i < system.length; i += 1) {
      referenceRing[(frameBase + i) % referenceRing.length] = system[i] as number;
    }
    this.referenceSampleIndex += system.length;
    const first = frameBase - this.estimatedDelaySamples - (filterLength - 1);
    const history = new Float32Array(system.length + filterLength - 1);
    for (let i = 0; i < history.length; i += 1) history[i] = this.referenceAt(first + i);
    return history;
  }

  /** Silence where nothing was heard yet, and where it is forgotten. */
  referenceAt(absoluteIndex: number): number {
    const age = this.referenceSampleIndex - absoluteIndex;
    if (absoluteIndex < 0 || age <= 0 || age > this.referenceRing.length) return 0;
    return this.referenceRing[absoluteIndex % this.referenceRing.length] as number;
  }

  /** Each correction comes from the error before it, so the next sample is heard with it applied. */
  cancelEcho(
    microphone: Float32Array,
    history: Float32Array,
    mayLearn: boolean,
  ): Float32Array<ArrayBuffer> {
    const { weights, filterLength, stepSize, epsilon } = this;
    const cleaned = new Float32Array(microphone.length);
    for (let n = 0; n < microphone.length; n += 1) {
      const newest = n + filterLength - 1;
      let echo = 0;
      let power = 0;
      for (let k = 0; k < filterLength; k += 1) {
        const sample = history[newest - k] as number;
        echo += (weights[k] as number) * sample;
        power += sample * sample;
      }
      const error = (microphone[n] as number) - echo;
      cleaned[n] = error;
      if (!mayLearn || power <= epsilon) continue;
      const gain = (stepSize * error) / (power + epsilon);
      for (let k = 0; k < filterLength; k += 1) {
        weights[k] = (weights[k] as number) + gain * (history[newest - k] as number);
      }
    }
    return cleaned;
  }

  mix(cleanedMic: Float32Array, system: Float32Array): Float32Array<ArrayBuffer> {
    const mixed = new Float32Array(system.length);
    for (let i = 0; i < mixed.length; i += 1) {
      const sum = ((cleanedMic[i] as number) + (system[i] as number)) * 0.5;
      if (sum > 1 || sum < -1) this.clippedSamples += 1;
      mixed[i] = Math.max(-1, Math.min(1, sum));
    }
    return mixed;
  }

  recordCalibration(mic: Float32Array, reference: Float32Array): void {
    for (let i = 0; i < mic.length; i += 1) {
      this.calibrationMic[this.calibrationWriteIndex] = mic[i] as number;
      this.calibrationRef[this.calibrationWriteIndex] = reference[i] as number;
      this.calibrationWriteIndex = (this.calibrationWriteIndex + 1) % this.calibrationSamples;
    }
    this.calibrationCount = Math.min(this.calibrationSamples, this.calibrationCount + mic.length);
    this.samplesSinceEstimate += mic.length;
  }

  /** Every fourth sample of a full window, oldest first: enough to find a delay by. */
  readCalibrationBuffer(ring: Float32Array): Float32Array {
    const window = new Float32Array(Math.floor(ring.length / 4));
    for (let i = 0; i < window.length; i += 1) {
      window[i] = ring[(this.calibrationWriteIndex + 4 * i) % ring.length] as number;
    }
    return window;
  }

  maybeUpdateDelay(isReferenceActive: boolean): void {
    if (!isReferenceActive || this.calibrationCount < this.calibrationSamples) return;
    const isDue = this.samplesSinceEstimate >= this.refreshSamples;
    if (this.referenceCorrelation !== null && !isDue) return;
    this.samplesSinceEstimate = 0;
    const { delaySamples, correlation } = this.estimateDelay();
    this.estimatedDelaySamples = delaySamples;
    this.referenceCorrelation = correlation;
    if (correlation >= this.correlationThreshold) {
      this.estimateFailures = 0;
      this.aecState = "active";
      return;
    }
    this.estimateFailures += 1;
    if (this.estimateFailures >= 2) this.aecState = "fallback";
  }

  estimateDelay(): { delaySamples: number; correlation: number } {
    const mic = this.readCalibrationBuffer(this.calibrationMic);
    const reference = this.readCalibrationBuffer(this.calibrationRef);
    const best = { delaySamples: 0, correlation: 0 };
    for (let lag = 0; lag <= Math.floor(this.maxDelaySamples / 4); lag += 2) {
      const correlation = this.normalizedCorrelation(mic, reference, lag);
      if (correlation <= best.correlation) continue;
      best.delaySamples = 4 * lag;
      best.correlation = correlation;
    }
    return best;
  }

  /** How alike `left` is to `right` so many samples earlier, from -1 to 1. */
  normalizedCorrelation(left: Float32Array, right: Float32Array, delaySamples: number): number {
    const end = Math.min(left.length, right.length + delaySamples);
    let product = 0;
    let leftPower = 0;
    let rightPower = 0;
    for (let i = delaySamples; i < end; i += 1) {
      const a = left[i] as number;
      const b = right[i - delaySamples] as number;
      product += a * b;
      leftPower += a * a;
      rightPower += b * b;
    }
    const scale = Math.sqrt(leftPower * rightPower);
    return scale > 1e-9 ? product / scale : 0;
  }

  rms(samples: Float32Array): number {
    let power = 0;
    for (let i = 0; i < samples.length; i += 1) power += (samples[i] as number) ** 2;
    return samples.length > 0 ? Math.sqrt(power / samples.length) : 0;
  }
}
