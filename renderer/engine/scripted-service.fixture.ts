import {
  type CloudFetchRequest,
  type ExecutionSessionRequest,
  REALTIME_CLOSE,
  type RealtimeClientFrame,
  type RealtimeServerFrame,
} from "../../src/shared/cloud/protocol.ts";
import type { RealtimeSocketEvent } from "../../src/shared/ipc/contract.ts";
import type { Fate } from "./scripted-machine.fixture.ts";

/** One voice request as the service knows it. */
interface Execution {
  requestId: string;
  task: string;
  samples: number;
  totalSamples: number | null;
  answer: RealtimeServerFrame[] | null;
}

interface Socket {
  execution: Execution | null;
  nextSample: number;
  isOpen: boolean;
  /** On its way to the engine, in this order. */
  underway: (() => void)[];
}

/** What the service writes for a task; a wrong task shows in the text. */
export const writeAs = (task: string, requestId: string): string =>
  task === "transcription" ? `said ${requestId}` : `written ${requestId}`;

/** The cloud service and the network to it, as slow and as faulty as the script wants them. */
export function createScriptedService(
  { answer, fails, random }: Fate,
  tell: (event: RealtimeSocketEvent) => void,
) {
  const executions = new Map<string, Execution>();
  const sockets = new Map<string, Socket>();
  const uploads = new Set<string>();
  const understood = new Set<string>();

  function createSession({ forceTransport, task, traceId = "" }: ExecutionSessionRequest) {
    return answer(() => {
      if (fails(12)) throw new Error("The service is busy.");
      const executionId = crypto.randomUUID();
      executions.set(executionId, {
        requestId: traceId,
        task,
        samples: 0,
        totalSamples: null,
        answer: null,
      });
      return {
        schemaVersion: 2,
        executionId,
        sessionToken: executionId,
        expiresAt: new Date(Date.now() + 900_000).toISOString(),
        requestId: traceId,
        workflow: "dictation",
        transport: forceTransport ?? (random(4) ? "realtime" : "batch"),
        batchUploadEncoding: random(2) ? "pcm_wav" : "ogg_opus",
        wsUrl: "wss://cloud.test/voice",
        audioEncoding: "binary",
        audioFormat: {
          encoding: "pcm_s16le",
          sampleRateHz: random(4) ? 16_000 : 24_000,
          channels: 1,
        },
        traceDetails: [],
      };
    });
  }

  function upload({ body, requestId: uploadId = "" }: CloudFetchRequest) {
    uploads.add(uploadId);
    return answer(() => {
      const isAwaited = uploads.delete(uploadId);
      const failure = { status: 0, headers: {}, body: "", traceDetails: [] };
      if (fails(12)) {
        const transportError = { name: "Error", code: "ECONNRESET", message: "Connection lost." };
        return { ...failure, transportError };
      }
      const entries = body?.kind === "form-data" ? body.entries : [];
      const metadata = entries.find(({ name }) => name === "metadata");
      const { input, requestId } = JSON.parse(metadata?.kind === "text" ? metadata.value : "{}");
      if (isAwaited) understood.add(requestId);
      const task = input.operation === "transcribe" ? "transcription" : "dictation";
      const content = writeAs(task, requestId);
      const answered = { transcript: { text: `said ${requestId}` }, output: { content } };
      return { ...failure, status: 200, body: JSON.stringify(answered), transportError: null };
    });
  }

  function disconnect(socketId: string, code: number): void {
    const socket = sockets.get(socketId);
    if (!socket) return;
    socket.isOpen = false;
    socket.underway = [
      () => {
        sockets.delete(socketId);
        tell({ socketId, type: "close", code, reason: "", wasClean: code !== 1006 });
      },
    ];
  }

  function open({ socketId }: { socketId: string }): void {
    const socket: Socket = { execution: null, nextSample: 0, isOpen: false, underway: [] };
    sockets.set(socketId, socket);
    if (fails(8)) {
      disconnect(socketId, 1006);
      return;
    }
    socket.underway.push(() => {
      socket.isOpen = true;
      tell({ socketId, type: "open" });
    });
  }

  function respond(socketId: string, ...frames: RealtimeServerFrame[]): void {
    for (const frame of frames) {
      const data = JSON.stringify(frame);
      sockets.get(socketId)?.underway.push(() => {
        if (frame.type === "error" || frame.type === "result") understood.add(frame.requestId);
        tell({ socketId, type: "message", data });
      });
    }
  }

  function answerWhenComplete(socketId: string, execution: Execution): void {
    const { requestId, samples, task, totalSamples } = execution;
    if (execution.answer || totalSamples === null || samples < totalSamples) return;
    const head = { schemaVersion: 2, requestId } as const;
    const words = `said ${requestId}`;
    const delivery = task === "copilot" && random(2) ? "display" : "insert";
    const output = { kind: "text", delivery, content: writeAs(task, requestId) } as const;
    const failure = { code: "busy", message: "The service is busy." };
    execution.answer = fails(15)
      ? [{ type: "error", ...head, error: failure, transcript: { text: words } }]
      : [
          { type: "transcript.final", ...head, text: words },
          { type: "delivery.selected", ...head, delivery },
          { type: "result", ...head, workflow: "dictation", transcript: { text: words }, output },
        ];
    respond(socketId, ...execution.answer);
  }

  function begin(
    socketId: string,
    frame: Extract<RealtimeClientFrame, { type: "session.start" }>,
  ): void {
    const socket = sockets.get(socketId);
    const execution = executions.get(frame.sessionToken);
    if (!socket) return;
    if (!execution || frame.firstSample > execution.samples) {
      disconnect(socketId, REALTIME_CLOSE.audioGap);
      return;
    }
    socket.execution = execution;
    socket.nextSample = frame.firstSample;
    if (!execution.answer) execution.task = frame.task;
    const { requestId, samples } = execution;
    respond(
      socketId,
      { type: "session.authenticated", requestId, receivedSamples: samples },
      { type: "session.ready", requestId },
      ...(execution.answer ?? []).filter(({ type }) => type !== "transcript.final"),
    );
  }

  function handle(socketId: string, execution: Execution, frame: RealtimeClientFrame): void {
    if (frame.type === "heartbeat") {
      respond(socketId, { type: "heartbeat.ack", sequence: frame.sequence });
    }
    if (frame.type === "task.change") {
      const accepted = execution.totalSamples === null && !fails(6);
      if (accepted) execution.task = frame.task;
      const { changeId } = frame;
      respond(socketId, { type: "task.changed", changeId, accepted, task: frame.task });
    }
    if (frame.type === "session.stop") execution.totalSamples = frame.totalSamples;
    answerWhenComplete(socketId, execution);
  }

  function receive({ socketId, data }: { socketId: string; data: string | Uint8Array }): void {
    const socket = sockets.get(socketId);
    if (!socket?.isOpen) return;
    const { execution } = socket;
    if (typeof data === "string") {
      const frame = JSON.parse(data) as RealtimeClientFrame;
      if (frame.type === "session.start") begin(socketId, frame);
      else if (execution) handle(socketId, execution, frame);
      return;
    }
    if (!execution) throw new Error("Audio came before its request.");
    socket.nextSample += data.byteLength / 2;
    execution.samples = Math.max(execution.samples, socket.nextSample);
    respond(socketId, { type: "audio.ack", receivedSamples: execution.samples });
    answerWhenComplete(socketId, execution);
  }

  const pick = () => [...sockets.keys()][random(Math.max(1, sockets.size))];
  return {
    /** The requests whose words have reached the engine. */
    understood,
    createSession,
    upload,
    cancelUpload: (uploadId: string) => uploads.delete(uploadId),
    open,
    receive,
    close: ({ socketId }: { socketId: string }) => disconnect(socketId, 1000),
    drop() {
      const socketId = pick();
      if (socketId) disconnect(socketId, 1006);
    },
    /** The network carries something to the engine; false when nothing was underway. */
    deliver(): boolean {
      const busy = [...sockets.values()].filter(({ underway }) => underway.length > 0);
      const messages = busy[random(Math.max(1, busy.length))]?.underway;
      for (let count = 1 + random(4); count > 0; count -= 1) messages?.shift()?.();
      return messages !== undefined;
    },
    openSockets: () => sockets.size,
  };
}
