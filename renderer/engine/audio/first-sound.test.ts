import { expect, it, vi } from "vitest";
import { waitForSlowMicrophone } from "./first-sound.ts";

/** Answers how long a recording waited for a microphone that was silent for so long. */
async function record(groupId: string, silentMs: number): Promise<number> {
  const openedAtMs = performance.now();
  const sinceOpened = () => performance.now() - openedAtMs;
  const track = {
    readyState: "live",
    getSettings: () => ({ groupId }),
    get stats() {
      return { deliveredFrames: sinceOpened() < silentMs ? 0 : 480 };
    },
  } as unknown as MediaStreamTrack;
  const waited = waitForSlowMicrophone(track).then(sinceOpened);
  await vi.runAllTimersAsync();
  return waited;
}

it("waits for a headset that connects slowly, and no second time for a prompt microphone", async () => {
  vi.useFakeTimers();
  expect([await record("built in", 20), await record("built in", 20)]).toEqual([20, 0]);
  // Soon after a dictation it is still connected.
  const headset = [await record("headset", 900), await record("headset", 20)];
  expect([...headset, await record("headset", 900)]).toEqual([900, 20, 900]);
  expect(await record("broken", Number.POSITIVE_INFINITY)).toBe(3000);
});
