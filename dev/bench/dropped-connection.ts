import { setTimeout as delay } from "node:timers/promises";
import { findInFile } from "./alignment.ts";
import { type BenchRun, holdKeys, readHeard } from "./dictations.ts";
import { samplesOf } from "./samples.ts";
import type { Row } from "./table.ts";

const BEFORE_MS = 1500;
const AFTER_MS = 2500;
const TEXT_TIMEOUT_MS = 60_000;
const WAV_HEADER_BYTES = 44;
const REACH_SAMPLES = 8000;

function readReceived(run: BenchRun, uploadsBefore: number): Int16Array {
  const { uploads } = run.cloud.received;
  const upload = uploads.length > uploadsBefore && uploads.at(-1);
  if (upload) return samplesOf(upload.audio.subarray(WAV_HEADER_BYTES));
  return samplesOf(Buffer.concat(run.cloud.realtimeRequests().at(-1)?.audio ?? []));
}

/** Missing, repeated and changed ones alike. */
function countWrong(received: Int16Array, heard: Int16Array): number {
  const differing = heard.reduce((sum, sample, i) => sum + Number(sample !== received[i]), 0);
  return Math.max(differing, Math.abs(received.length - heard.length));
}

/** How far the recording has slipped against the microphone's file from its start to its end. */
function measureSlip(heard: Int16Array, played: Int16Array): number {
  const [start, end] = [REACH_SAMPLES, heard.length - 2 * REACH_SAMPLES].map(
    (at) => findInFile(heard, at, played, REACH_SAMPLES) - at,
  );
  return Math.abs(Number(end) - Number(start));
}

/** Speaks through a connection that is gone for a while. */
export async function compareThroughDrop(run: BenchRun, dropMs: number): Promise<Row> {
  const { cloud } = run;
  // What can no longer go over the connection is uploaded; like this, it can be compared.
  cloud.script.uploadEncoding = "pcm_wav";
  const uploadsBefore = cloud.received.uploads.length;
  await run.desktop.clearText();
  const dropping = delay(BEFORE_MS).then(() => cloud.dropSocketsFor(dropMs));
  await holdKeys(run, BEFORE_MS + dropMs + AFTER_MS);
  await dropping;
  await run.waitForText(TEXT_TIMEOUT_MS);
  cloud.script.uploadEncoding = "ogg_opus";
  const heard = await readHeard(run);
  return {
    what: `Samples lost or doubled, connection gone for ${dropMs / 1000} s`,
    unit: "samples",
    values: [countWrong(readReceived(run, uploadsBefore), heard)],
    target: "0",
    against: "recorder against the microphone's file",
    againstValues: [measureSlip(heard, run.played)],
  };
}
