import { readFileSync, rmSync, statSync } from "node:fs";
import { expect, it, vi } from "vitest";
import { createPlainRegistry } from "../../../dev/cloud/plain-registry.ts";
import { signedOutAuthState } from "../../shared/cloud/account.ts";
import { DEFAULT_CONFIG } from "../../shared/settings/config-defaults.ts";
import type { IpcHandlerContext } from "../app/handler-context.ts";
import * as meetingSettings from "./meeting-settings-handlers.ts";

vi.mock("electron", () => import("../surfaces/fake-shell.fixture.ts"));
const model = vi.hoisted(() => ({ downloaded: false }));
vi.mock("../models/meeting-model.ts", () => ({ getMeetingModelStatus: () => model }));

function openSettings(entitlements: { meetingAccess?: boolean; meetingCloudAccess?: boolean }) {
  const { registry, invoke } = createPlainRegistry();
  const account = signedOutAuthState();
  let config = DEFAULT_CONFIG;
  meetingSettings.register(
    {
      getConfig: () => config,
      setConfig: (next) => {
        config = next;
      },
      getAuthState: () => ({
        ...account,
        entitlements: { ...account.entitlements, ...entitlements },
      }),
    } as IpcHandlerContext,
    registry,
  );
  return { invoke, mode: () => config.routing.meeting.mode };
}

it("moves meetings to this computer only once their model is there", async () => {
  const settings = openSettings({ meetingAccess: true });
  const save = (mode: "local" | "cloud", { invoke } = settings) =>
    invoke("save-meeting-settings", { mode, localModel: "" });
  // Whoever has no meetings is not sent to download anything for them.
  const refusal = { success: false, error: "Sign in to use this app." };
  expect(await save("local", openSettings({}))).toEqual(refusal);
  expect(await save("local")).toEqual({
    success: false,
    error: "Selected local model is not available. Download it first.",
  });
  expect(settings.mode()).toBe("cloud");
  model.downloaded = true;
  expect(await save("local")).toMatchObject({
    success: true,
    routing: { meeting: { mode: "local" } },
  });
  expect(await save("cloud")).toEqual(refusal);
  expect(settings.mode()).toBe("local");
});

it("keeps the choices of the meeting panel, for those who have meetings", async () => {
  const refusal = { success: false, error: "Sign in to use meeting features." };
  const signedOut = openSettings({});
  const { invoke } = openSettings({ meetingAccess: true });
  const captureMode = "microphone";
  expect(await signedOut.invoke("save-meeting-capture-mode", { captureMode })).toEqual(refusal);
  expect(await invoke("save-meeting-capture-mode", { captureMode })).toEqual({
    success: true,
    captureMode,
  });
  expect(await invoke("save-meeting-identify-speakers", { identifySpeakers: false })).toEqual({
    success: true,
    identifySpeakers: false,
  });
});

it("writes what a room sounded like only for the developer who asks for it", async () => {
  const { invoke } = openSettings({});
  expect(await invoke("get-meeting-debug-audio-enabled")).toEqual({ enabled: false });
  vi.stubEnv("TOVRIN_MEETING_DEBUG_AUDIO", "1");
  expect(await invoke("get-meeting-debug-audio-enabled")).toEqual({ enabled: true });
  vi.unstubAllEnvs();
  const startedAtMs = Date.UTC(2026, 0, 5, 10, 20, 30, 123);
  const save = (wavBuffer: Uint8Array<ArrayBuffer>) =>
    invoke("save-meeting-debug-audio", { wavBuffer, startedAtMs });
  const wav = new Uint8Array(45);
  wav.set(Buffer.from("RIFF"));
  expect(await save(wav.slice(0, 44))).toMatchObject({ success: false });
  vi.spyOn(console, "info").mockReturnValueOnce();
  const saved = await save(wav);
  if (!saved.success) throw new Error(saved.error);
  expect(saved.filePath).toMatch(/speakers-room-2026-01-05T10-20-30-123Z\.wav$/);
  expect(readFileSync(saved.filePath)).toHaveLength(45);
  expect(statSync(saved.filePath).mode & 0o777).toBe(0o600);
  rmSync(saved.filePath);
});
