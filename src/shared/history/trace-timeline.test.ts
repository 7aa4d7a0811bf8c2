import { expect, it } from "vitest";
import type { TraceDetail } from "./trace-detail.ts";
import {
  buildSnapshotFromTrace,
  buildTraceTimeline,
  formatDuration,
  formatStageName,
  type LiveTraceRun,
} from "./trace-timeline.ts";

const START_MS = Date.UTC(2026, 0, 1);

function stage(name: string, fromMs: number, toMs: number): TraceDetail {
  return {
    name,
    startedAt: new Date(START_MS + fromMs).toISOString(),
    completedAt: new Date(START_MS + toMs).toISOString(),
    durationMs: 99_999,
  };
}

function run(traceDetails: TraceDetail[], status: LiveTraceRun["status"] = "success") {
  return {
    requestId: "r-1",
    mode: "dictation",
    status,
    startedAtMs: START_MS,
    completedAtMs: START_MS + 6200,
    triggerSource: "hotkey",
    triggerHotkey: "Ctrl+Win",
    triggerEvent: "down",
    traceDetails,
  } satisfies LiveTraceRun;
}

it("shows where the time went, without the time that the user spoke", () => {
  const snapshot = buildSnapshotFromTrace(
    run([
      stage("recording_capture", 200, 5200),
      stage("recording_capture", 1000, 2000),
      stage("trigger_to_record_start", 0, 200),
      stage("audio_blob_build", 5200, 5300),
      stage("desktop_cloud_fetch_attempt_1", 5300, 5900),
      stage("desktop_cloud_auth_preflight", 5250, 5400),
      stage("desktop_cloud_response_body_read", 5400, 5500),
      stage("cf_realtime_admission", 5400, 5800),
      stage("desktop_cloud_transport_error", 5900, 6200),
    ]),
  );
  expect(snapshot.metaText).toBe(
    "req=r-1 | mode=dictation | status=success | source=hotkey, hotkey=Ctrl+Win | processing_total(excl_recording)=1.20s",
  );
  expect(snapshot.totalDurationMs).toBe(1200);
  expect(snapshot.ticks.map(({ label }) => label)).toEqual([
    "0ms",
    "300ms",
    "600ms",
    "900ms",
    "1.20s",
  ]);
  const bars = snapshot.milestones.map(({ key, state, offsetPct, widthPct }) =>
    [key, state, Math.round(offsetPct * 12), Math.round(widthPct * 12)].join(" "),
  );
  expect(bars).toEqual([
    "hotkey_pressed done 0 200",
    "recording_started pending 200 12",
    "recording_stopped_prepare_send done 200 100",
    "request_sent done 250 650",
    "cloudflare_responded done 400 400",
    "output_delivered done 900 300",
  ]);
  // The third stage fits behind the first: touching is no overlap.
  expect(snapshot.milestones[3]?.rows).toEqual([
    { label: "Desktop Cloud Auth Preflight", durationText: "150ms" },
    { label: "Desktop Cloud Fetch Attempt 1 (parallel 2)", durationText: "600ms" },
    { label: "Desktop Cloud Response Body Read", durationText: "100ms" },
  ]);
});

it("leaves out what was done before the press, such as a session that was fetched ahead", () => {
  const { milestones, totalDurationMs } = buildSnapshotFromTrace(
    run([
      stage("execution_session_create", -19_000, -18_800),
      stage("websocket_authenticated", -300, 150),
      stage("trigger_to_record_start", 0, 100),
      stage("recording_capture", 200, 5200),
      stage("output_paste", 5200, 5250),
    ]),
  );
  const started = milestones.find(({ key }) => key === "recording_started");
  expect(started).toMatchObject({
    durationText: "150ms",
    rows: [{ label: "Websocket Authenticated", durationText: "150ms" }],
  });
  expect(totalDurationMs).toBe(250);
});

it("tells the time of the request, of the recording and of the text apart", () => {
  const { milestones } = buildSnapshotFromTrace(
    run([
      stage("websocket_authenticated", 100, 400),
      stage("recording_capture", 200, 5200),
      stage("dictation_cloud_pipeline", 5200, 5800),
      stage("desktop_cloud_fetch_attempt_1", 5200, 5750),
      stage("output_paste", 5800, 5850),
    ]),
  );
  const times = milestones.map(({ state, durationText }) => state === "done" && durationText);
  expect(times).toEqual([false, "100ms", false, "550ms", false, "100ms"]);
});

it("says how far a failed request came", () => {
  const { milestones } = buildTraceTimeline({
    startedAtMs: START_MS,
    status: "error",
    detailTimings: [stage("audio_blob_build", 0, 100), stage(" ", 0, 1)],
  });
  expect(milestones.map(({ state }) => state)).toEqual([
    "not_reached",
    "not_reached",
    "done",
    "not_reached",
    "not_reached",
    "not_reached",
    "failed",
  ]);
});

it("has a message while there is nothing to draw", () => {
  expect(buildSnapshotFromTrace(null).message).toBe("No trace yet.");
  const waiting = { ...run([], "running"), completedAtMs: START_MS };
  expect(buildSnapshotFromTrace(waiting)).toMatchObject({
    message: "Tracing in progress...",
    ticks: [],
  });
});

it("writes durations and stage names for people", () => {
  const durations = [0, 999.6, 1000, 1234, -1, "5"].map(formatDuration);
  expect(durations).toEqual(["0ms", "1000ms", "1.00s", "1.23s", "n/a", "n/a"]);
  expect(["cf__queue--wait", " "].map(formatStageName)).toEqual(["Cf Queue Wait", "Unknown Stage"]);
});
