import { mkdirSync, rmSync } from "node:fs";
import path from "node:path";
import { app } from "electron";
import { afterAll, beforeAll, beforeEach, describe, expect, test, vi } from "vitest";
import { createPlainRegistry } from "../../../dev/cloud/plain-registry.ts";
import { startSignedInCloud } from "../../../dev/cloud/signed-in-cloud.ts";
import { speak } from "../../../dev/cloud/spoken.ts";
import {
  type CloudFetchRequest,
  type ExecutionSession,
  REALTIME_CLOSE,
  type RealtimeClientFrame,
  type RealtimeServerFrame,
  workflowInputForTask,
} from "../../shared/cloud/protocol.ts";
import { register } from "./execution-gateway.ts";

vi.mock("electron", () => import("../../../dev/cloud/plain-shell.ts"));
// Speech recognition shares the machine with every other test.
vi.setConfig({ testTimeout: 60_000 });

const SENTENCE = "the meeting starts at ten in the morning";
const { wav, pcm } = speak(SENTENCE);
const BYTES_PER_SAMPLE = 2;

type SignedInCloud = Awaited<ReturnType<typeof startSignedInCloud>>;
let cloud: SignedInCloud["cloud"];
let shell: SignedInCloud["shell"];
let sockets: SignedInCloud["sockets"];
let ctx: SignedInCloud["ctx"];

beforeAll(async () => {
  ({ cloud, shell, sockets, ctx } = await startSignedInCloud());
});
afterAll(() => cloud.stop());

let requestId = "";
beforeEach(() => {
  requestId = `voice-${crypto.randomUUID()}`;
});

const openSession = (forceTransport: "batch" | "realtime") =>
  shell.invoke("execution-session-create", {
    task: "transcription",
    traceId: requestId,
    forceTransport,
  });

function uploadOf(session: ExecutionSession, bytes: Uint8Array, mimeType: string) {
  const input = workflowInputForTask("transcription");
  const metadata = JSON.stringify({ requestId, input, audioDurationMs: 0 });
  return {
    requestId,
    url: `${cloud.baseUrl}/v2/ai/audio`,
    method: "POST",
    headers: { "x-tovrin-execution-session": session.sessionToken, authorization: "Bearer page" },
    body: {
      kind: "form-data",
      entries: [
        { name: "audio", kind: "binary", bytes, mimeType, fileName: "audio" },
        { name: "metadata", kind: "text", value: metadata },
      ],
    },
  } satisfies CloudFetchRequest;
}

async function encodeOpus(): Promise<Uint8Array> {
  const sessionId = requestId;
  await shell.invoke("cloud-opus-start", { sessionId, sampleRate: 16000 });
  for (let at = 0; at < pcm.length; at += 65_536) {
    await shell.invoke("cloud-opus-audio", { sessionId, audio: pcm.subarray(at, at + 65_536) });
  }
  const { audio } = await shell.invoke("cloud-opus-finish", { sessionId });
  return audio ?? new Uint8Array();
}

describe("an uploaded recording", () => {
  test("comes back as its words, as WAV and as a far smaller Opus file", async () => {
    const opus = await encodeOpus();
    expect(opus.length).toBeLessThan(wav.length / 4);
    for (const [audio, mimeType] of [[wav, "audio/wav"] as const, [opus, "audio/ogg"] as const]) {
      const session = await openSession("batch");
      const answer = await shell.invoke("ai-audio-run", uploadOf(session, audio, mimeType));
      expect(JSON.parse(answer.body).transcript.text).toBe(SENTENCE);
    }
  });

  test("goes nowhere but to the cloud, under the controller's own token", async () => {
    const upload = uploadOf(await openSession("batch"), wav, "audio/wav");
    const before = cloud.received.requests.length;
    for (const url of [`${cloud.baseUrl}/v1/account`, "http://127.0.0.1:9/v2/ai/audio", ""]) {
      expect(await shell.invoke("ai-audio-run", { ...upload, url })).toMatchObject({ status: 0 });
    }
    expect(cloud.received.requests).toHaveLength(before);

    cloud.script.answerNext({ transcript: "scripted" });
    await shell.invoke("ai-audio-run", upload);
    const { authorization = "" } = cloud.received.requests.at(-1)?.headers ?? {};
    expect(authorization).toMatch(/^Bearer .+\..+\./);
  });

  test.each([
    ["its user cancels", () => shell.invoke("cloud-audio-cancel", requestId)],
    ["its page is over", () => shell.page.emit("did-start-loading", {} as never)],
  ])("ends when %s while the service is silent", async (_case, end) => {
    const upload = uploadOf(await openSession("batch"), wav, "audio/wav");
    cloud.script.silent = true;
    const answer = shell.invoke("ai-audio-run", upload);
    await vi.waitFor(() =>
      expect(cloud.received.uploads.at(-1)?.metadata).toMatchObject({ requestId }),
    );
    cloud.script.silent = false;
    await end();
    expect((await answer).transportError?.name).toBe("AbortError");
  });
});

test("a session request survives a token that ended early, and is refused with the service's words", async () => {
  cloud.revokeApiTokens();
  expect((await openSession("realtime")).requestId).toBe(requestId);

  const refusal = { path: "/v2/ai/session", code: "quota_exhausted", message: "No words left." };
  cloud.script.refuseNext({ ...refusal, status: 429 });
  // As a text, which is all that reaches a page.
  await expect(openSession("realtime").catch(String)).resolves.toBe(
    "quota_exhausted: No words left.",
  );
  cloud.script.refuseNext({ ...refusal, status: 502 });
  await expect(openSession("realtime").catch(String)).resolves.toBe("http_502: No words left.");
});

test("a new installation can open a session while the disk is full", async () => {
  const file = path.join(app.getPath("userData"), "installation-id");
  rmSync(file, { force: true });
  // Nobody can write a file there.
  mkdirSync(file);
  const { registry, invoke } = createPlainRegistry();
  register(ctx, registry);
  const opened = invoke("execution-session-create", { task: "transcription", traceId: requestId });
  expect((await opened).requestId).toBe(requestId);
  rmSync(file, { recursive: true });
});

describe("a streamed recording", () => {
  let session: ExecutionSession;
  let frames: RealtimeServerFrame[];
  let acknowledged = 0;

  beforeEach(async () => {
    session = await openSession("realtime");
    frames = [];
    acknowledged = 0;
  });

  const send = (socketId: string, data: RealtimeClientFrame | Uint8Array) =>
    shell.post("realtime-socket-send", {
      socketId,
      data: data instanceof Uint8Array ? data : JSON.stringify(data),
    });

  /** Resolves once open; `closed` with the code of its end. */
  function connect(socketId: string, url = session.wsUrl) {
    const opened = Promise.withResolvers<void>();
    const closed = Promise.withResolvers<number>();
    shell.onEvent("realtime-socket-event", (event) => {
      if (event.socketId !== socketId) return;
      if (event.type === "open") opened.resolve();
      if (event.type === "close") {
        closed.resolve(event.code);
        opened.reject(new Error("closed"));
      }
      if (event.type !== "message" || typeof event.data !== "string") return;
      const frame = JSON.parse(event.data) as RealtimeServerFrame;
      if (frame.type === "audio.ack") acknowledged = frame.receivedSamples;
      else frames.push(frame);
    });
    opened.promise.catch(() => {});
    shell.post("realtime-socket-open", { socketId, url });
    return { opened: opened.promise, closed: closed.promise };
  }

  function start(socketId: string, firstSample: number): void {
    const { sessionToken } = session;
    const task = "transcription";
    const schemaVersion = 2;
    send(socketId, {
      type: "session.start",
      schemaVersion,
      requestId,
      sessionToken,
      task,
      firstSample,
    });
  }

  function stream(socketId: string, from: number, to = pcm.length / BYTES_PER_SAMPLE): void {
    for (let at = from; at < to; at += 1600) {
      const end = Math.min(at + 1600, to);
      send(socketId, pcm.subarray(at * BYTES_PER_SAMPLE, end * BYTES_PER_SAMPLE));
    }
  }

  const stop = (socketId: string) =>
    send(socketId, {
      type: "session.stop",
      totalSamples: pcm.length / BYTES_PER_SAMPLE,
      openChat: false,
    });

  const received = () =>
    cloud.realtimeRequests().find(({ claims }) => claims.executionId === session.executionId);

  async function resultText(): Promise<string> {
    const find = () => frames.find((frame) => frame.type === "result");
    await vi.waitFor(() => expect(find()).toBeDefined(), 30_000);
    return find()?.output.content ?? "";
  }

  test("loses and doubles no sample when the connection drops in mid-sentence", async () => {
    const first = connect("first");
    await first.opened;
    start("first", 0);
    stream("first", 0, 16_000);
    await vi.waitFor(() => expect(acknowledged).toBe(16_000));
    cloud.dropSocketsFor(60_000);
    expect(await first.closed).toBe(1006);
    await expect(connect("refused").opened).rejects.toThrow("closed");

    cloud.dropSocketsFor(0);
    await connect("second").opened;
    // Behind the last acknowledgement, as after one that was lost on the way.
    start("second", 12_345);
    stream("second", 12_345);
    stop("second");
    expect(await resultText()).toBe(SENTENCE);
    expect(Buffer.concat(received()?.audio ?? []).equals(pcm)).toBe(true);
  });

  test("gets its answer after a drop that swallowed it, without a second request", async () => {
    cloud.script.answerNext({ transcript: "kept", breakAfterEvents: 2 });
    const first = connect("cut");
    await first.opened;
    start("cut", 0);
    stream("cut", 0);
    stop("cut");
    await first.closed;
    await connect("again").opened;
    start("again", pcm.length / BYTES_PER_SAMPLE);
    stop("again");
    expect(await resultText()).toBe("kept");
    expect(received()?.connections).toBe(2);
  });

  test("ends with its page, and so does the page's encoder", async () => {
    await connect("orphan").opened;
    start("orphan", 0);
    await vi.waitFor(() => expect(received()?.connections).toBe(1));
    await shell.invoke("cloud-opus-start", { sessionId: requestId, sampleRate: 16000 });
    shell.page.emit("did-start-loading");
    expect(sockets.openSocketCount()).toBe(0);
    expect(await shell.invoke("cloud-opus-finish", { sessionId: requestId })).toEqual({
      success: false,
    });
  });

  test("is refused at once when audio is missing, the token is wrong or the address foreign", async () => {
    const gap = connect("gap");
    await gap.opened;
    start("gap", 500);
    expect(await gap.closed).toBe(REALTIME_CLOSE.sessionGone);

    session = { ...session, sessionToken: `${session.sessionToken}x` };
    const forged = connect("forged");
    await forged.opened;
    start("forged", 0);
    expect(await forged.closed).toBe(REALTIME_CLOSE.unauthorized);

    const foreign = connect("foreign", session.wsUrl.replace("realtime", "audio"));
    await expect(foreign.opened).rejects.toThrow("closed");
  });
});
