import { expect, it, vi } from "vitest";
import { DEFAULT_CONFIG } from "../../shared/settings/config-defaults.ts";
import { simplemerge } from "../../shared/settings/simplemerge.ts";
import { registerImproveToggle } from "./overlay-improve-toggle.ts";

const model = vi.hoisted(() => ({ downloaded: false }));
vi.mock("electron", () => import("../surfaces/fake-shell.fixture.ts"));
vi.mock("../models/cleanup-model.ts", () => ({ getLocalCleanupModelStatus: () => model }));

it("rewrites the first dictation after the local model has come", () => {
  const config = simplemerge(DEFAULT_CONFIG, { routing: { transcription: { mode: "local" } } });
  const channels: Record<string, (sender: null, value?: boolean) => unknown> = {};
  const register = (channel: string, handler: never) => {
    channels[channel] = handler;
  };
  registerImproveToggle(
    { getConfig: () => config } as never,
    {
      on: register,
      handle: register,
    } as never,
  );
  const isRewritten = () => channels["overlay-get-transcription-improve-enabled"]?.(null);
  // As the engine does at the end of every recording.
  channels["overlay-set-transcription-improve-enabled"]?.(null, true);
  expect(isRewritten()).toBe(false);
  model.downloaded = true;
  expect(isRewritten()).toBe(true);
});
