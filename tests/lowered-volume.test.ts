import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, it, onTestFinished } from "vitest";
import { startDictation } from "./harness/dictation.ts";
import { startSoundDesk } from "./harness/sound-desk.ts";
import { waitFor } from "./harness/start-shell.ts";
import { startTovrin } from "./harness/start-tovrin.ts";

it("raises the speakers again though earbuds were put in, and after a kill", async () => {
  const desk = await startSoundDesk();
  onTestFinished(desk.stop);
  const home = mkdtempSync(join(tmpdir(), "tovrin-volume-"));
  onTestFinished(() => rmSync(home, { recursive: true, force: true, maxRetries: 5 }));
  const untilVolumesAre = async (speakers: number, earbuds: number) => {
    let volumes: number[] = [];
    const missed = () => `${speakers} % and ${earbuds} %; they are ${volumes}`;
    await waitFor(missed, async () => {
      volumes = [await desk.volume("speakers"), await desk.volume("earbuds")];
      return volumes[0] === speakers && volumes[1] === earbuds;
    });
  };
  await desk.setVolume("speakers", 70);
  await desk.setVolume("earbuds", 45);

  const run = await startDictation({ env: desk.env, home });
  onTestFinished(run.stop);
  await run.press();
  await untilVolumesAre(20, 45);
  await desk.playThrough("earbuds");
  await run.release();
  await untilVolumesAre(70, 45);

  await run.press();
  await untilVolumesAre(70, 20);
  await desk.playThrough("speakers");
  run.tovrin.process.kill("SIGKILL");
  await run.tovrin.exited;
  await run.release();
  expect(await desk.volume("earbuds")).toBe(20);
  const next = startTovrin({ env: { ...desk.env, ...run.desktop.env }, home });
  onTestFinished(next.stop);
  await untilVolumesAre(70, 45);
});
