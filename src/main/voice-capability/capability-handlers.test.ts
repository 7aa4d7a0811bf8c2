import { mkdirSync, writeFileSync } from "node:fs";
import path from "node:path";
import { app } from "electron";
import { expect, it, vi } from "vitest";
import { signedOutAuthState } from "../../shared/cloud/account.ts";
import { DEFAULT_CONFIG } from "../../shared/settings/config-defaults.ts";
import type { VoiceCapabilitySnapshot } from "../../shared/voice-capability/voice-start.ts";
import type { IpcHandlerContext } from "../app/handler-context.ts";
import { chooseLocalTranscriptionModel, getModelDirectory } from "../models/dictation-models.ts";
import { windowState } from "../surfaces/window-state.ts";
import { register } from "./capability-handlers.ts";

const getMacPermissionStatus = vi.hoisted(() => vi.fn());
vi.mock("electron", () => import("../surfaces/fake-shell.fixture.ts"));
vi.mock("../native/platform-permissions.ts", () => ({ getMacPermissionStatus }));

it("tells an open main window, and lets no question that macOS cannot answer block a start", () => {
  getMacPermissionStatus.mockReturnValue({
    microphone: "not-determined",
    accessibility: "not_granted",
    inputMonitoring: "manual_check_required",
  });
  let isClosed = true;
  const sent: VoiceCapabilitySnapshot[] = [];
  const ctx: Partial<IpcHandlerContext> = {
    getAuthState: signedOutAuthState,
    getConfig: () => DEFAULT_CONFIG,
  };
  windowState.windows.main = { isDestroyed: () => isClosed } as never;
  windowState.registry = {
    send: (_window: unknown, _channel: string, snapshot: VoiceCapabilitySnapshot) =>
      sent.push(snapshot) > 0,
  } as never;
  register(ctx as IpcHandlerContext, { handle: () => {} } as never);

  ctx.publishVoiceCapability?.();
  isClosed = false;
  ctx.publishVoiceCapability?.();
  expect(sent).toMatchObject([
    {
      revision: 1,
      permissions: {
        microphone: "unsupported",
        accessibility: "denied",
        inputMonitoring: "unsupported",
      },
    },
  ]);
});

it("takes an earlier version of the dictation model for one that hears", () => {
  const modelId = chooseLocalTranscriptionModel(DEFAULT_CONFIG);
  const handlers = new Map<string, () => VoiceCapabilitySnapshot>();
  const ctx = { getAuthState: signedOutAuthState, getConfig: () => DEFAULT_CONFIG };
  register(ctx as IpcHandlerContext, { handle: handlers.set.bind(handlers) } as never);
  const readState = () => handlers.get("voice-capability-get")?.().models.transcription;

  expect(readState()).toBe("missing");
  const folder = getModelDirectory(modelId);
  mkdirSync(folder, { recursive: true });
  const record = JSON.stringify({ modelId, version: "earlier" });
  writeFileSync(path.join(folder, "install-manifest.json"), record);
  expect(readState()).toBe("ready");
});

it("looks again when somebody comes back from the system's settings on a Mac", () => {
  vi.spyOn(process, "platform", "get").mockReturnValue("darwin");
  const send = vi.fn();
  windowState.windows.main = { isDestroyed: () => false } as never;
  windowState.registry = { send } as never;
  const ctx = { getAuthState: signedOutAuthState, getConfig: () => DEFAULT_CONFIG };
  register(ctx as IpcHandlerContext, { handle: () => {} } as never);
  app.emit("browser-window-focus");
  vi.restoreAllMocks();
  expect(send).toHaveBeenCalledOnce();
});
