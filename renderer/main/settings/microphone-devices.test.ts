import { expect, it } from "vitest";
import { listMicrophones } from "./microphone-devices.ts";

it("numbers nameless microphones as the system lists them, and leaves out its default", () => {
  const device = (kind: string, deviceId: string, label = "") => ({ kind, deviceId, label });
  const listed = listMicrophones([
    device("audioinput", "default"),
    device("videoinput", "camera"),
    device("audioinput", "b"),
    device("audioinput", "a"),
    device("audioinput", "", "Not allowed to know"),
    device("audioinput", "headset", " Headset "),
  ] as MediaDeviceInfo[]);
  expect(listed).toEqual([
    { id: "headset", label: "Headset" },
    { id: "b", label: "Microphone 2" },
    { id: "a", label: "Microphone 3" },
  ]);
});
