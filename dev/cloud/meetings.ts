/*
 * Hosts cloud meetings in memory, from admission to finish or cancel. admit checks the allowance,
 * records the meeting and hands out two kinds of sealed token: a meeting token, which act demands
 * for later actions, and a speech key for each stream, which accept demands when a socket opens.
 * Both lead back to the shared meetings map through executionId. Sound goes on to
 * serveSpeechSocket, while the returned object also lets its holder look at the meetings, speak
 * into them and break their connections.
 */
import { randomUUID } from "node:crypto";
import type { IncomingMessage } from "node:http";
import type { WebSocket } from "ws";
import type {
  MeetingAction,
  MeetingActions,
  MeetingAdmission,
  MeetingAdmissionRequest,
  MeetingSpeechMessage,
  MeetingStreamGrant,
  SpeakerNamesAnswer,
} from "../../src/shared/cloud/meeting-protocol.ts";
import {
  CLOUD_HEADERS,
  CLOUD_PATHS,
  type SessionProfile,
} from "../../src/shared/cloud/protocol.ts";
import type {
  MeetingSource,
  SpeakerNamesRequest,
} from "../../src/shared/meetings/cloud-meeting.ts";
import type { MeetingCaptureMode } from "../../src/shared/settings/app-config.ts";
import type { Accounts } from "./accounts.ts";
import { serveSpeechSocket } from "./meeting-speech.ts";
import { Refusal } from "./refusal.ts";
import type { Script } from "./scripted.ts";
import { openToken, sealToken } from "./sealed-token.ts";

/** The speech service is an outside one; here it lives at the same address. */
export const SPEECH_SOCKET_PATH = "/speech";

type Call = { request: IncomingMessage; url: URL; body: Buffer };
type SpeechKey = { executionId: string; source: MeetingSource };

type HostedMeeting = {
  executionId: string;
  userId: string;
  captureMode: MeetingCaptureMode;
  state: "running" | "finished" | "cancelled";
  durationSeconds: number;
  /** Every connection that ever opened, in order. */
  sides: { source: MeetingSource; socket: WebSocket; receivedBytes: number }[];
};

export function createMeetingService(
  script: Script,
  accounts: Accounts,
  userOf: (request: IncomingMessage) => SessionProfile,
) {
  // Entries stay after a meeting ends, so that hosted can still show its state, seconds and sides.
  const meetings = new Map<string, HostedMeeting>();

  // The key itself carries the meeting and the side, so accept needs nothing else to know whose
  // sound arrives.
  const grantFor = ({ executionId }: HostedMeeting, source: MeetingSource): MeetingStreamGrant => ({
    source,
    apiKey: sealToken("speech", { executionId, source } satisfies SpeechKey),
    config: { audio_format: "pcm_s16le", sample_rate: 16000, num_channels: 1 },
  });
  // Replacing only the leading http turns http into ws and https into wss.
  const speechAddress = ({ origin }: URL) => origin.replace(/^http/, "ws") + SPEECH_SOCKET_PATH;

  function admit({ request, url, body }: Call): MeetingAdmission {
    const user = userOf(request);
    const { captureMode } = JSON.parse(body.toString()) as MeetingAdmissionRequest;
    const { usedSeconds, limitSeconds } = accounts.profileOf(user).usage.cloudMeetings;
    // A limit of 3600 seconds with 3000 used leaves 600. A missing limit counts as Infinity, while
    // a scripted 0 is kept by ?? and refuses the meeting.
    const allowedSeconds = script.meetingSeconds ?? (limitSeconds ?? Infinity) - usedSeconds;
    if (allowedSeconds <= 0) {
      throw new Refusal(403, "limit_reached", "Your plan does not include cloud meetings.");
    }
    const meeting: HostedMeeting = {
      executionId: randomUUID(),
      userId: user.userId,
      captureMode,
      state: "running",
      durationSeconds: 0,
      sides: [],
    };
    meetings.set(meeting.executionId, meeting);
    const sources: MeetingSource[] = captureMode === "both" ? ["mic", "system"] : ["mic"];
    return {
      schemaVersion: 2,
      executionId: meeting.executionId,
      meetingSessionToken: sealToken("meeting", { executionId: meeting.executionId }),
      allowedSeconds,
      websocketUrl: speechAddress(url),
      streams: sources.map((source) => grantFor(meeting, source)),
    };
  }

  // The keys are also the last part of the routes below, so an action added to MeetingAction needs
  // its entry here and gets its route from it.
  const actions: {
    [Action in MeetingAction]: (
      meeting: HostedMeeting,
      request: MeetingActions[Action]["request"],
      url: URL,
    ) => MeetingActions[Action]["answer"];
  } = {
    heartbeat: () => ({}),
    key: (meeting, { source }, url) => ({
      ...grantFor(meeting, source),
      websocketUrl: speechAddress(url),
    }),
    finish: (meeting, { durationSeconds }) => {
      // Once the state is no longer running, act refuses the meeting, so its seconds are counted
      // only once. A cancelled meeting counts none.
      Object.assign(meeting, { state: "finished", durationSeconds });
      accounts.countMeetingSeconds(meeting.userId, durationSeconds);
      return { billedSeconds: durationSeconds };
    },
    cancel: (meeting) => {
      meeting.state = "cancelled";
      return {};
    },
  };

  function act(action: MeetingAction, { request, url, body }: Call): unknown {
    const token = `${request.headers[CLOUD_HEADERS.meetingSession] ?? ""}`;
    // When openToken gives nothing, executionId becomes empty, which no meeting has; a bad token,
    // an unknown meeting and an ended one thus get the same 401.
    const { executionId = "" } = openToken<{ executionId: string }>("meeting", token) ?? {};
    const meeting = meetings.get(executionId);
    if (meeting?.state !== "running") throw new Refusal(401, "meeting_over", "It is over.");
    return actions[action](meeting, JSON.parse(body.toString()), url);
  }

  // Goes by the state of the sockets, not of the meetings. Closed connections stay listed in sides
  // and have to be left out here; without a source both sides pass.
  const openSides = (source?: MeetingSource) =>
    [...meetings.values()]
      .flatMap(({ sides }) => sides)
      .filter(({ socket }) => socket.readyState === socket.OPEN)
      .filter((side) => source === undefined || side.source === source);

  return {
    routes: {
      [`POST ${CLOUD_PATHS.meetingSession}`]: admit,
      ...Object.fromEntries(
        (Object.keys(actions) as MeetingAction[]).map((action) => [
          `POST ${CLOUD_PATHS.meetingSession}/${action}`,
          (call: Call) => act(action, call),
        ]),
      ),
      [`POST ${CLOUD_PATHS.speakerNames}`]: ({ request, body }: Call) => {
        userOf(request);
        return nameSpeakers(JSON.parse(body.toString()));
      },
    },

    accept(socket: WebSocket, request: IncomingMessage): void {
      const key = (request.headers.authorization ?? "").replace(/^Bearer /, "");
      const claims = openToken<SpeechKey>("speech", key);
      const meeting = meetings.get(claims?.executionId ?? "");
      // The socket is already open, so the refusal has to be a close code and cannot be an HTTP
      // status.
      if (!claims || !meeting) return void socket.close(4401, "The key is not valid.");
      // A reconnect adds a new side and leaves the old one, so receivedBytes counts one connection
      // and not the whole source.
      const side = { source: claims.source, socket, receivedBytes: 0 };
      meeting.sides.push(side);
      serveSpeechSocket(socket, {
        onSound: (bytes) => {
          side.receivedBytes += bytes;
        },
        endsSilently: () => script.silent,
      });
    },

    // The array is new, but the meetings in it are the live ones and go on changing.
    hosted: (): HostedMeeting[] => [...meetings.values()],
    /** Says something on one side of every running meeting. */
    say: (source: MeetingSource, message: MeetingSpeechMessage) => {
      for (const { socket } of openSides(source)) socket.send(JSON.stringify(message));
    },
    /** Breaks the connections of one side, or of both. */
    drop: (source?: MeetingSource) => {
      for (const { socket } of openSides(source)) socket.terminate();
    },
  };
}

/** Believes whoever says their name. */
function nameSpeakers({ transcriptText }: SpeakerNamesRequest): SpeakerNamesAnswer {
  // "[0:05] Speaker 1: Hi, my name is anna" gives Speaker 1 the name Anna. Label and name must
  // stand on one line; when a label is introduced twice, the later name wins.
  const introductions = transcriptText.matchAll(
    /^\[\d+:\d\d\] (.+?): .*?\bmy name is (\w)(\w*)/gim,
  );
  const names = [...introductions].map(([, label = "", initial = "", rest = ""]) => [
    label,
    initial.toUpperCase() + rest,
  ]);
  return { schemaVersion: 2, speakerNames: Object.fromEntries(names) };
}
