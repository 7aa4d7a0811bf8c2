import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { LocalCleanupService } from "./local-cleanup-service.ts";
import { scriptHelper } from "./scripted-helper.fixture.ts";

const model = vi.hoisted(() => ({ downloaded: true, outcome: "healthy" }));
vi.mock("electron", () => import("../surfaces/fake-shell.fixture.ts"));
vi.mock("./cleanup-model.ts", () => ({
  getLocalCleanupModelStatus: () => ({ downloaded: model.downloaded }),
  getLocalCleanupModelPath: () => "/models/tovrin-cleanup.gguf",
  checkLocalCleanupModel: async () => ({ outcome: model.outcome }),
}));

let script: ReturnType<typeof scriptHelper>;
let service: LocalCleanupService;

beforeEach(() => {
  vi.spyOn(console, "warn").mockReturnValue();
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "Date"] });
  Object.assign(model, { downloaded: true, outcome: "healthy" });
  script = scriptHelper();
  service = new LocalCleanupService(script.helper);
});
afterEach(() => void vi.useRealTimers());

it("tidies one text after the other, also after one that failed", async () => {
  const first = Promise.withResolvers<object>();
  script.answer = ({ text }) =>
    text === " one " ? (first.promise as Promise<never>) : { text: 2 };
  const one = service.cleanupText(" one ");
  const two = service.cleanupText("two");
  await vi.waitFor(() => expect(script.received).toHaveLength(2));
  await expect(service.withModelFilesReleased(async () => {})).rejects.toThrow("Wait for Tovrin");
  first.reject(new Error("out of memory"));
  await expect(one).rejects.toThrow("out of memory");
  expect(await two).toEqual({ text: "", diagnostics: {} });
  expect(script.received).toEqual([
    { command: "cleanup_load", modelPath: "/models/tovrin-cleanup.gguf" },
    { command: "cleanup_text", text: " one " },
    { command: "cleanup_text", text: "two" },
  ]);
});

it("gives the memory back after ten minutes, but not while a text waits for the model", async () => {
  await service.cleanupText("one");
  await vi.advanceTimersByTimeAsync(590_000);
  script.exit();
  await vi.advanceTimersByTimeAsync(5000);
  const loaded = Promise.withResolvers<object>();
  script.answer = ({ command }) =>
    command === "cleanup_load" ? (loaded.promise as Promise<never>) : {};
  const late = service.cleanupText("two");
  await vi.advanceTimersByTimeAsync(10_000);
  loaded.resolve({});
  await late;

  await vi.advanceTimersByTimeAsync(599_000);
  expect(script.helper.proc).not.toBeNull();
  await vi.advanceTimersByTimeAsync(1000);
  expect(script.helper.proc).toBeNull();
});

it("loads the model while somebody speaks, and lets go of it though nothing came of it", async () => {
  const loaded = Promise.withResolvers<object>();
  script.answer = ({ command }) =>
    command === "cleanup_load" ? (loaded.promise as Promise<never>) : {};
  const ahead = service.loadAhead();
  await vi.waitFor(() => expect(script.commands()).toEqual(["cleanup_load"]));
  const text = service.cleanupText("one");
  loaded.resolve({});
  await text;
  expect(script.commands()).toEqual(["cleanup_load", "cleanup_text"]);

  await ahead;
  await vi.advanceTimersByTimeAsync(599_000);
  await service.loadAhead();
  await vi.advanceTimersByTimeAsync(599_000);
  expect(script.helper.proc).not.toBeNull();
  await vi.advanceTimersByTimeAsync(1000);
  expect(script.helper.proc).toBeNull();

  Object.assign(model, { outcome: "repair-needed" });
  await service.loadAhead();
  await expect(service.cleanupText("one")).rejects.toThrow("failed verification");
});

it("refuses a model that is missing, damaged or about to change", async () => {
  model.downloaded = false;
  await expect(service.cleanupText("one")).rejects.toThrow("is not downloaded");
  Object.assign(model, { downloaded: true, outcome: "repair-needed" });
  await expect(service.cleanupText("one")).rejects.toThrow("failed verification");
  await service.withModelFilesReleased(async () => {
    await expect(service.cleanupText("one")).rejects.toThrow("Wait for the cleanup model");
  });
  expect(script.starts).toBe(0);
});

it("loads the model again when its helper would not let go of the files in time", async () => {
  await service.cleanupText("one");
  Object.assign(script.helper.proc ?? {}, { kill: () => true });
  const change = expect(service.withModelFilesReleased(() => {})).rejects.toThrow("in time");
  await vi.advanceTimersByTimeAsync(5000);
  await change;
  await service.cleanupText("two");
  expect(script.commands().slice(2)).toEqual(["cleanup_load", "cleanup_text"]);
});
