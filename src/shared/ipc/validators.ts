/*
 * Decides whether the arguments of a message have a shape and size that may pass. Small field
 * tests are combined by `one`, `optional` and the record builders into validators that take the
 * whole argument list, so a wrong number of arguments fails just as a wrong value does. The record
 * builders other than `socketRecord` first walk the value against a set of limits and then test
 * its named fields. No state is kept between calls, and a refusal is a plain `false` without a
 * reason.
 */
import {
  isPanelLlmDelta,
  isPanelLlmResult,
  isPanelSessionMessage,
} from "../copilot/panel-payloads.ts";
import { type FieldTest, isFlag, isWhole, orNull } from "../field-tests.ts";
import { isHistoryEntryPayload } from "../history/history-entry-payload.ts";
import { isRequestId } from "../history/recording-sound.ts";
import { isIndicatorState } from "../overlay/overlay-session.ts";
import { isFiniteNumber, isRecord } from "../value-kinds.ts";
import {
  DEFAULT_VALUE_LIMITS,
  type IpcValueLimits,
  isBoundedBinary,
  isBoundedValue,
  MEETING_DEBUG_AUDIO_VALUE_LIMITS,
  RICH_MEDIA_VALUE_LIMITS,
  TRANSCRIPT_VALUE_LIMITS,
} from "./value-limits.ts";

/** Answers whether the arguments of a message may pass. Never throws, changes nothing. */
export type ArgumentsValidator = (args: readonly unknown[]) => boolean;

/**
 * Binds `boundedArgs` alone; the other validators fix their own count.
 */
const MAX_ARGUMENTS = 3;
const MAX_OVERLAY_SIDE = 8192;
const MAX_OPUS_CHUNK_BYTES = 65_536;
/**
 * A WebSocket control frame holds 125 bytes, and the close code takes two of them.
 */
const MAX_CLOSE_REASON_BYTES = 123;
const MAX_PANEL_TABS = 64;
const MAX_TAB_ID_LENGTH = 256;

export const overlayActionTypes = Object.freeze([
  "start_transcription",
  "stop",
  "cancel",
  "toggle_improve",
  "toggle_screenshot",
  "open_chat",
  "switch_mode",
  "toast_hover",
  "toast_click",
  "toast_copy_details",
  "toast_dismiss",
  "idle_hover",
] as const);

export const overlayInputHealthEvents = Object.freeze([
  "action-missing-down-recovered",
  "duplicate-action-suppressed",
  "drag-completed",
  "drag-missing-down-recovered",
  "resize-completed",
  "resize-missing-down-recovered",
] as const);

/**
 * Empty text passes; `isFilledText` is for fields that need content.
 */
export function isBoundedText(value: unknown): value is string {
  return typeof value === "string" && value.length <= DEFAULT_VALUE_LIMITS.maxStringLength;
}

/**
 * `isRecord` is needed beside the walk, which by itself would also accept a bare number or text.
 */
export function isBoundedRecord(value: unknown): value is Record<string, unknown> {
  return isRecord(value) && isBoundedValue(value);
}

/**
 * The 0 is the depth of the record itself, so values down to depth 12 pass.
 */
export function isRichMediaBoundedRecord(value: unknown): value is Record<string, unknown> {
  return isRecord(value) && isBoundedValue(value, 0, RICH_MEDIA_VALUE_LIMITS);
}

/**
 * `Number.isInteger` converts nothing: 0 and 3 pass, while 1.5, -1, NaN and the text "3" fail.
 */
const isCount: FieldTest = (value) => Number.isInteger(value) && (value as number) >= 0;
const isFilledText: FieldTest = (value) => isBoundedText(value) && value.length > 0;
const isTextOf =
  (min: number, max: number): FieldTest =>
  (value) =>
    typeof value === "string" && value.length >= min && value.length <= max;
/**
 * The cast only satisfies the compiler. `includes` compares without conversion, so a value that is
 * no string matches nothing.
 */
const isOneOf =
  (values: readonly string[]): FieldTest =>
  (value) =>
    values.includes(value as string);
const isDeliverableText = isTextOf(0, RICH_MEDIA_VALUE_LIMITS.maxStringLength);
const isSide: FieldTest = (value) =>
  isFiniteNumber(value) && value > 0 && value <= MAX_OVERLAY_SIDE;
/**
 * Unlike a side, an offset may be zero or negative: -8192 passes, -8193 fails.
 */
const isOffset: FieldTest = (value) => isFiniteNumber(value) && Math.abs(value) <= MAX_OVERLAY_SIDE;
/**
 * Null is not absence and goes on to `test`. In a record that is walked first, leave an absent
 * field out altogether: `isBoundedValue` refuses a key whose value is undefined before this test
 * is reached.
 */
const orAbsent =
  (test: FieldTest): FieldTest =>
  (value) =>
    value === undefined || test(value);

/**
 * Says nothing of missing names, so an empty record passes.
 */
function hasOnly(record: Record<string, unknown>, names: readonly string[]): boolean {
  return Object.keys(record).every((name) => names.includes(name));
}

/**
 * The count is exact: `[value, undefined]` has two arguments and fails.
 */
const one =
  (test: FieldTest): ArgumentsValidator =>
  (args) =>
    args.length === 1 && test(args[0]);

/**
 * An undefined that is passed explicitly counts as an argument and must pass `test`; only an empty
 * list skips it.
 */
const optional =
  (test: FieldTest): ArgumentsValidator =>
  (args) =>
    args.length === 0 || (args.length === 1 && test(args[0]));

/** One record within the default limits whose named fields pass; other fields are free. */
const recordWith = (fields: Record<string, FieldTest>): ArgumentsValidator =>
  one((value) => isBoundedRecord(value) && isWhole(fields)(value));

/** The same, with no field beside the named ones. */
const recordOfOnly = (fields: Record<string, FieldTest>): ArgumentsValidator =>
  one(
    (value) =>
      isBoundedRecord(value) && hasOnly(value, Object.keys(fields)) && isWhole(fields)(value),
  );

/**
 * `limits` replace the default ones for everything in the record, but a field test keeps the
 * bounds of its own. A larger field therefore needs the larger limits in both places.
 */
const recordWithin = (
  limits: IpcValueLimits,
  fields: Record<string, FieldTest> = {},
): ArgumentsValidator => one((value) => isBoundedValue(value, 0, limits) && isWhole(fields)(value));

export const noArgs: ArgumentsValidator = (args) => args.length === 0;
export const optionalRecord = optional(isBoundedRecord);
export const optionalText = optional(isBoundedText);
export const requiredRecord = one(isBoundedRecord);
export const requiredText = one(isBoundedText);
/**
 * A missing argument is read as undefined, so `[]` and `[undefined]` both pass, which `optional`
 * would not allow.
 */
export const optionalBoolean: ArgumentsValidator = ([value, ...more]) =>
  orAbsent(isFlag)(value) && more.length === 0;
/**
 * What follows the model is judged as an argument list of its own: `["m"]` and `["m", true]` pass,
 * `["m", true, true]` fails.
 */
export const isModelDownloadRequest: ArgumentsValidator = ([modelId, ...again]) =>
  isBoundedText(modelId) && optionalBoolean(again);
/** A text that goes where the user writes: what history can keep can also be delivered. */
export const isTextToDeliver = one(isDeliverableText);
/**
 * The text may have the rich media length, while the options must fit the default limits.
 */
export const isPasteTextRequest: ArgumentsValidator = ([text, options, ...more]) =>
  isDeliverableText(text) && orAbsent(isBoundedRecord)(options) && more.length === 0;
export const requiredNumber = one(isFiniteNumber);
export const requiredBoolean = one(isFlag);

/**
 * Looks at size and kind of value only. Every argument starts again at depth 0 with the full
 * limits, so the bounds hold for one argument and not for their sum.
 */
export const boundedArgs: ArgumentsValidator = (args) => {
  if (args.length > MAX_ARGUMENTS) return false;
  // Walks by index because `every` would skip a hole. A hole reads as undefined, which is refused,
  // as is an undefined argument.
  for (let index = 0; index < args.length; index += 1) {
    if (!isBoundedValue(args[index])) return false;
  }
  return true;
};

export const isRichMediaRecordRequest = recordWithin(RICH_MEDIA_VALUE_LIMITS);
/**
 * The transcript limits allow 100,000 items in a list, where the rich media limits stop at 1024.
 */
export const isEngineStateRecord = recordWithin(TRANSCRIPT_VALUE_LIMITS);
export const isMeetingEntryRequest = recordWithin(TRANSCRIPT_VALUE_LIMITS);

/** What is new in a transcript says where it goes: without that, the rest of it would be wrong. */
const newUtterances = { keptCount: isCount, utterances: Array.isArray };
/**
 * The walk bounds the items of `utterances`; the field test adds only that it is a list.
 */
export const isMeetingDraftExtension = recordWithin(TRANSCRIPT_VALUE_LIMITS, {
  requestId: isFilledText,
  ...newUtterances,
});
/**
 * `gaps` is not named here, so it may come along as long as it fits the limits.
 */
export const isTranscriptChange = recordWithin(TRANSCRIPT_VALUE_LIMITS, {
  ...newUtterances,
  provisionalUtterances: Array.isArray,
});

/**
 * Only `name` is required; what else a command carries is merely bounded.
 */
export const isEngineCommandRecord = recordWithin(RICH_MEDIA_VALUE_LIMITS, { name: isBoundedText });

/**
 * The walk comes first, so `isHistoryEntryPayload` sees only entries of bounded size.
 */
const isHistoryEntry: FieldTest = (value) =>
  isRichMediaBoundedRecord(value) && isHistoryEntryPayload(value);

export const isHistoryEntryRequest = one(isHistoryEntry);

export const isHistoryUpdateRequest: ArgumentsValidator = (args) =>
  args.length === 2 && isFiniteNumber(args[0]) && isHistoryEntry(args[1]);

/**
 * Flat values only: a nested list or record fails, and so does a text of 65 characters.
 */
const isAnalyticsValue: FieldTest = (value) =>
  isFlag(value) || isFiniteNumber(value) || isTextOf(0, 64)(value);

const isAnalyticsProperties: FieldTest = (value) => {
  if (!isRecord(value)) return false;
  const values = Object.values(value);
  return values.length <= 16 && values.every(isAnalyticsValue);
};

/**
 * The `typeof` test must stand before the pattern: `test` turns its argument into text, so null
 * would match as "null". Letters in lower case and underscores pass, as in "app_started"; digits,
 * capitals and hyphens do not.
 */
export const isAnalyticsTrackRequest: ArgumentsValidator = (args) =>
  (args.length === 1 || (args.length === 2 && isAnalyticsProperties(args[1]))) &&
  typeof args[0] === "string" &&
  /^[a-z_]{1,64}$/.test(args[0]);

export const isExecutionSessionRequest = recordWith({
  task: isTextOf(1, 64),
  requestId: orAbsent(isBoundedText),
  traceId: orAbsent(isBoundedText),
  forceTransport: orAbsent(isBoundedText),
});

const isHeaders: FieldTest = (value) =>
  isBoundedRecord(value) && Object.values(value).every(isBoundedText);

/**
 * One test for each `kind` of body, run after `isCloudFetchBody` has walked the record. That walk
 * holds a plain list of bytes to 1024 items, while a byte block or view may have 32 MiB. Each form
 * entry is walked once more from depth 0.
 */
const cloudFetchBodyFields: Record<string, (body: Record<string, unknown>) => boolean> = {
  text: (body) => isBoundedText(body.value),
  binary: (body) =>
    isBoundedBinary(body.bytes, RICH_MEDIA_VALUE_LIMITS) && orAbsent(isBoundedText)(body.mimeType),
  "form-data": (body) =>
    Array.isArray(body.entries) &&
    body.entries.length <= DEFAULT_VALUE_LIMITS.maxArrayLength &&
    body.entries.every(isRichMediaBoundedRecord),
};

export function isCloudFetchBody(value: unknown): boolean {
  if (!isRichMediaBoundedRecord(value) || typeof value.kind !== "string") return false;
  const kind = value.kind;
  // Without `Object.hasOwn`, a kind such as "constructor" would find the function inherited from
  // `Object.prototype`, whose truthy result would let the body pass.
  return Object.hasOwn(cloudFetchBodyFields, kind) && !!cloudFetchBodyFields[kind]?.(value);
}

/**
 * Only the body makes use of the rich media limits; `url`, `method` and the headers keep the
 * default ones. The body may be absent or null.
 */
export const isCloudFetchRequest = recordWithin(RICH_MEDIA_VALUE_LIMITS, {
  requestId: orAbsent(isTextOf(0, 128)),
  url: isBoundedText,
  method: orAbsent(isBoundedText),
  headers: orAbsent(isHeaders),
  body: orAbsent(orNull(isCloudFetchBody)),
});

/**
 * `isBoundedBinary` also accepts a plain list of bytes, which has no `byteLength`. Ruling lists
 * out first is what makes the cast hold.
 */
const isOpusChunk: FieldTest = (value) =>
  !Array.isArray(value) &&
  isBoundedBinary(value) &&
  (value as ArrayBufferView).byteLength <= MAX_OPUS_CHUNK_BYTES;

/**
 * A message with nothing but `sessionId` passes, since rate and audio may both be absent.
 */
export const isCloudOpusRequest = recordWith({
  sessionId: (value) => typeof value === "string" && /^[A-Za-z0-9._:-]{1,128}$/.test(value),
  sampleRate: (value) => value === undefined || value === 16_000 || value === 24_000,
  audio: orAbsent(isOpusChunk),
});

/**
 * Unlike in `isCloudOpusRequest`, rate and audio must both be there.
 */
export const isRecordingSound = recordWith({
  requestId: isRequestId,
  sampleRate: (value) => value === 16_000 || value === 24_000,
  audio: isOpusChunk,
});

/**
 * The two fields are tested apart from each other, so all eight pairs pass.
 */
export const isActivityRequest = recordWith({
  kind: isOneOf(["requests", "meetings"]),
  operation: isOneOf(["list", "get", "delete", "clear"]),
});

export const isIndicatorStateRequest = one(
  (value) => isBoundedRecord(value) && isIndicatorState(value),
);

export const isOverlayWaveformLevelRequest = recordWith({
  level: (value) => isFiniteNumber(value) && value >= 0 && value <= 1,
});

/**
 * Only `type` is required, and the optional fields are not tied to it: `hovered` may come with any
 * action.
 */
export const isOverlayActionRequest = recordWith({
  type: isOneOf(overlayActionTypes),
  mode: orAbsent(isBoundedText),
  targetMode: orAbsent(isBoundedText),
  triggeredAtMs: orAbsent(isFiniteNumber),
  actionId: orAbsent(isFilledText),
  hovered: orAbsent(isFlag),
});

/**
 * Refuses the whole record when it has a field that is not named here, whereas
 * `isOverlayActionRequest` lets such fields through.
 */
export const isOverlayInputHealthRequest = recordOfOnly({
  event: isOneOf(overlayInputHealthEvents),
  action: orAbsent(isBoundedText),
  mode: orAbsent(isBoundedText),
  reason: orAbsent(isBoundedText),
  success: orAbsent(isFlag),
});

export const isOverlayPositionRequest = recordWith({ x: isFiniteNumber, y: isFiniteNumber });

export const isOverlaySizeRequest = recordWith({
  size: isWhole({ width: isSide, height: isSide }),
});

export const isOverlayPaintRequest = recordWith({ generation: isCount, sequence: isCount });

/**
 * The corner may lie at negative offsets, but a side of zero fails, so an empty region cannot be
 * sent.
 */
export const isOverlayInteractionRegionRequest = recordOfOnly({
  x: isOffset,
  y: isOffset,
  width: isSide,
  height: isSide,
  capturing: orAbsent(isFlag),
});

export const isOverlayPreviewPresentationRequest = recordWith({
  mode: isOneOf(["compact", "full"]),
});

export const isOverlayPreviewContentHeightRequest = recordWith({
  sequence: isCount,
  height: isSide,
});

/**
 * Every id in `tabOrder` must be a non-empty key of `tabsById`, so a reader can look each one up.
 * `activeTabId` may be empty and is not looked up here. `Object.hasOwn` keeps an inherited name
 * such as "toString" from counting as a tab.
 */
export const isCopilotPanelTabsSnapshotRequest = one((value) => {
  if (!isRichMediaBoundedRecord(value)) return false;
  const { version, activeTabId, tabOrder, tabsById } = value;
  return (
    version === 1 &&
    isTextOf(0, MAX_TAB_ID_LENGTH)(activeTabId) &&
    Array.isArray(tabOrder) &&
    tabOrder.length <= MAX_PANEL_TABS &&
    isRecord(tabsById) &&
    Object.keys(tabsById).length <= MAX_PANEL_TABS &&
    tabOrder.every((id) => isTextOf(1, MAX_TAB_ID_LENGTH)(id) && Object.hasOwn(tabsById, id))
  );
});

/**
 * The walk comes first, so `test` runs only on records of bounded size and depth.
 */
const richRecord = (test: FieldTest) =>
  one((value) => isRichMediaBoundedRecord(value) && test(value));
export const isPanelSessionRequest = richRecord(isPanelSessionMessage);
export const isPanelLlmDeltaRequest = richRecord(isPanelLlmDelta);
export const isPanelLlmResultRequest = richRecord(isPanelLlmResult);

export const isCopilotBatchStreamCancelRequest = recordWith({ operationId: isTextOf(1, 128) });

const isCaptureMode = isOneOf(["both", "microphone"]);

export const isCloudMeetingStartRequest = recordWith({
  captureMode: isCaptureMode,
  traceId: orAbsent(isBoundedText),
});

/**
 * Either side alone is enough, but an empty record fails, which `hasOnly` would let through. The
 * arrow around `isBoundedBinary` keeps `every` from handing it the index as `limits`.
 */
export const isCloudMeetingAudioRequest = one(
  (value) =>
    isBoundedRecord(value) &&
    hasOnly(value, ["mic", "system"]) &&
    Object.keys(value).length > 0 &&
    Object.values(value).every((audio) => isBoundedBinary(audio)),
);

export const isCaptureModeRequest = recordWith({ captureMode: isCaptureMode });
export const isMeetingIdentifySpeakersRequest = recordWith({ identifySpeakers: isFlag });

export const isMeetingDebugAudioRequest = recordWithin(MEETING_DEBUG_AUDIO_VALUE_LIMITS, {
  // The limits are named again because `isBoundedBinary` would otherwise apply its default of 4
  // MiB to a buffer that the walk has let through.
  wavBuffer: (value) => isBoundedBinary(value, MEETING_DEBUG_AUDIO_VALUE_LIMITS),
  startedAtMs: isFiniteNumber,
});

export const isRealtimeAsrStartRequest = recordWith({
  sessionId: isFilledText,
  model: orAbsent(isFilledText),
  sessionType: orAbsent((value) => value === "meeting"),
  identifySpeakers: orAbsent(isFlag),
});

export const isLocalRealtimeAsrAudioRequest = recordWith({
  sessionId: isFilledText,
  sequence: isCount,
  audio: (value) => isBoundedBinary(value),
});

export const isRealtimeAsrStopRequest = recordWith({ sessionId: isFilledText, sequence: isCount });
export const isRealtimeAsrSessionRequest = recordWith({ sessionId: isFilledText });

// The socket requests carry up to 32 MiB of audio and are checked field by field, not walked.
const socketRecord = (fields: Record<string, FieldTest>): ArgumentsValidator =>
  one((value) => isRecord(value) && hasOnly(value, Object.keys(fields)) && isWhole(fields)(value));

export const isRealtimeSocketOpenRequest = socketRecord({
  socketId: isFilledText,
  url: isFilledText,
});

/**
 * Without a walk, a plain list of bytes is not held to 1024 items here; its bound is
 * `maxBinaryBytes`. Empty text passes.
 */
export const isRealtimeSocketSendRequest = socketRecord({
  socketId: isFilledText,
  data: (value) =>
    isTextOf(0, RICH_MEDIA_VALUE_LIMITS.maxStringLength)(value) ||
    isBoundedBinary(value, RICH_MEDIA_VALUE_LIMITS),
});

const utf8 = new TextEncoder();

/**
 * The limit counts UTF-8 bytes: 100 times "é" has length 100 but takes 200 bytes and fails. The
 * length is tested first to spare encoding a long text; this refuses nothing extra, since UTF-8
 * never needs fewer bytes than the string has code units.
 */
export const isRealtimeSocketCloseRequest = socketRecord({
  socketId: isFilledText,
  code: orAbsent(Number.isInteger),
  reason: orAbsent(
    (value) =>
      typeof value === "string" &&
      value.length <= MAX_CLOSE_REASON_BYTES &&
      utf8.encode(value).length <= MAX_CLOSE_REASON_BYTES,
  ),
});
