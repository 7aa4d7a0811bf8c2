/*
 * Keeps voice requests alive across broken connections and answers each once its sound is
 * complete. A session.start frame opens a request, or joins one again by the executionId in its
 * token; takeAudio then feeds new samples to the recogniser, and handle takes the other frames.
 * Sound and stop frames both call answerWhenComplete, which waits for the stop and all its
 * samples, gets the events from answerEvents, and stores and sends them one by one. A closed
 * connection leaves the request in the requests map for REALTIME_RESUME_WINDOW_MS, so that start
 * can pick it up and repeat what matters of the answer.
 */
import { setTimeout as delay } from "node:timers/promises";
import type { WebSocket } from "ws";
import {
  REALTIME_CLOSE,
  REALTIME_RESUME_WINDOW_MS,
  type RealtimeClientFrame,
  type RealtimeServerFrame,
  type V2Context,
  type V2StreamEvent,
} from "../../src/shared/cloud/protocol.ts";
import { parseJsonSafe } from "../../src/shared/parse-json-safe.ts";
import type { Accounts } from "./accounts.ts";
import { answerEvents } from "./answer.ts";
import { type Recogniser, startRecogniser } from "./recogniser.ts";
import type { Script } from "./scripted.ts";
import { readSessionToken, type SessionClaims } from "./voice-sessions.ts";

const BYTES_PER_SAMPLE = 2;

/** One voice request, which may outlive several connections. */
type RealtimeRequest = {
  claims: SessionClaims;
  task: SessionClaims["task"];
  /** Every sample exactly once, in order. */
  audio: Uint8Array[];
  receivedSamples: number;
  connections: number;
  stops: number;
  contexts: V2Context[];
  answer: V2StreamEvent[];
  /**
   * Never goes back to false; a canceled request sends no further answer events and takes no new
   * connection.
   */
  canceled: boolean;
};

type LiveRequest = RealtimeRequest & {
  socket: WebSocket | null;
  recogniser: Recogniser;
  /**
   * The first stop received; atMs is on the clock of performance.now(), as sleepUntil wants it.
   */
  stop: { totalSamples: number; openChat: boolean; atMs: number } | null;
  isAnswering: boolean;
  forget: NodeJS.Timeout | null;
};

type StartFrame = Extract<RealtimeClientFrame, { type: "session.start" }>;

export function createRealtimeService(script: Script, accounts: Accounts) {
  const requests = new Map<string, LiveRequest>();
  const sockets = new Set<WebSocket>();
  let downUntilMs = 0;

  function accept(socket: WebSocket): void {
    sockets.add(socket);
    let request: LiveRequest | null = null;
    // Where the next chunk of this connection starts in the whole recording. A client that sends
    // sound again is behind receivedSamples, so the two are kept apart.
    let nextSample = 0;

    socket.on("message", (data: Buffer, isBinary) => {
      if (script.silent) return;
      if (isBinary) {
        if (script.breaksAtSound) return socket.terminate();
        if (!request || data.byteLength % BYTES_PER_SAMPLE !== 0) {
          return socket.close(REALTIME_CLOSE.badFrame, "Audio before the start, or half a sample.");
        }
        const end = nextSample + data.byteLength / BYTES_PER_SAMPLE;
        takeAudio(request, data, nextSample);
        nextSample = end;
        return;
      }
      const frame = parseJsonSafe(data.toString()) as RealtimeClientFrame | null;
      if (!frame) return socket.close(REALTIME_CLOSE.badFrame, "Not JSON.");
      if (frame.type === "session.start") {
        request = start(socket, frame);
        nextSample = frame.firstSample;
      } else if (request) {
        handle(request, frame);
      }
    });
    socket.on("close", (code) => {
      sockets.delete(socket);
      // When start has replaced this connection, its close comes late and must not detach the new
      // one.
      if (request?.socket === socket) leave(request, code);
    });
    socket.on("error", () => socket.terminate());
  }

  function start(socket: WebSocket, frame: StartFrame): LiveRequest | null {
    const claims = readSessionToken(frame.sessionToken);
    if (claims?.requestId !== frame.requestId) {
      socket.close(REALTIME_CLOSE.unauthorized, "The session is over.");
      return null;
    }
    const known = requests.get(claims.executionId);
    // Nothing is held of the samples before firstSample, so a request unknown here can only begin
    // at 0.
    if (!known && frame.firstSample > 0) {
      socket.close(REALTIME_CLOSE.sessionGone, "The session is gone.");
      return null;
    }
    const request = known ?? open(claims);
    // With 1600 samples received, a connection may go on from 1600 or repeat from 800, but 2000
    // would leave a hole.
    if (request.canceled || frame.firstSample > request.receivedSamples) {
      socket.close(REALTIME_CLOSE.audioGap, "Audio is missing before this connection.");
      return null;
    }
    // Otherwise the timer left by the last close would delete the request while it is connected.
    if (request.forget) clearTimeout(request.forget);
    request.socket?.terminate();
    request.socket = socket;
    request.connections += 1;
    request.task = frame.task;
    const { requestId } = claims;
    send(request, {
      type: "session.authenticated",
      requestId,
      receivedSamples: request.receivedSamples,
    });
    send(request, { type: "session.ready", requestId });
    repeatAnswer(request);
    return request;
  }

  function open(claims: SessionClaims): LiveRequest {
    // The recogniser's callback reads request, so startRecogniser must not call it before
    // returning. Partial transcripts end with the stop.
    const request: LiveRequest = {
      claims,
      task: claims.task,
      audio: [],
      receivedSamples: 0,
      connections: 0,
      stops: 0,
      contexts: [],
      answer: [],
      canceled: false,
      socket: null,
      stop: null,
      isAnswering: false,
      forget: null,
      recogniser: startRecogniser(claims.sampleRateHz, (text) => {
        const head = { schemaVersion: 2, requestId: claims.requestId } as const;
        if (!request.stop) send(request, { type: "transcript.partial", ...head, text });
      }),
    };
    requests.set(claims.executionId, request);
    return request;
  }

  function takeAudio(request: LiveRequest, data: Buffer, firstSample: number): void {
    // Bytes of this chunk that are here already. With 1600 samples received, a chunk of 1600
    // samples from 800 on has 800 × 2 = 1600 known bytes; its other 800 samples are kept, which
    // makes 2400 received. start refuses gaps, so this is never negative.
    const known = (request.receivedSamples - firstSample) * BYTES_PER_SAMPLE;
    const fresh = data.subarray(Math.min(known, data.byteLength));
    if (fresh.byteLength > 0) {
      request.audio.push(fresh);
      request.receivedSamples += fresh.byteLength / BYTES_PER_SAMPLE;
      request.recogniser.write(fresh);
    }
    send(request, { type: "audio.ack", receivedSamples: request.receivedSamples });
    // Sound may still arrive after the stop that counts it, and this chunk can be the last one
    // awaited.
    void answerWhenComplete(request);
  }

  function handle(
    request: LiveRequest,
    frame: Exclude<RealtimeClientFrame, { type: "session.start" }>,
  ): void {
    switch (frame.type) {
      case "heartbeat":
        send(request, { type: "heartbeat.ack", sequence: frame.sequence });
        break;
      case "context.update":
        request.contexts.push(frame.context);
        break;
      case "task.change": {
        // After the stop the task is fixed; the reply names the one in force, accepted or not.
        const accepted = !script.refuseTaskChanges && !request.stop;
        if (accepted) request.task = frame.task;
        const { changeId } = frame;
        send(request, { type: "task.changed", changeId, accepted, task: request.task });
        break;
      }
      case "session.stop":
        request.stops += 1;
        if (frame.context) request.contexts.push(frame.context);
        // A stop sent again after a reconnect keeps the first total and time.
        request.stop ??= { ...frame, atMs: performance.now() };
        void answerWhenComplete(request);
    }
  }

  async function answerWhenComplete(request: LiveRequest): Promise<void> {
    const { stop } = request;
    if (!stop || request.isAnswering || request.receivedSamples < stop.totalSamples) return;
    // Set before the first await and never taken back, so that later chunks and stops cannot start
    // a second answer.
    request.isAnswering = true;
    const startedAtMs = Date.now();
    const scripted = script.takeAnswer(request.claims.requestId);
    if (scripted.transcript !== undefined) request.recogniser.cancel();
    const words = scripted.transcript ?? (await request.recogniser.finish());
    // The delay runs from the stop, so recognition is part of it: with 500 ms scripted and 200
    // spent, 300 remain.
    await sleepUntil(stop.atMs + (scripted.delayMs ?? 0));
    if (request.canceled) return;
    const { requestId, userId } = request.claims;
    const { task, contexts } = request;
    const asked = { requestId, userId, task, words, context: contexts.at(-1), startedAtMs };
    const answer = await answerEvents({ ...asked, openChat: stop.openChat }, scripted, accounts);
    // With 2, transcript.final and delivery.selected go out and then the connection breaks; the
    // whole answer is stored first, so that the next start can send the result.
    const untilBreak = scripted.breakAfterEvents ?? Number.POSITIVE_INFINITY;
    for (const [index, event] of answer.entries()) {
      if (request.canceled) return;
      if (index >= untilBreak) {
        request.answer = answer;
        return request.socket?.terminate();
      }
      // Stored whether or not a socket is open, so that an event nobody received can still be
      // repeated.
      request.answer.push(event);
      send(request, event);
      if (event.type === "output.delta" && script.pieceDelayMs) await delay(script.pieceDelayMs);
    }
  }

  function repeatAnswer(request: LiveRequest): void {
    for (const event of request.answer) {
      if (isWorthRepeating(event)) send(request, event);
    }
  }

  function leave(request: LiveRequest, closeCode: number): void {
    request.socket = null;
    // This close code ends the request for good; after any other the recogniser keeps running in
    // case the client returns.
    if (closeCode === REALTIME_CLOSE.canceled) request.canceled = true;
    if (request.canceled) request.recogniser.cancel();
    request.forget = setTimeout(() => {
      request.recogniser.cancel();
      requests.delete(request.claims.executionId);
    }, REALTIME_RESUME_WINDOW_MS).unref();
  }

  function send(request: LiveRequest, frame: RealtimeServerFrame): void {
    // 1 is the open state. Frames without an open socket are dropped; the next start tells the
    // client receivedSamples anew.
    if (request.socket?.readyState === 1) request.socket.send(JSON.stringify(frame));
  }

  return {
    accept,
    isDown: () => performance.now() < downUntilMs,
    /** Connections break, and no new one succeeds for so long. */
    dropFor: (durationMs: number) => {
      downUntilMs = performance.now() + durationMs;
      for (const socket of sockets) socket.terminate();
    },
    /** Says something out of turn to everybody who speaks. */
    interrupt: (...events: object[]) => {
      for (const socket of sockets) {
        for (const event of events) socket.send(JSON.stringify(event));
      }
    },
    /** Whether the request's answer is out, so that an upload in its place comes too late. */
    isSettled: (executionId: string) =>
      requests.get(executionId)?.answer.some((event) => event.type === "result") ?? false,
    // The connection stays open; answerWhenComplete sees canceled before its next event and sends
    // nothing more.
    abandon: (executionId: string) => {
      const request = requests.get(executionId);
      if (!request) return;
      request.canceled = true;
      request.recogniser.cancel();
    },
    requests: (): RealtimeRequest[] => [...requests.values()],
    stop: () => {
      for (const socket of sockets) socket.terminate();
      for (const request of requests.values()) {
        if (request.forget) clearTimeout(request.forget);
        request.recogniser.cancel();
      }
    },
  };
}

/**
 * The result holds the full content and transcript, so deltas and transcript.final need no second
 * sending.
 */
function isWorthRepeating(event: V2StreamEvent): boolean {
  return event.type === "delivery.selected" || event.type === "result" || event.type === "error";
}

/**
 * atMs is a performance.now() time and not a date; for a moment already past it returns without
 * waiting.
 */
export async function sleepUntil(atMs: number): Promise<void> {
  const remainingMs = atMs - performance.now();
  if (remainingMs > 0) await new Promise((resolve) => setTimeout(resolve, remainingMs));
}
