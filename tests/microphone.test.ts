import { execFileSync } from "node:child_process";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, onTestFinished, test } from "vitest";
import { encodePcmChunksToWavBytes } from "../src/shared/audio/pcm-wav.ts";
import { type SoundDesk, startSoundDesk } from "./harness/sound-desk.ts";
import { openMicrophonePage } from "./microphone-page.ts";
import type { dictate } from "./scripted-dictation.ts";
import type { encodeTone } from "./scripted-long-recording.ts";

// The recorder on the platform's own microphone, worklet and media recorder, which no double can
// stand in for. Only the controller is scripted.

const folder = mkdtempSync(join(tmpdir(), "tovrin-microphone-"));
const spoken = join(folder, "spoken.wav");
const silent = join(folder, "silent.wav");

beforeAll(() => {
  const sentence = "Send the report to Anna before noon.";
  execFileSync("flite", ["-voice", "slt", "-t", sentence, "-o", spoken]);
  writeFileSync(silent, encodePcmChunksToWavBytes([new Uint8Array(96_000)]) ?? "");
});
afterAll(() => rmSync(folder, { recursive: true }));

async function runInPage<Result>(microphone: string | SoundDesk, script: string): Promise<Result> {
  const { page, close } = await openMicrophonePage(microphone);
  try {
    return await page.evaluate(script);
  } finally {
    await close();
  }
}

const dictateFrom = (microphone: string, durationMs: number) =>
  runInPage<Awaited<ReturnType<typeof dictate>>>(
    microphone,
    `import("/tests/scripted-dictation.ts").then((m) => m.dictate(${durationMs}))`,
  );

test("speech is heard from the first moment, streamed whole, and kept as sound", async () => {
  const result = await dictateFrom(spoken, 2000);
  expect(result).toMatchObject({ toasts: [], errorMessage: "", isMicrophoneOpen: false });
  expect(result.streamedMs).toBeGreaterThan(1900);
  expect(result.savedMs).toBeGreaterThan(1900);
  expect(result.loudest).toBeGreaterThan(0.2);
  // The flushed rest of the audio was recognised before the text went out.
  expect(result.pasted).toEqual([`${Math.ceil(result.streamedMs / 280)} chunks`]);
});

test("a recording in which nobody spoke is called off, and its sound kept", async () => {
  const result = await dictateFrom(silent, 1500);
  expect(result).toMatchObject({
    toasts: ["No voice detected."],
    pasted: [],
    errorMessage: "No voice detected.",
  });
  expect(result.savedMs).toBeGreaterThan(1400);
});

test("nobody is told to speak before a headset is connected", async () => {
  const desk = await startSoundDesk({ slow: true });
  onTestFinished(desk.stop);
  const heardFrames = await runInPage<number>(
    desk,
    `import("/renderer/engine/audio/pcm-recorder.ts").then(async (m) => {
      const stream = await navigator.mediaDevices.getUserMedia({ audio: true });
      const recorder = await m.createRealtimePcmRecorder(stream);
      await recorder.start();
      return stream.getAudioTracks()[0].stats.deliveredFrames;
    })`,
  );
  expect(heardFrames).toBeGreaterThan(0);
});

test("an audio graph is closed before it holds what is left of hundreds of recordings", async () => {
  const counts = await runInPage<number[]>(
    silent,
    `import("/renderer/engine/audio/pcm-recorder.ts").then(async (m) => {
      const counts = new Map();
      const { createMediaStreamSource } = AudioContext.prototype;
      AudioContext.prototype.createMediaStreamSource = function (stream) {
        counts.set(this, (counts.get(this) ?? 0) + 1);
        return createMediaStreamSource.call(this, stream);
      };
      const stream = await navigator.mediaDevices.getUserMedia({ audio: true });
      for (let left = 60; left > 0; left -= 1) {
        const recorder = await m.createRealtimePcmRecorder(stream);
        await recorder.start();
        await recorder.dispose();
      }
      return [...counts.values()];
    })`,
  );
  expect(counts).toEqual([50, 10]);
});

test("each text has its own words cleaned, past a rule that would run for hours", async () => {
  const rule = { replace: "-", flags: "g" };
  const rules = {
    replace: [
      { ...rule, pattern: "x" },
      { ...rule, pattern: "^(\\w+\\s?)+$" },
      { ...rule, pattern: "y" },
    ],
  };
  const endless = "a".repeat(60);
  const texts = [`${endless}! xy`, "1 x!", "2 y!"];
  const cleaned = await runInPage(
    silent,
    `import("/renderer/engine/recording/timed-cleanup.ts").then(async (m) => {
      const done = [];
      const clean = async (text) =>
        done.push(await m.applyCleanupRulesInTime(text, ${JSON.stringify(rules)}));
      await Promise.all(${JSON.stringify(texts)}.map(clean));
      return [...done.slice(0, 2).sort(), ...done.slice(2)];
    })`,
  );
  expect(cleaned).toEqual(["1 -!", "2 -!", `${endless}! --`]);
});

test.for([
  [24_000, 1, 12],
  [48_000, 2, 3],
] as const)(
  "a recording is made small enough to be sent also without FFmpeg: %i Hz, %i channels, %i minutes",
  async (format) => {
    const kept = await runInPage<Awaited<ReturnType<typeof encodeTone>>>(
      silent,
      `import("/tests/scripted-long-recording.ts").then((m) => m.encodeTone(${format}))`,
    );
    expect(kept).toMatchObject({ mimeType: "audio/ogg" });
    expect(kept?.seconds).toBeCloseTo(format[2] * 60, 0);
    expect(kept?.loudest).toBeCloseTo(0.25, 1);
  },
);
