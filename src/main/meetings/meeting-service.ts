import type {
  MeetingAction,
  MeetingActions,
  MeetingAdmission,
  MeetingAdmissionRequest,
  SpeakerNamesAnswer,
} from "../../shared/cloud/meeting-protocol.ts";
import { CLOUD_HEADERS, CLOUD_PATHS, CLOUD_SCHEMA_VERSION } from "../../shared/cloud/protocol.ts";
import { combineUrl } from "../../shared/cloud/service-address.ts";
import type { SpeakerNamesRequest } from "../../shared/meetings/cloud-meeting.ts";
import { parseJsonSafe } from "../../shared/parse-json-safe.ts";
import { trimmed } from "../../shared/trimmed.ts";
import { fieldsOf, isRecord } from "../../shared/value-kinds.ts";
import { electronNetFetch } from "../cloud/cloud-fetch.ts";

/** A service that accepts a request and stays silent must not hold a start or a stop for ever. */
const CALL_TIMEOUT_MS = 15_000;

export class CloudMeetingRequestError extends Error {
  readonly status: number;
  readonly code: string;
  constructor(message: string, status: number, code: string) {
    super(message);
    this.status = status;
    this.code = code;
  }
}

async function post(
  address: string,
  headers: Record<string, string>,
  body: object,
  failureText: string,
): Promise<unknown> {
  const response = await electronNetFetch(address, {
    method: "POST",
    headers: { ...headers, "Content-Type": "application/json" },
    body: JSON.stringify(body),
    signal: AbortSignal.timeout(CALL_TIMEOUT_MS),
  });
  const text = await response.text();
  const answer = fieldsOf(parseJsonSafe(text));
  if (response.ok) return answer;
  const reason = fieldsOf(answer.error);
  const said = trimmed(reason.message) || trimmed(answer.error) || text.trim();
  const code = trimmed(reason.code) || trimmed(answer.code);
  // Only the text goes on to the page, where the mark tells of a service in trouble or an old client.
  const status = response.status >= 500 ? response.status : "";
  const mark = code === "update_required" ? code : status;
  const message = said
    ? [said, mark && `(${mark})`].filter(Boolean).join(" ")
    : `${failureText} (${response.status}).`;
  throw new CloudMeetingRequestError(message, response.status, code);
}

function callMeeting(baseUrl: string, path: string, headers: Record<string, string>, body: object) {
  if (!/^https?:\/\//i.test(baseUrl.trim())) {
    throw new Error("Cloud meeting endpoint is not configured.");
  }
  return post(combineUrl(baseUrl, path), headers, body, "Cloud meeting request failed");
}

/** Everything after this goes under the token of the admission, which outlives the user's own. */
export async function admitMeeting(
  baseUrl: string,
  authHeaders: Record<string, string>,
  request: MeetingAdmissionRequest,
): Promise<MeetingAdmission> {
  const answer = await callMeeting(baseUrl, CLOUD_PATHS.meetingSession, authHeaders, request);
  const admission = answer as MeetingAdmission;
  const isValid =
    admission.schemaVersion === CLOUD_SCHEMA_VERSION &&
    trimmed(admission.meetingSessionToken) !== "" &&
    trimmed(admission.executionId) !== "";
  if (!isValid) throw new Error("Cloud meeting returned an invalid V2 session.");
  return admission;
}

export async function callMeetingAction<Action extends MeetingAction>(
  baseUrl: string,
  meetingSessionToken: string,
  action: Action,
  body: MeetingActions[Action]["request"],
): Promise<MeetingActions[Action]["answer"]> {
  const path = `${CLOUD_PATHS.meetingSession}/${action}`;
  return callMeeting(baseUrl, path, { [CLOUD_HEADERS.meetingSession]: meetingSessionToken }, body);
}

/** Who the speakers probably are, from how they are spoken to. */
export async function inferMeetingSpeakerNames(
  baseUrl: string,
  authHeaders: Record<string, string>,
  request: SpeakerNamesRequest,
): Promise<Record<string, string>> {
  const answer = (await post(
    combineUrl(baseUrl, CLOUD_PATHS.speakerNames),
    authHeaders,
    request,
    "Speaker-name request failed",
  )) as SpeakerNamesAnswer;
  if (answer.schemaVersion !== CLOUD_SCHEMA_VERSION || !isRecord(answer.speakerNames)) {
    throw new Error("Speaker-name request returned an invalid V2 response.");
  }
  return answer.speakerNames;
}
