/*
 * Takes commands for a speech model from standard input and reports the text as it grows, apart
 * from the answers. One session is current at a time: start replaces it, audio feeds it, stop or
 * cancel ends it. What the recogniser or a script yields is split into phrases and reported in the
 * form that the last load chose, as partial text or as a meeting's snapshot.
 */
import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { type Recogniser, startRecogniser } from "../cloud/recogniser.ts";
import { answerLines, say } from "./answer-lines.ts";

// Stands in for the helper program with the speech models. The recogniser behind it knows English
// only, gives its words phrase by phrase, and can't tell speakers apart.

/** Real models take seconds to load. */
const LOAD_MS = Number(process.env.STAND_IN_LOAD_MS ?? 0);
/** A folder with what sessions are to hear, in place of what is said. */
const SCRIPTS = process.env.STAND_IN_SCRIPTS;
const RATE_HZ = 16_000;
const BYTES_PER_SAMPLE = 2;
const ENCODERS = ["encoder.onnx", "encoder.int8.onnx"];

type Session = {
  sessionId: string;
  recogniser: Recogniser;
  receivedSamples: number;
  chunks: number;
  /** One a phrase, with the second at which it was heard to its end. */
  phrases: { text: string; endedAt: number }[];
};

let isMeeting = false;
let session: Session | null = null;

const secondsOf = ({ receivedSamples }: Session) => receivedSamples / RATE_HZ;

function startSession(sessionId: string): Session {
  // The callback keeps to its own session, even when that is no longer the current one. It reads
  // this constant, so it may not be called before startRecogniser has returned.
  const started: Session = {
    sessionId,
    recogniser: startRecogniser(RATE_HZ, (textSoFar) => hear(started, textSoFar)),
    receivedSamples: 0,
    chunks: 0,
    phrases: [],
  };
  return started;
}

function readScript({ sessionId }: Session): string {
  const file = join(SCRIPTS ?? "", sessionId);
  return SCRIPTS && existsSync(file) ? readFileSync(file, "utf8") : "";
}

function hear(heard: Session, recognised: string, isFinal = false): void {
  const textSoFar = readScript(heard) || recognised;
  const known = heard.phrases.map(({ text }) => text).join(" ");
  // Cuts off the earlier phrases by their length, so the text may only grow: after "good morning",
  // 12 characters, "good morning everyone" leaves "everyone". Without new words no phrase is
  // added, but the report still goes out.
  const text = textSoFar.slice(known.length).trim();
  if (text) heard.phrases.push({ text, endedAt: secondsOf(heard) });
  const { sessionId } = heard;
  if (!isMeeting) say({ type: "partial", sessionId, text: textSoFar });
  else say({ type: "meeting-snapshot", sessionId, isFinal, utterances: toUtterances(heard) });
}

/**
 * A phrase starts where the one before it ended: ends at 2.5 and 4 seconds give 0 to 2.5 and 2.5
 * to 4. Phrases are only appended, so their ids stay the same in later snapshots.
 */
const toUtterances = ({ phrases }: Session) =>
  phrases.map(({ text, endedAt }, index) => ({
    id: `phrase-${index + 1}`,
    speaker: "Speaker A",
    start: phrases[index - 1]?.endedAt ?? 0,
    end: endedAt,
    text,
    words: [],
    isFinal: true,
  }));

function endSession(): void {
  session?.recogniser.cancel();
  session = null;
}

answerLines(
  {
    async load({ modelDir, modelKind, sortformerPath }) {
      const encoders = ENCODERS.map((name) => join(String(modelDir), name));
      const hasSpeakers = sortformerPath === undefined || existsSync(String(sortformerPath));
      // Comes before any change, so a load that fails here leaves the current session and its kind
      // alone.
      if (!encoders.some(existsSync) || !hasSpeakers) throw new Error("Model files are missing.");
      await delay(LOAD_MS);
      endSession();
      isMeeting = modelKind === "multitalker-sortformer";
      return {};
    },
    rewarm: () => ({}),
    start({ sessionId }) {
      endSession();
      session = startSession(String(sessionId));
      return {};
    },
    audio({ sessionId, sequence, audio }) {
      if (!session || session.sessionId !== sessionId) return {};
      const bytes = Buffer.from(String(audio), "base64");
      session.recogniser.write(bytes);
      // 64,000 bytes are 32,000 samples, which count as 2 seconds.
      session.receivedSamples += bytes.byteLength / BYTES_PER_SAMPLE;
      session.chunks += 1;
      const { receivedSamples, chunks, phrases } = session;
      // A script is heard whole at the first audio, without waiting for the recogniser.
      if (phrases.length === 0 && readScript(session)) hear(session, "");
      say({
        type: "audio-processed",
        sessionId,
        sequence,
        receivedSamples,
        inferredSamples: receivedSamples,
        streamingFrameCount: chunks,
      });
      return {};
    },
    async stop({ sessionId }) {
      const ending = session;
      if (!ending || ending.sessionId !== sessionId) throw new Error("There is no such session.");
      // Cleared before the wait, or a start or cancel in the meantime would cancel the recogniser
      // while it finishes.
      session = null;
      // The answer carries no text: the last words have to come before it.
      hear(ending, await ending.recogniser.finish(), true);
      return {};
    },
    cancel({ sessionId }) {
      if (session?.sessionId === sessionId) endSession();
      return {};
    },
  },
  endSession,
);
