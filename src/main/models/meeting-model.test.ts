import { createHash } from "node:crypto";
import fs from "node:fs";
import path from "node:path";
import { app } from "electron";
import { expect, it, vi } from "vitest";
import { signedOutAuthState } from "../../shared/cloud/account.ts";
import type { IpcHandlerContext } from "../app/handler-context.ts";
import type { IpcRegistry } from "../ipc/registry.ts";
import { LocalRealtimeAsrService } from "./local-realtime-asr-service.ts";
import { downloadMeetingModel } from "./meeting-model.ts";
import { register } from "./model-handlers.ts";
import { getDictationModelConfig, getMeetingModelConfig } from "./realtime-model-config.ts";
import { scriptHelper } from "./scripted-helper.fixture.ts";

const CONTENT = "who said what";
const requests = vi.hoisted(() => [] as string[]);
const speech = vi.hoisted(() => ({ service: null as unknown }));
vi.mock("./local-realtime-asr-service.ts", async (load) => ({
  ...(await load<object>()),
  getLocalRealtimeAsrService: () => speech.service,
}));
vi.mock("electron", () => import("../surfaces/fake-shell.fixture.ts"));
vi.mock("../cloud/cloud-fetch.ts", () => ({
  electronNetFetch: async (url: string) => {
    requests.push(url);
    return new Response(CONTENT, { headers: { "content-length": String(CONTENT.length) } });
  },
}));
vi.mock("./model-downloads.ts", () => ({
  getLocalModelManifest: (modelId: string) => ({
    modelId,
    version: "v1",
    files: [
      {
        relativePath: "encoder.onnx",
        sizeBytes: CONTENT.length,
        sha256: createHash("sha256").update(CONTENT).digest("hex"),
        url: "https://models.test/encoder.onnx",
      },
    ],
  }),
}));

const file = path.join(app.getPath("userData"), "local-models/tovrin-local-meetings/encoder.onnx");

it("mends a damaged model when it is downloaded again, and leaves a good one alone", async () => {
  const download = () => downloadMeetingModel(() => {});
  expect(await download()).toMatchObject({ downloaded: true });
  await download();
  expect(requests).toHaveLength(1);
  fs.writeFileSync(file, "who said WHAT");
  expect(await download()).toMatchObject({ downloaded: true, progressPct: 100 });
  expect(fs.readFileSync(file, "utf8")).toBe(CONTENT);
});

it("has the next meeting heard with the new files, and waits for no other model", async () => {
  const script = scriptHelper();
  const service = new LocalRealtimeAsrService(script.helper);
  speech.service = service;
  let download = async (): Promise<unknown> => null;
  const registry = {
    handle(channel: string, handler: typeof download) {
      if (channel === "download-local-meeting-model") download = handler;
    },
  };
  const getAuthState = () => ({ ...signedOutAuthState(), isAuthenticated: true });
  register({ getAuthState } as IpcHandlerContext, registry as unknown as IpcRegistry);
  const downloadAgain = () => {
    fs.writeFileSync(file, "who said WHAT");
    return download();
  };

  const meeting = getMeetingModelConfig(true);
  await service.startSession("meeting", meeting);
  const refusal = { success: false, error: expect.stringContaining("before changing its model") };
  expect(await downloadAgain()).toMatchObject(refusal);
  await service.cancelSession("meeting");
  expect(await download()).toMatchObject({ success: true });
  await service.startSession("next", meeting);
  expect([script.starts, script.commands().at(-2)]).toEqual([2, "load"]);
  await service.cancelSession("next");

  const loaded = Promise.withResolvers<object>();
  script.answer = () => loaded.promise as Promise<never>;
  const dictation = service.warmModel(getDictationModelConfig("tovrin-asr-english", "en", []));
  expect(await downloadAgain()).toMatchObject({ success: true });
  const late = service.warmModel(meeting);
  loaded.resolve({});
  await Promise.all([dictation, late]);
  expect(script.starts).toBe(2);
});
