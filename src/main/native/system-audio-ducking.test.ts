import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterAll, expect, it, vi } from "vitest";
import { createSystemAudioDuckingManager } from "./system-audio-ducking.ts";
import { createPlatformAdapter, type SystemVolume } from "./system-volume.ts";

const folder = mkdtempSync(path.join(tmpdir(), "tovrin-ducking-"));
afterAll(() => rmSync(folder, { recursive: true }));
vi.mock("electron", () => ({ app: { getPath: () => folder } }));

const startDucking = (adapter: SystemVolume | null) =>
  createSystemAudioDuckingManager({ adapter, logger: { info: () => {}, warn: () => {} } });

/** A device whose volume changes only a moment after it was asked to. */
function createDevice(volume: number, muted = false) {
  const device = {
    volume,
    isBroken: false,
    getVolumeState: async () => {
      if (device.isBroken) throw new Error("no sink");
      return { device: "speakers", muted, volume: device.volume };
    },
    setVolumeLevel: async (_device: string, level: number) => {
      await new Promise((resolve) => setTimeout(resolve, 5));
      device.volume = level;
    },
  };
  return { device, ducking: startDucking(device) };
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

it("restores the volume when lowering it fails after it took effect", async () => {
  const { device, ducking } = createDevice(0.65);
  const { setVolumeLevel } = device;
  let failures = 2;
  device.setVolumeLevel = async (...change) => {
    // A program that timed out can't be asked again at once.
    if (failures !== 1) await setVolumeLevel(...change);
    failures -= 1;
    if (failures >= 0) throw new Error("timed out");
  };
  expect(await ducking.acquire()).toMatchObject({ success: false, active: false });
  await vi.waitFor(() => expect(device.volume).toBe(0.65), 2000);
});

it("restores what a killed controller left lowered, unless the user has changed it", async () => {
  const { device, ducking } = createDevice(0.65);
  await ducking.acquire();
  const second = startDucking(device);
  await second.restoreAfterKill();
  expect(device.volume).toBe(0.65);

  await second.acquire();
  const third = startDucking(device);
  await third.acquire();
  await third.restoreAfterKill();
  expect(device.volume).toBe(0.2);
  await third.release();
  expect(device.volume).toBe(0.65);

  await third.acquire();
  for (const chosen of [0.4, 0.2]) {
    device.volume = chosen;
    await startDucking(device).restoreAfterKill();
    expect(device.volume).toBe(chosen);
  }
});

it("leaves a volume that was changed while somebody spoke", async () => {
  const { device, ducking } = createDevice(0.65);
  await ducking.acquire();
  device.volume = 0.3;
  await ducking.release();
  expect(device.volume).toBe(0.3);
});

it("raises a headset that was away at the end, once it is back", async () => {
  const volumes: Record<string, number> = { headset: 0.65 };
  const find = (device: string) => {
    const volume = volumes[device];
    if (volume === undefined) throw new Error("no such device");
    return volume;
  };
  let defaultDevice = "headset";
  const ducking = startDucking({
    getVolumeState: async (device = defaultDevice) => ({
      device,
      muted: false,
      volume: find(device),
    }),
    setVolumeLevel: async (device, volume) => {
      find(device);
      volumes[device] = volume;
    },
  });
  await ducking.acquire();
  defaultDevice = "speakers";
  delete volumes.headset;
  volumes.speakers = 0.9;
  expect(await ducking.release()).toMatchObject({ success: false });
  await ducking.acquire();
  await ducking.release();
  expect(volumes).toEqual({ speakers: 0.9 });
  volumes.headset = 0.2;
  await vi.waitFor(() => expect(volumes).toEqual({ speakers: 0.9, headset: 0.65 }), 3000);
});

it("gives Linux back the volume of each side, also beyond 100 %", async () => {
  const volumes = path.join(folder, "volumes");
  writeFileSync(volumes, "0% 130%\n");
  const pactl = `#!/bin/sh
case $1 in
  get-default-sink) echo speakers ;;
  get-sink-mute) echo "Mute: no" ;;
  get-sink-volume) tail -n 1 '${volumes}' ;;
  set-sink-volume) shift 2; echo "$@" >>'${volumes}' ;;
esac
`;
  writeFileSync(path.join(folder, "pactl"), pactl, { mode: 0o755 });
  vi.stubEnv("PATH", `${folder}:${process.env.PATH}`);
  const ducking = startDucking(createPlatformAdapter("linux"));
  await ducking.acquire();
  await ducking.release();
  vi.unstubAllEnvs();
  expect(readFileSync(volumes, "utf8")).toBe("0% 130%\n20%\n0% 130%\n");
});
