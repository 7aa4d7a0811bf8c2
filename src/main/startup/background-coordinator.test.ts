import { expect, it, vi } from "vitest";
import { createStartupBackgroundCoordinator } from "./background-coordinator.ts";

it("runs each wave once, the second only after both reports and one task at a time", async () => {
  const ran: string[] = [];
  const warn = vi.fn();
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
    delay: async (ms) => {
      ran.push(`wait ${ms}`);
    },
    logger: { warn },
  });
  expect(coordinator.startInteractive()).toBe(true);
  expect(ran).toEqual([]);
  expect(coordinator.startMounted()).toBe(true);
  expect([coordinator.startMounted(), coordinator.startInteractive()]).toEqual([false, false]);
  await coordinator.whenInteractiveSettled();
  expect(ran).toEqual(["settings", "wait 750", "slow", "next"]);
  expect(warn).toHaveBeenCalledWith("[startup] background task 'broken' failed:", "no");
});
