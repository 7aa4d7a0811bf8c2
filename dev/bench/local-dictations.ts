/*
 * Times dictations that a local model writes, and sets them beside the model's own share and a
 * paste by hand. The model is laid out in a temporary home before the app starts there; the app is
 * then switched to local mode, and the model's times are read from its log lines.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { waitFor } from "../../tests/harness/start-shell.ts";
import { layOutModel } from "../models/lay-out-model.ts";
import digests from "../models/served-digests.json" with { type: "json" };
import { dictateOnce, pasteByHand, repeat, startBenchRun } from "./dictations.ts";
import type { Row } from "./table.ts";

/** What the engine says of each dictation: how long the model took to finish after the release. */
const FINISHED = /\[voice-session-completion\].*"inferenceMs":(\d+)/;

/** Without the cloud. The model's own time is that of the recogniser that stands in for it. */
export async function compareLocalDictations(text: string, count: number): Promise<Row[]> {
  const home = mkdtempSync(join(tmpdir(), "tovrin-bench-local-"));
  layOutModel(join(home, ".config/Tovrin-Desktop-Dev"), "tovrin-asr-english");
  const env = { TOVRIN_MODEL_DOWNLOADS: JSON.stringify({ sha256: digests }) };
  const run = await startBenchRun(text, { home, env });
  try {
    const form = JSON.stringify({ mode: "local", improveWritingStartMode: "raw" });
    await run.tovrin.inPage("main", `api.saveAudioTranscriptionSettings(${form})`);
    // Its result is dropped, so what only the first dictation costs stays out of the values.
    await dictateOnce(run);
    const findFinished = () => run.tovrin.lines.filter((line) => FINISHED.test(line));
    const times = await repeat(count, async () => {
      // Counted before the dictation, so this is the index of the line it will add: with 3 lines
      // there already, the wait is for `[3]`. The line may come later than the text.
      const before = findFinished().length;
      const { stopToText } = await dictateOnce(run);
      const line = await waitFor("the model's own time", () => findFinished()[before]);
      return { stopToText, modelMs: Number(FINISHED.exec(line)?.[1]) };
    });
    return [
      {
        what: "Stop to text, local model",
        unit: "ms",
        values: times.map(({ stopToText }) => stopToText),
        against: "the model alone",
        againstValues: times.map(({ modelMs }) => modelMs),
      },
      {
        what: "  without the model",
        unit: "ms",
        values: times.map(({ stopToText, modelMs }) => stopToText - modelMs),
        target: "60",
        against: "Ctrl+V by hand",
        againstValues: await repeat(count, () => pasteByHand(run)),
      },
    ];
  } finally {
    // The app goes first, as it still uses the home.
    await run.stop();
    rmSync(home, { recursive: true, maxRetries: 5 });
  }
}
