import { beforeEach, expect, it, vi } from "vitest";
import { signedOutAuthState } from "../../shared/cloud/account.ts";
import { DEFAULT_CONFIG } from "../../shared/settings/config-defaults.ts";
import type { IpcHandlerContext } from "../app/handler-context.ts";
import type { IpcRegistry } from "../ipc/registry.ts";
import { reportPageGone, reportPageReady } from "../surfaces/page-presence.ts";
import { getLocalCleanupService } from "./local-cleanup-service.ts";
import { LocalRealtimeAsrService } from "./local-realtime-asr-service.ts";
import { localRealtimeWarmupCoordinator } from "./local-realtime-warmup.ts";
import { register as registerSpeech } from "./local-speech-handlers.ts";
import { register as registerModels } from "./model-handlers.ts";
import { getMeetingModelConfig } from "./realtime-model-config.ts";
import { scriptHelper } from "./scripted-helper.fixture.ts";

const speech = vi.hoisted(() => ({ service: null as unknown }));
vi.mock("electron", () => import("../surfaces/fake-shell.fixture.ts"));
vi.mock("./local-realtime-asr-service.ts", async (load) => ({
  ...(await load<object>()),
  getLocalRealtimeAsrService: () => speech.service,
}));

const handlers = new Map<string, (sender: null, ...args: unknown[]) => unknown>();
const call = async (channel: string, ...args: unknown[]) => handlers.get(channel)?.(null, ...args);
const start = (sessionId: string) => call("local-realtime-asr-start", { sessionId });
const send = (sessionId: string) =>
  call("local-realtime-asr-audio", { sessionId, sequence: 1, audio: new Uint8Array(32).buffer });

let isAuthenticated: boolean;
let isRewrittenHere: boolean;
let script: ReturnType<typeof scriptHelper>;

beforeEach(() => {
  isAuthenticated = true;
  isRewrittenHere = false;
  script = scriptHelper();
  speech.service = new LocalRealtimeAsrService(script.helper);
  const ctx = {
    getAuthState: () => ({ ...signedOutAuthState(), isAuthenticated }),
    getConfig: () => DEFAULT_CONFIG,
    isRewrittenHere: () => isRewrittenHere,
  } as IpcHandlerContext;
  const registry = { handle: handlers.set.bind(handlers) } as unknown as IpcRegistry;
  registerSpeech(ctx, registry);
  registerModels(ctx, registry);
  reportPageReady("engine");
});

it("ends the session of a page that crashed, also one that was still starting", async () => {
  expect(await start("one")).toEqual({ success: true });
  reportPageGone("engine", "crashed");
  await vi.waitFor(() => expect(script.commands()).toContain("cancel"));
  await vi.waitFor(async () => {
    const removal = await call("remove-local-transcription-model", "tovrin-asr-english");
    expect(removal).toMatchObject({ success: true, removed: true });
  });

  reportPageReady("engine");
  const loaded = Promise.withResolvers<object>();
  script.answer = ({ command }) => (command === "load" ? (loaded.promise as Promise<never>) : {});
  const late = start("two");
  await vi.waitFor(() => expect(script.commands().at(-1)).toBe("load"));
  reportPageGone("engine", "crashed");
  loaded.resolve({});
  expect(await late).toMatchObject({ success: false });
  expect(await send("two")).toMatchObject({ success: false });
  expect(await start("three")).toEqual({ success: true });
  expect(await send("three")).toMatchObject({ success: true, queuedAudioMs: 1 });
});

it("serves a recording to its end when the sign-in ends before it", async () => {
  await start("one");
  isAuthenticated = false;
  expect(await send("one")).toMatchObject({ success: true });
  expect(await call("local-realtime-asr-cancel", { sessionId: "other" })).toEqual({
    success: true,
  });

  const error = "Sign in to use this app.";
  const refused = { success: false, error };
  expect(await start("two")).toEqual(refused);
  expect(await call("cleanup-local-text", { text: "words" })).toEqual(refused);
  expect(await call("download-local-cleanup-model")).toEqual(refused);
  expect(await call("check-local-cleanup-model")).toEqual({ ...refused, outcome: "check-failed" });
  expect(await call("get-local-meeting-model-status")).toEqual({
    downloaded: false,
    modelSize: "",
    error,
  });
});

it("loads the cleanup model while somebody speaks, where it will be needed", async () => {
  const loadAhead = vi.spyOn(getLocalCleanupService(), "loadAhead").mockResolvedValue();
  await start("as spoken");
  expect(loadAhead).not.toHaveBeenCalled();
  isRewrittenHere = true;
  await call("local-realtime-asr-cancel", { sessionId: "as spoken" });
  await start("rewritten");
  expect(loadAhead).toHaveBeenCalledOnce();
});

it("asks for the meeting model before a meeting, and starts nothing for an empty text", async () => {
  const meeting = { sessionId: "one", sessionType: "meeting" };
  const error = "Download Tovrin Local Meetings first.";
  expect(await call("local-realtime-asr-start", meeting)).toEqual({ success: false, error });
  const nothing = { success: true, text: "", diagnostics: {} };
  expect(await call("cleanup-local-text", { text: "  " })).toEqual(nothing);
  expect(script.starts).toBe(0);
});

it("has the dictation's model loaded again after a meeting", async () => {
  const warm = vi.spyOn(localRealtimeWarmupCoordinator, "scheduleWarmup").mockReturnValue();
  const stop = (sessionId: string) => call("local-realtime-asr-stop", { sessionId, sequence: 1 });
  await start("dictation");
  expect(await stop("dictation")).toMatchObject({ success: true });
  expect(warm).not.toHaveBeenCalled();
  const service = speech.service as LocalRealtimeAsrService;
  await service.startSession("meeting", getMeetingModelConfig(true));
  expect(await stop("meeting")).toMatchObject({ success: true });
  expect(warm).toHaveBeenCalledOnce();
});
