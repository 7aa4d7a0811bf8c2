import { expect, it, vi } from "vitest";
import { DEFAULT_CONFIG } from "../../shared/settings/config-defaults.ts";
import { simplemerge } from "../../shared/settings/simplemerge.ts";
import { registerImproveToggle } from "./overlay-improve-toggle.ts";

const model = vi.hoisted(() => ({ downloaded: false }));
vi.mock("electron", () => import("../surfaces/fake-shell.fixture.ts"));
vi.mock("../models/cleanup-model.ts", () => ({ getLocalCleanupModelStatus: () => model }));

it.each([
  { why: "chose Local", mode: "local" as const, cloudAccess: true },
  { why: "may not use the cloud", mode: "cloud" as const, cloudAccess: false },
])("rewrites for whoever $why once the local model is there", ({ mode, cloudAccess }) => {
  model.downloaded = false;
  const config = simplemerge(DEFAULT_CONFIG, { routing: { transcription: { mode } } });
  const authState = { entitlements: { cloudAccess } };
  const channels: Record<string, (sender: null, value?: boolean) => unknown> = {};
  const register = (channel: string, handler: never) => {
    channels[channel] = handler;
  };
  registerImproveToggle(
    { getConfig: () => config, getAuthState: () => authState } as never,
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
