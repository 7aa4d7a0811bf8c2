import { expect, it, vi } from "vitest";
import { createSystemAudioDuckingManager } from "./system-audio-ducking.ts";

vi.mock("electron", () => ({ app: {} }));

/** A device whose volume changes only a moment after it was asked to. */
function createDevice(volume: number, muted = false) {
  const device = {
    volume,
    isBroken: false,
    getVolumeState: async () => {
      if (device.isBroken) throw new Error("no sink");
      return { muted, volume: device.volume };
    },
    setVolumeLevel: async (level: number) => {
      await new Promise((resolve) => setTimeout(resolve, 5));
      device.volume = level;
    },
  };
  const logger = { info: () => {}, warn: () => {} };
  return { device, ducking: createSystemAudioDuckingManager({ adapter: device, logger }) };
}

it("lowers the volume with the first lock and restores it with the last", async () => {
  const { device, ducking } = createDevice(0.65);
  expect(await ducking.acquire()).toMatchObject({ active: true, changed: true });
  expect(await ducking.acquire()).toEqual({ success: true, supported: true, active: true });
  expect(await ducking.release()).toMatchObject({ active: true });
  expect(device.volume).toBe(0.2);
  expect(await ducking.release()).toMatchObject({ active: false, changed: true });
  expect(device.volume).toBe(0.65);
  expect(await ducking.release()).toEqual({ success: true, supported: true, active: false });
});

it.each([
  ["quiet", 0.15, false],
  ["muted", 0.9, true],
])("leaves a %s device alone", async (_name, volume, muted) => {
  const { device, ducking } = createDevice(volume, muted);
  expect(await ducking.acquire()).toMatchObject({ active: true, changed: false });
  await ducking.release();
  expect(device.volume).toBe(volume);
});

it("restores the volume when recordings end while it is still being lowered", async () => {
  const { device, ducking } = createDevice(0.65);
  const answers = [ducking.acquire(), ducking.release(), ducking.acquire(), ducking.acquire()];
  await ducking.reset();
  await Promise.all(answers);
  expect(device.volume).toBe(0.65);

  await ducking.acquire();
  void ducking.reset();
  await ducking.reset();
  expect(device.volume).toBe(0.65);
});

it("gives back the lock of a failed attempt", async () => {
  const { device, ducking } = createDevice(0.65);
  device.isBroken = true;
  expect(await ducking.acquire()).toMatchObject({
    success: false,
    active: false,
    error: "no sink",
  });
  device.isBroken = false;
  expect(await ducking.acquire()).toMatchObject({ active: true, changed: true });
});
