/*
 * Drives a supervisor on a fake clock through its limit of fruitless recoveries, the pause after
 * them and the reset by `markStable`.
 */
import { afterEach, expect, it, vi } from "vitest";
import { createRendererSurfaceSupervisor } from "./renderer-surface-supervisor.ts";

afterEach(() => {
  vi.useRealTimers();
});

it("stops reloading a page that keeps crashing, and tries again after a while", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  vi.useFakeTimers();
  const recover = vi.fn(async () => true);
  // No result counts as stable, so even a reload that succeeds uses up a cycle.
  const isStableResult = () => false;
  const supervisor = createRendererSurfaceSupervisor({ name: "main", recover, isStableResult });
  for (let crash = 0; crash < 5; crash += 1) await supervisor.recover("crash");
  expect(recover).toHaveBeenCalledTimes(3);
  vi.advanceTimersByTime(9999);
  expect(await supervisor.recover("crash")).toBeNull();
  vi.advanceTimersByTime(1);
  expect(await supervisor.recover("crash")).toBe(true);
  supervisor.markStable();
  for (let crash = 0; crash < 5; crash += 1) await supervisor.recover("crash");
  // Three until the circuit opened, one after the cooldown, three after the reset.
  expect(recover).toHaveBeenCalledTimes(3 + 1 + 3);
});
