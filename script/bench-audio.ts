// Compares how the recorder changes sample rates with how FFmpeg does it:
//   node_modules/.bin/node script/bench-audio.ts
// Level: louder or softer than the ideal. Delay: later than the ideal; a negative one is sound lost
// at the start. Distortion: what is left of the difference once level and delay are taken out.

import { execFileSync } from "node:child_process";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { resamplePcm16Chunks } from "../renderer/engine/audio/pcm16-resampler.ts";
import { resolveFfmpegBinary } from "../src/main/audio-processing/ffmpeg-binary.ts";
import { encodePcmChunksToWavBytes } from "../src/shared/audio/pcm-wav.ts";
import { openMicrophonePage } from "../tests/microphone-page.ts";

const SENTENCE = "Please send the report to Anna before noon, and thank her for the help.";
const SWEEP_FROM_HZ = 100;
const SWEEP_TO_HZ = 7000;
const SWEEP_SECONDS = 4;
/**
 * Samples used on each side of a point between two samples, 64 in all.
 */
const SINC_HALF_WIDTH = 32;
const MAX_DELAY_MS = 1500;

type Samples = Int16Array<ArrayBuffer>;
/**
 * The copy gets a buffer of its own that starts at zero. A Buffer may be a view at an odd offset
 * into a larger one, which Int16Array would refuse.
 */
const toSamples = (bytes: Uint8Array): Samples => new Int16Array(Uint8Array.from(bytes).buffer);
/**
 * Shares the memory and takes the whole buffer, so the samples must not be a part of a larger
 * array.
 */
const toBytes = (samples: Samples) => new Uint8Array(samples.buffer);

/**
 * Sends raw mono 16-bit samples through FFmpeg by pipes. The filter text is glued to the aresample
 * argument, so it has to begin with a colon.
 */
function convertWithFfmpeg(samples: Samples, from: number, to: number, filter = ""): Samples {
  const input = ["-f", "s16le", "-ar", String(from), "-ac", "1", "-i", "pipe:0"];
  const output = ["-af", `aresample=${to}${filter}`, "-f", "s16le", "pipe:1"];
  const options = { input: toBytes(samples), maxBuffer: 1 << 28 };
  const args = ["-v", "error", ...input, ...output];
  return toSamples(execFileSync(resolveFfmpegBinary(), args, options));
}

/**
 * The pitch rises by the same factor every second. Because the phase is a formula of time, the
 * sweep can be made at any rate without conversion, and its top of 7000 Hz stays below half of the
 * lowest rate, 16,000.
 */
function createSweep(rate: number): Samples {
  // ln(70) / 4 is about 1.06 per second. Dividing by it in the scale makes the sweep start at
  // exactly 100 Hz.
  const growth = Math.log(SWEEP_TO_HZ / SWEEP_FROM_HZ) / SWEEP_SECONDS;
  const scale = (2 * Math.PI * SWEEP_FROM_HZ) / growth;
  return Int16Array.from({ length: rate * SWEEP_SECONDS }, (_, i) =>
    Math.round(12_000 * Math.sin(scale * (Math.exp((growth * i) / rate) - 1))),
  );
}

/**
 * Needs the flite program on the path. The 16 kHz result is the source from which the speech at
 * the other rates is derived.
 */
function createSpeech(folder: string): Samples {
  const file = join(folder, "speech.raw.wav");
  execFileSync("flite", ["-voice", "slt", "-t", SENTENCE, "-o", file]);
  const args = ["-v", "error", "-i", file, "-ar", "16000", "-ac", "1", "-f", "s16le", "pipe:1"];
  return toSamples(execFileSync(resolveFfmpegBinary(), args, { maxBuffer: 1 << 28 }));
}

/**
 * The whole way: microphone, the browser's own conversion, worklet. It runs in real time: a busy
 * machine drops sound here and shows as distortion, so run the comparison on a quiet one.
 */
async function recordInChromium(folder: string, samples: Samples, rate: number): Promise<Samples> {
  const file = join(folder, "microphone.wav");
  writeFileSync(file, encodePcmChunksToWavBytes([toBytes(samples)], { sampleRate: rate }) ?? "");
  const { page, close } = await openMicrophonePage(file);
  try {
    // The page waits as long as the signal lasts: 192,000 samples at 48,000 Hz give 4000 ms. The
    // bytes return as plain numbers because the result is serialised on its way out of the page.
    const recorded: number[] = await page.evaluate(`(async () => {
      const { createRealtimePcmRecorder } = await import("/renderer/engine/audio/pcm-recorder.ts");
      await (await import("/renderer/engine/audio/warm-up.ts")).warmUpAudio();
      // Without the voice processing, which changes level and tone on purpose.
      const stream = await navigator.mediaDevices.getUserMedia({ audio: {
        echoCancellation: false, noiseSuppression: false, autoGainControl: false } });
      const chunks = [];
      const recorder = await createRealtimePcmRecorder(stream, { onChunk: (c) => chunks.push(...c) });
      await recorder.start();
      await new Promise((resolve) => setTimeout(resolve, ${(samples.length / rate) * 1000}));
      await recorder.stop();
      return chunks;
    })()`);
    return toSamples(Uint8Array.from(recorded));
  } finally {
    await close();
  }
}

/** The value between two samples, as a band-limited signal has it. */
function interpolate(samples: Samples, position: number): number {
  const centre = Math.floor(position);
  let sum = 0;
  // For position 10.25 this runs from -21 to 42. The window falls to zero 32 samples away, so the
  // cut leaves no step, and samples beyond either end count as silence.
  for (let i = centre - SINC_HALF_WIDTH + 1; i <= centre + SINC_HALF_WIDTH; i += 1) {
    const x = position - i;
    const window = 0.5 + 0.5 * Math.cos((Math.PI * x) / SINC_HALF_WIDTH);
    // At distance zero the quotient would be 0 / 0, so its limit of 1 is used.
    sum += (samples[i] ?? 0) * window * (x === 0 ? 1 : Math.sin(Math.PI * x) / (Math.PI * x));
  }
  return sum;
}

interface Quality {
  levelDb: number;
  delayMs: number;
  distortionDb: number;
}

/** Least squares: how much of the ideal, shifted by `delay`, is in the output, and what is not. */
function compare(output: Samples, ideal: Samples, delay: number, step: number) {
  // Keeps the shifted index inside the ideal, with room for the interpolation around it. A delay
  // of 10 leaves out 42 samples at each end.
  const margin = SINC_HALF_WIDTH + Math.ceil(Math.abs(delay));
  const end = Math.min(output.length, ideal.length) - margin;
  let [cross, idealPower, outputPower] = [0, 0, 0];
  for (let i = margin; i < end; i += step) {
    // A positive delay means that the output is late, so the ideal is read that much earlier.
    // Whole delays need no interpolation, which keeps the wide search affordable.
    const wanted = Number.isInteger(delay)
      ? (ideal[i - delay] ?? 0)
      : interpolate(ideal, i - delay);
    const given = output[i] ?? 0;
    cross += wanted * given;
    idealPower += wanted * wanted;
    outputPower += given * given;
  }
  const gain = cross / idealPower;
  // The share of the output's power that the scaled ideal does not explain. An output at half the
  // level gives a gain of 0.5 and a residue of 0; an unrelated one comes close to 1.
  return { gain, residue: 1 - (gain * cross) / outputPower };
}

/**
 * The lowest rating wins, and on a tie the earlier candidate stays. The list must not be empty,
 * since reduce has no starting value.
 */
function findBest(candidates: number[], rate: (candidate: number) => number): number {
  return candidates.reduce((best, next) => (rate(next) < rate(best) ? next : best));
}

/**
 * Finds the delay from coarse to fine, then takes level and distortion at that delay. At 16,000 Hz
 * the first pass tries 48,001 whole delays, from -24,000 to 24,000.
 */
function measure(output: Samples, ideal: Samples, rate: number): Quality {
  const limit = Math.round((MAX_DELAY_MS * rate) / 1000);
  // findBest rates the current best again at each comparison, so residues are remembered. Each
  // step gets a memory of its own, because another step looks at other samples.
  const residueAt = (step: number) => {
    const known = new Map<number, number>();
    return (delay: number) => {
      const residue = known.get(delay) ?? compare(output, ideal, delay, step).residue;
      known.set(delay, residue);
      return residue;
    };
  };
  const whole = Array.from({ length: 2 * limit + 1 }, (_, i) => i - limit);
  let delay = findBest(whole, residueAt(37));
  for (const precision of [0.1, 0.01]) {
    // Covers one sample to each side in tenths, then a tenth to each side in hundredths: from 12
    // it may go to 12.3, and then to 12.27.
    const near = Array.from({ length: 21 }, (_, i) => delay + (i - 10) * precision);
    delay = findBest(near, residueAt(7));
  }
  // Only the final figures look at every sample; the searches skip through them in steps of 37 and
  // 7.
  const { gain, residue } = compare(output, ideal, delay, 1);
  // Gain is a ratio of amplitudes, hence 20, and residue one of powers, hence 10. The floor keeps
  // the logarithm finite and ends the scale at -120 dB.
  return {
    levelDb: 20 * Math.log10(gain),
    delayMs: (delay / rate) * 1000,
    distortionDb: 10 * Math.log10(Math.max(residue, 1e-12)),
  };
}

const folder = mkdtempSync(join(tmpdir(), "tovrin-bench-audio-"));
const rows: Record<string, string>[] = [];

function report(
  signal: string,
  way: string,
  rate: number,
  ideal: Samples,
  outputs: [string, Samples][],
) {
  for (const [converter, output] of outputs) {
    const { levelDb, delayMs, distortionDb } = measure(output, ideal, rate);
    rows.push({
      signal,
      way,
      converter,
      "level dB": levelDb.toFixed(2),
      "delay ms": delayMs.toFixed(3),
      "distortion dB": distortionDb.toFixed(1),
    });
  }
}

try {
  const speech = createSpeech(folder);
  // A filter so long that its own error disappears beside what is measured.
  const ideally = (samples: Samples, from: number, to: number) =>
    from === to ? samples : convertWithFfmpeg(samples, from, to, ":filter_size=256:cutoff=0.99");
  const signals = {
    speech: (rate: number) => ideally(speech, 16_000, rate),
    sweep: createSweep,
  };
  for (const [signal, at] of Object.entries(signals)) {
    for (const [from, to] of [
      [24_000, 16_000],
      [16_000, 24_000],
    ] as const) {
      // Input and ideal are both made directly at their own rates, so neither carries the error of
      // the conversion under test.
      const ours = resamplePcm16Chunks([toBytes(at(from))], from, to);
      report(signal, `${from} to ${to}`, to, at(to), [
        ["resampler", toSamples(Buffer.concat(ours))],
        ["FFmpeg", convertWithFfmpeg(at(from), from, to)],
      ]);
    }
    report(signal, "48000 to 16000", 16_000, at(16_000), [
      ["microphone, worklet", await recordInChromium(folder, at(48_000), 48_000)],
      ["FFmpeg", convertWithFfmpeg(at(48_000), 48_000, 16_000)],
    ]);
  }
  console.table(rows);
} finally {
  rmSync(folder, { recursive: true });
}
