/*
 * Checks on Linux that a feature already in the switch is kept, with a map in place of Electron's
 * command line.
 */
import { expect, it, vi } from "vitest";
import { enableComputerSound } from "./computer-sound-feature.ts";

/**
 * Hoisted, because `vi.mock` is moved above the imports and its factory needs the map.
 */
const switches = vi.hoisted(() => new Map<string, string>());
vi.mock("electron", () => ({
  app: {
    commandLine: {
      getSwitchValue: (name: string) => switches.get(name) ?? "",
      appendSwitch: switches.set.bind(switches),
    },
  },
}));

it.runIf(process.platform === "linux")("keeps the features that somebody else asked for", () => {
  switches.set("enable-features", "WaylandWindowDecorations");
  enableComputerSound();
  expect(switches.get("enable-features")).toBe(
    "WaylandWindowDecorations,PulseaudioLoopbackForScreenShare",
  );
});
