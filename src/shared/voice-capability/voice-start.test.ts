/*
 * Runs the start planner on a snapshot in which nothing stands in the way, with a few fields
 * changed per case. The table covers the blockers, their order and the chosen route; the second
 * test covers malformed input and altered plans. Each plan from the table also goes through the
 * guard for ready plans, so that planner and guard can't drift apart unnoticed.
 */
import { expect, it } from "vitest";
import {
  isReadyVoiceStartPlan,
  planVoiceStart,
  type VoiceCapabilitySnapshot,
  type VoiceStartRequest,
} from "./voice-start.ts";

type Changes = {
  [Group in keyof VoiceCapabilitySnapshot]?: Partial<VoiceCapabilitySnapshot[Group]>;
};

/**
 * Each group of changes is spread behind its defaults, so one named field is replaced and its
 * neighbours stay. The microphone is "unsupported" by default, which shows in each ready case that
 * this state doesn't block.
 */
function snapshotWith(changes: Changes): VoiceCapabilitySnapshot {
  return {
    revision: 1,
    updatedAtMs: 1,
    auth: {
      authenticated: true,
      cloudAccess: true,
      copilotAccess: true,
      meetingAccess: true,
      meetingCloudAccess: true,
      ...changes.auth,
    },
    routes: { transcription: "cloud", meeting: "cloud", ...changes.routes },
    models: { transcription: "ready", cleanup: "ready", meeting: "ready", ...changes.models },
    permissions: {
      microphone: "unsupported",
      accessibility: "granted",
      inputMonitoring: "granted",
      ...changes.permissions,
    },
  };
}

const dictation: VoiceStartRequest = {
  feature: "dictation",
  intent: "rewrite",
  presentation: "paste-only",
  routePolicy: "configured",
};
/**
 * Takes over "paste-only" from the dictation request, the one presentation that a meeting may
 * have.
 */
const meeting: VoiceStartRequest = { ...dictation, feature: "meeting", intent: "transcribe" };
const copilot: VoiceStartRequest = { ...dictation, feature: "copilot", intent: "ask" };
const local = { transcription: "local", meeting: "local" } as const;

// A ready outcome is written as its route, a blocked one as code and action. Several rows carry
// two faults at once to fix which is told first: with accessibility denied and input monitoring
// unknown, the answer is to retry, not to ask for a permission.
it.each<[outcome: string, request: VoiceStartRequest, changes: Changes]>([
  ["cloud", dictation, {}],
  ["local", dictation, { routes: local }],
  ["settings-required open-settings", { ...dictation, intent: "ask" }, {}],
  // What is wrong with the request is said before anything about the account.
  [
    "settings-required open-settings",
    { ...meeting, presentation: "panel-only" },
    { auth: { authenticated: false } },
  ],
  ["sign-in-required sign-in", copilot, { auth: { authenticated: false, copilotAccess: false } }],
  ["feature-not-entitled open-settings", copilot, { auth: { copilotAccess: false } }],
  ["feature-not-entitled open-settings", meeting, { auth: { meetingAccess: false } }],
  [
    "cloud-not-entitled open-settings",
    { ...copilot, routePolicy: "cloud-required" },
    { auth: { cloudAccess: false }, routes: local },
  ],
  ["cloud", meeting, { auth: { cloudAccess: false } }],
  ["cloud-not-entitled open-settings", meeting, { auth: { meetingCloudAccess: false } }],
  ["capability-unknown retry", dictation, { permissions: { microphone: "unknown" } }],
  [
    "microphone-permission request-permission",
    dictation,
    { permissions: { microphone: "denied" } },
  ],
  [
    "capability-unknown retry",
    dictation,
    { permissions: { accessibility: "denied", inputMonitoring: "unknown" } },
  ],
  [
    "accessibility-permission request-permission",
    dictation,
    { permissions: { accessibility: "denied", inputMonitoring: "denied" } },
  ],
  [
    "input-monitoring-permission request-permission",
    dictation,
    { permissions: { inputMonitoring: "denied" } },
  ],
  // Models matter on the local route only, and the one for speech comes first.
  ["cloud", dictation, { models: { transcription: "missing" } }],
  [
    "transcription-model download-model",
    meeting,
    { routes: local, models: { transcription: "failed", meeting: "unknown" } },
  ],
  ["cleanup-model retry", dictation, { routes: local, models: { cleanup: "downloading" } }],
  ["capability-unknown retry", dictation, { routes: local, models: { cleanup: "unknown" } }],
  ["meeting-model download-model", meeting, { routes: local, models: { meeting: "missing" } }],
  ["local", copilot, { routes: local, models: { cleanup: "missing", meeting: "missing" } }],
])("answers %s", (outcome, request, changes) => {
  const plan = planVoiceStart(snapshotWith(changes), request);
  expect(plan.ready ? plan.route : `${plan.blocker.code} ${plan.blocker.action}`).toBe(outcome);
  // Holds for blocked plans too: the guard must turn them down.
  expect(isReadyVoiceStartPlan(plan)).toBe(plan.ready);
});

it("refuses what other pages may send by mistake", () => {
  // The last snapshot gets `auth` back, so that its revision of 1.5 is the only fault left.
  const { auth, ...withoutAuth } = snapshotWith({});
  for (const snapshot of [null, withoutAuth, { ...withoutAuth, auth, revision: 1.5 }]) {
    expect(planVoiceStart(snapshot, dictation)).toMatchObject({
      blocker: { code: "capability-unknown", message: "Voice capability is unavailable." },
    });
  }
  // A list with one valid word would turn into "ask" as a string, but only real strings count.
  expect(planVoiceStart(snapshotWith({}), { ...dictation, intent: ["ask"] })).toMatchObject({
    blocker: { message: "Choose a valid voice mode in Settings." },
  });

  const plan = planVoiceStart(snapshotWith({}), dictation);
  expect(plan).toMatchObject({ captureMode: "microphone" });
  // The first and the last change use known words in a forbidden combination: dictation with
  // "ask", and a meeting with "rewrite". "camera" is no known word at all.
  for (const wrong of [{ intent: "ask" }, { captureMode: "camera" }, { feature: "meeting" }]) {
    expect(isReadyVoiceStartPlan({ ...plan, ...wrong })).toBe(false);
  }
});
