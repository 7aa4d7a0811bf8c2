import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { createStartupBackgroundCoordinator } from "./background-coordinator.ts";

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

it("runs each wave once, the second only after both reports and one task at a time", async () => {
  const ran: string[] = [];
  const warn = vi.spyOn(console, "warn").mockReturnValue();
  const coordinator = createStartupBackgroundCoordinator({
    mountedTasks: [
      {
        name: "broken",
        run: () => {
          throw new Error("no");
        },
      },
      { name: "settings", run: () => ran.push("settings") },
    ],
    interactiveTasks: [
      {
        name: "slow",
        run: async () => {
          await Promise.resolve();
          ran.push("slow");
        },
      },
      { name: "next", run: () => ran.push("next") },
    ],
  });
  expect(coordinator.startInteractive()).toBe(true);
  await vi.advanceTimersByTimeAsync(1000);
  expect(ran).toEqual([]);
  expect(coordinator.hasInteractiveStarted()).toBe(false);
  expect(coordinator.startMounted()).toBe(true);
  expect([coordinator.startMounted(), coordinator.startInteractive()]).toEqual([false, false]);
  await coordinator.whenMountedSettled();
  await vi.advanceTimersByTimeAsync(749);
  expect(ran).toEqual(["settings"]);
  vi.advanceTimersByTime(1);
  await coordinator.whenInteractiveSettled();
  expect(ran).toEqual(["settings", "slow", "next"]);
  expect(warn).toHaveBeenCalledWith("[startup] background task 'broken' failed:", "no");
});
