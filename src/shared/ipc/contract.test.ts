import { describe, expect, it } from "vitest";
import { buildHistoryEntryPayload } from "../history/history-entry-payload.ts";
import { getIpcDescriptor } from "./contract.ts";
import { toSafeByteBuffer } from "./safe-byte-buffer.ts";

const nested = (levels: number): unknown => (levels === 0 ? [] : [nested(levels - 1)]);
const text = (length: number) => "x".repeat(length);
const bytes = (length: number) => new Uint8Array(length);
const tabs = (ids: string[], extra = {}) => ({
  version: 1,
  activeTabId: "",
  tabOrder: ids,
  tabsById: Object.fromEntries(ids.map((id) => [id, {}])),
  ...extra,
});
const region = { x: -8192, y: 0, width: 1, height: 1 };
const utterances = Array.from({ length: 2000 }, (_, start) => ({ start, text: "word" }));

const accepted: [string, unknown[]][] = [
  ["save-config", [{ a: nested(5) }]],
  ["write-clipboard", [text(6 * 1024 * 1024)]],
  ["paste-text", [text(6 * 1024 * 1024), { polish: true }]],
  ["type-text", [text(6 * 1024 * 1024)]],
  ["save-config", [{ audio: bytes(2000) }]],
  ["analytics-track", ["tab_viewed"]],
  ["analytics-track", ["tab_viewed", { tab: "home", seconds: 3, first: true }]],
  ["cloud-opus-audio", [{ sessionId: "a.b_c:d-1", audio: bytes(65_536) }]],
  ["indicator-state", [{ phase: "recording", mode: "meeting", sequence: 2.5, overlay: null }]],
  ["overlay-report-interaction-region", [region]],
  ["copilot-panel-tabs-save", [tabs(["a", "b"])]],
  ["cloud-meeting-realtime-audio", [{ system: bytes(10) }]],
  ["engine-state", [{ meeting: { utterances } }]],
  ["meeting-draft-save", [{ utterances }]],
  ["meeting-transcript", [{ keptCount: 9, utterances, provisionalUtterances: [] }]],
  ["infer-speaker-names", [{ transcriptText: text(200_000) }]],
  ["realtime-socket-send", [{ socketId: "s", data: bytes(5_000_000) }]],
  ["realtime-socket-close", [{ socketId: "s", code: 1000, reason: text(123) }]],
  ["hotkeys-clear-latched-state", []],
  ["hotkeys-clear-latched-state", ["reason"]],
  ["history-update", [5, buildHistoryEntryPayload()]],
  ["ai-audio-run", [{ url: "", body: { kind: "binary", bytes: bytes(20_000_000) } }]],
];

const refused: [string, unknown[]][] = [
  ["hotkeys-clear-latched-state", [{}]],
  ["save-config", [{ a: nested(6) }]],
  ["write-clipboard", [text(6 * 1024 * 1024 + 1)]],
  ["paste-text", ["text", { polish: text(65_537) }]],
  ["privacy-open-link", [text(65_537)]],
  ["save-config", [{ [text(257)]: 1 }]],
  ["save-config", [{ audio: Array(2000).fill(1) }]],
  ["save-config", [{ field: undefined }]],
  ["save-config", [{ when: new Date() }]],
  ["save-config", [{ number: Number.NaN }]],
  // biome-ignore lint/suspicious/noSparseArray: a hole is what this row is about
  ["save-config", [{ list: [1, , 2] }]],
  ["get-config", [undefined]],
  ["analytics-track", ["Tab_viewed"]],
  ["analytics-track", ["tab_viewed", { tab: null }]],
  ["analytics-track", ["tab_viewed", undefined]],
  ["cloud-opus-audio", [{ sessionId: "a", audio: [1, 2] }]],
  ["cloud-opus-audio", [{ sessionId: "a", audio: bytes(65_537) }]],
  ["cloud-opus-audio", [{ sessionId: "a/b" }]],
  ["indicator-state", [{ phase: "recording", mode: "none" }]],
  ["indicator-state", [{ phase: "idle", mode: "transcription" }]],
  ["indicator-state", [{ phase: "idle", mode: "none", generation: 2.5 }]],
  ["overlay-report-interaction-region", [{ ...region, x: -8193 }]],
  ["overlay-report-interaction-region", [{ ...region, more: 1 }]],
  ["copilot-panel-tabs-save", [tabs(["a"], { version: 2 })]],
  ["copilot-panel-tabs-save", [tabs(["a"], { tabOrder: ["toString"] })]],
  ["cloud-meeting-realtime-audio", [{}]],
  ["cloud-meeting-realtime-audio", [{ mic: bytes(1), other: 1 }]],
  ["meeting-transcript", [{ keptCount: -1, utterances: [], provisionalUtterances: [] }]],
  ["meeting-transcript", [{ keptCount: 0, utterances: {}, provisionalUtterances: [] }]],
  ["meeting-draft-extend", [{ requestId: "m", utterances: [] }]],
  ["realtime-socket-open", [{ socketId: "s", url: "u", more: 1 }]],
  ["realtime-socket-close", [{ socketId: "s", reason: "é".repeat(62) }]],
  ["realtime-socket-close", [{ socketId: "s", code: 1000.5 }]],
  ["history-update", ["5", buildHistoryEntryPayload()]],
  ["history-save-entry", [{ ...buildHistoryEntryPayload(), mode: "poem" }]],
  ["ai-audio-run", [{ url: "", body: { kind: "text", value: text(65_537) } }]],
  ["ai-audio-run", [{ url: "", body: { kind: "toString" } }]],
];

describe("the channel contract", () => {
  it.each(accepted)("lets %s pass (row %#)", (channel, args) => {
    expect(getIpcDescriptor(channel)?.validate(args)).toBe(true);
  });

  it.each(refused)("refuses %s (row %#)", (channel, args) => {
    expect(getIpcDescriptor(channel)?.validate(args)).toBe(false);
  });

  it("knows no inherited names", () => {
    expect(getIpcDescriptor("toString")).toBeUndefined();
  });
});

describe("toSafeByteBuffer", () => {
  const block = Uint8Array.from({ length: 16 }, (_, index) => index).buffer;
  it.each<[unknown, number[] | null]>([
    [null, null],
    [new Uint8Array(block, 4, 4), [4, 5, 6, 7]],
    [new Float32Array(1), [0, 0, 0, 0]],
    [
      [256, -1, 1.7, "x"],
      [0, 255, 1, 0],
    ],
    [{ type: "Buffer", data: [1, 2] }, [1, 2]],
  ])("copies the raw bytes (row %#)", (value, expected) => {
    expect(toSafeByteBuffer(value)).toEqual(expected && Uint8Array.from(expected));
  });

  it("owns its bytes", () => {
    const copy = toSafeByteBuffer(block);
    new Uint8Array(block)[0] = 99;
    expect(copy?.[0]).toBe(0);
  });

  it("names the field it cannot read", () => {
    expect(() => toSafeByteBuffer("text")).toThrow("Unsupported audioBuffer payload type.");
  });
});
