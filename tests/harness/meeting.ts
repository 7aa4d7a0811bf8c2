import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { speak } from "../../dev/cloud/spoken.ts";
import digests from "../../dev/models/served-digests.json" with { type: "json" };
import { IDLE_STATUS, readTranscript } from "../../renderer/main/state/meeting-ui-store.ts";
import { encodePcmChunksToWavBytes } from "../../src/shared/audio/pcm-wav.ts";
import type { MeetingStatus, MeetingUiSnapshot } from "../../src/shared/engine/engine-state.ts";
import type { MeetingDetail, MeetingDraft } from "../../src/shared/history/history-records.ts";
import type { MeetingTranscriptChange } from "../../src/shared/meetings/transcript-change.ts";
import { type DictationRun, startDictation } from "./dictation.ts";
import { keepOutOfLogs } from "./private-texts.ts";
import { type SoundDesk, startSoundDesk } from "./sound-desk.ts";
import { waitFor } from "./start-shell.ts";

/** The browser raises what a microphone hears; a loud synthetic voice comes out broken. */
const ROOM_GAIN = 0.08;

export interface MeetingRun extends DictationRun {
  desk: SoundDesk;
  command(name: string, ...args: unknown[]): Promise<void>;
  /** What the panel shows. */
  view(): Promise<MeetingUiSnapshot>;
  waitForView(what: string, isThere: (view: MeetingUiSnapshot) => boolean): Promise<void>;
  /** From the press to the running clock. */
  start(): Promise<void>;
  /** From the press to the saved meeting. */
  stopAndSave(): Promise<MeetingDetail>;
  /** Speaks to the end, in the room or out of the computer. */
  say(where: "room" | "speakers", sentence: string, voice?: "slt" | "rms"): Promise<void>;
  /** As if the service had understood this from the others, whatever a recogniser would make of it. */
  understand(text: string): void;
  latestDraft(): Promise<MeetingDraft | null>;
  discardDraft(): Promise<void>;
  /** No meeting runs, no draft waits, and a cloud meeting of both sides comes next. */
  startAfresh(): Promise<void>;
}

export const isClockRunning = ({ isMeetingActive, timerText }: MeetingUiSnapshot) =>
  isMeetingActive && timerText !== "00:00";

/** How much of a sentence is in a text, from 0 to 1. */
export function shareOfWords(sentence: string, text: string): number {
  const heard = text.toLowerCase().split(/\W+/);
  const words = sentence.toLowerCase().split(/\W+/);
  return words.filter((word) => heard.includes(word)).length / words.length;
}

/** A signed-in application with a room to hear, a computer that plays, and a service that listens. */
export async function startMeetingRun(): Promise<MeetingRun> {
  const desk = await startSoundDesk();
  const folder = mkdtempSync(join(tmpdir(), "tovrin-meeting-"));
  const closeDesk = async () => {
    rmSync(folder, { recursive: true });
    await desk.stop();
  };
  let run: DictationRun;
  try {
    const env = {
      ...desk.env,
      // The digests of the local models, without which none of them counts as installed.
      TOVRIN_MODEL_DOWNLOADS: JSON.stringify({ sha256: digests }),
      STAND_IN_LOAD_MS: "5000",
    };
    run = await startDictation({ env });
  } catch (error) {
    await closeDesk();
    throw error;
  }
  const { tovrin } = run;

  async function readView(): Promise<MeetingUiSnapshot> {
    const [{ meeting = IDLE_STATUS }, transcript] = await tovrin.inPage<
      [{ meeting?: MeetingStatus }, MeetingTranscriptChange]
    >("main", "Promise.all([api.getEngineState(), api.getMeetingTranscript()])");
    return { ...meeting, ...readTranscript(transcript, meeting.identifySpeakers) };
  }
  async function waitForView(what: string, isThere: (view: MeetingUiSnapshot) => boolean) {
    let last: MeetingUiSnapshot | undefined;
    const missed = () => `${what}; the panel shows ${JSON.stringify(last)?.slice(0, 2000)}`;
    await waitFor(missed, async () => {
      last = await readView();
      return isThere(last);
    });
  }
  async function command(name: string, ...args: unknown[]) {
    const code = `api.invokeEngine(${JSON.stringify(name)}, ${JSON.stringify(args)})`;
    const answer = await tovrin.inPage<{ ok: boolean; error?: string }>("main", code);
    if (!answer.ok) throw new Error(answer.error);
  }

  const latestDraft = async () =>
    (await tovrin.inPage<{ draft: MeetingDraft | null }>("engine", "api.getLatestMeetingDraft()"))
      .draft;
  async function discardDraft() {
    const requestId = JSON.stringify((await latestDraft())?.requestId);
    await tovrin.inPage("main", `api.discardMeetingDraft(${requestId})`);
  }

  return {
    ...run,
    desk,
    command,
    view: readView,
    waitForView,
    async start() {
      await command("toggleMeeting");
      await waitForView("the running clock", isClockRunning);
    },
    async stopAndSave() {
      await command("toggleMeeting");
      await waitForView("the saved meeting", ({ statusText }) => statusText === "Saved");
      const newest = "api.listMeetings({ limit: 1 }).then(({ items }) => items[0].id)";
      const code = `${newest}.then(api.getMeetingEntry).then(({ item }) => item)`;
      return tovrin.inPage<MeetingDetail>("main", code);
    },
    async say(where, sentence, voice) {
      keepOutOfLogs(sentence);
      const samples = new Int16Array(speak(sentence, voice).pcm.slice().buffer);
      const gain = where === "room" ? ROOM_GAIN : 1;
      const spoken = samples.map((sample) => sample * gain);
      const wav = encodePcmChunksToWavBytes([new Uint8Array(spoken.buffer)]);
      const file = join(folder, `${crypto.randomUUID()}.wav`);
      writeFileSync(file, wav ?? new Uint8Array());
      await desk.play(where, file);
    },
    understand(text) {
      keepOutOfLogs(text);
      const token = { text: ` ${text}`, start_ms: 0, end_ms: 2000, speaker: "1", is_final: true };
      run.cloud.meetings.say("system", { tokens: [token] });
    },
    latestDraft,
    discardDraft,
    async startAfresh() {
      await waitForView("an end of the last change", ({ toggleDisabled }) => !toggleDisabled);
      if ((await readView()).isMeetingActive) {
        await command("toggleMeeting");
        await waitForView("its end", (view) => !view.isMeetingActive && !view.toggleDisabled);
      }
      if (await latestDraft()) await discardDraft();
      await command("setMeetingCaptureMode", "both");
      await tovrin.inPage("main", `api.saveMeetingSettings({ mode: "cloud", localModel: "" })`);
    },
    async stop() {
      try {
        await run.stop();
      } finally {
        await closeDesk();
      }
    },
  };
}
