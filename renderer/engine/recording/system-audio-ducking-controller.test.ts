import { afterEach, expect, it, vi } from "vitest";
import { createSystemAudioDuckingController } from "./system-audio-ducking-controller.ts";

afterEach(() => {
  vi.unstubAllGlobals();
});

it("leaves no lock behind when a short recording ends before its lock was granted", async () => {
  let locks = 0;
  const grants: (() => void)[] = [];
  vi.stubGlobal("api", {
    acquireSystemAudioDucking: () => {
      locks += 1;
      return new Promise((grant) => grants.push(() => grant({ active: true })));
    },
    releaseSystemAudioDucking: async () => {
      locks -= 1;
    },
  });
  const ducking = createSystemAudioDuckingController();

  const first = ducking.acquire();
  await ducking.release();
  const second = ducking.acquire();
  // The first lock waits for the volume to change, so the second one is granted before it.
  grants[1]?.();
  await second;
  grants[0]?.();
  await first;
  expect(locks).toBe(1);
  await ducking.release();
  expect(locks).toBe(0);
});
