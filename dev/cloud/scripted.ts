import type { Entitlements } from "../../src/shared/cloud/account.ts";
import type { OutputDelivery } from "../../src/shared/cloud/protocol.ts";

/** What a test wants the next voice or text request to end with. What is left out happens for real. */
export type ScriptedAnswer = {
  transcript?: string;
  content?: string;
  delivery?: OutputDelivery;
  /** Pieces to stream before the result. */
  deltas?: string[];
  /** After the stop message, or after the whole request arrived. */
  delayMs?: number;
  error?: { code: string; message: string; retryAt?: string };
  /** Cut the connection after this many events. */
  breakAfterEvents?: number;
};

type ScriptedRefusal = {
  /** A path as in "/v2/ai/audio". */
  path: string;
  status: number;
  code?: string;
  message?: string;
  retryAt?: string;
  /** What was understood before the failure. */
  transcript?: { text: string };
  /** How many requests it meets; one when left out. */
  times?: number;
};

/** The service's behaviour, for tests to change while it runs. */
export function createScript() {
  const answers: ScriptedAnswer[] = [];
  const refusals: (ScriptedRefusal & { times: number })[] = [];
  return {
    /** Accept everything and say nothing, on the socket and to uploads. */
    silent: false,
    /** Answer no request at all. */
    hangs: false,
    transport: "realtime" as "realtime" | "batch",
    uploadEncoding: "ogg_opus" as "ogg_opus" | "pcm_wav",
    sampleRateHz: 16000 as 16000 | 24000,
    sessionLifetimeMs: 15 * 60_000,
    apiTokenLifetimeMs: 60 * 60_000,
    refuseTaskChanges: false,
    /** What every cloud meeting is allowed, in place of what the account has left. */
    meetingSeconds: null as number | null,
    /** Rights that accounts have, or lack, other than by their plan. */
    entitlements: {} as Partial<Entitlements>,
    /** The plan of whoever bought one after the sign-in, which goes on to name the one before. */
    boughtTier: "",
    /** How many questions an account has each month. */
    copilotQuestions: 50,
    /** Between the pieces of an answer, which are all sent at once when it is 0. */
    pieceDelayMs: 0,
    /** Sign every socket in, and break it at the first sound. */
    breaksAtSound: false,
    clientPolicy: null as object | null,

    /** What a voice request ends with when no answer was planned; its later tries ask again. */
    answerTo: (_requestId: string): ScriptedAnswer => ({}),

    answerNext: (answer: ScriptedAnswer) => void answers.push(answer),
    refuseNext: (refusal: ScriptedRefusal) =>
      void refusals.push({ ...refusal, times: refusal.times ?? 1 }),

    takeAnswer(requestId: string): ScriptedAnswer {
      return answers.shift() ?? this.answerTo(requestId);
    },
    takeRefusal(path: string): ScriptedRefusal | null {
      const refusal = refusals.find((candidate) => candidate.path === path && candidate.times > 0);
      if (!refusal) return null;
      refusal.times -= 1;
      return refusal;
    },
  };
}

export type Script = ReturnType<typeof createScript>;
