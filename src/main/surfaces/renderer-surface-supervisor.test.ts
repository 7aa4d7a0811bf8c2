import { expect, it, vi } from "vitest";
import { createRendererSurfaceSupervisor } from "./renderer-surface-supervisor.ts";

it("stops reloading a page that keeps crashing, and tries again after a while", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  let now = 1000;
  const recover = vi.fn(async () => true);
  const supervisor = createRendererSurfaceSupervisor({ name: "main", recover, now: () => now });
  for (let crash = 0; crash < 5; crash += 1) await supervisor.recover("crash");
  expect(recover).toHaveBeenCalledTimes(3);
  now += 9999;
  expect(await supervisor.recover("crash")).toBeNull();
  now += 1;
  expect(await supervisor.recover("crash")).toBe(true);
  supervisor.markStable();
  expect(supervisor.snapshot()).toMatchObject({ recoveryCycles: 0, circuitOpen: false });
});
