/**
 * Everything that product analytics may see: short labels, switches and numbers. Nothing that
 * people say, read or name is on this list, and nothing that is not on it leaves the computer.
 */

type Value = string | number | boolean;
type Clean = (value: unknown) => Value | undefined;

interface CleanEvent {
  event: string;
  properties: Record<string, Value>;
}

/**
 * Allows 1 to 64 characters without spaces, so "1.2.3" passes, while a sentence or an email
 * address does not.
 */
const TOKEN_PATTERN = /^[A-Za-z0-9._:+-]{1,64}$/;

const isToken = (value: unknown): value is string =>
  typeof value === "string" && TOKEN_PATTERN.test(value);
/**
 * Number.isFinite converts nothing: "5", NaN and Infinity are all turned down.
 */
const isNumber = (value: unknown): value is number => Number.isFinite(value);

const boolean: Clean = (value) => (typeof value === "boolean" ? value : undefined);
const token: Clean = (value) => (isToken(value) ? value : undefined);
/**
 * Rounds, then clamps instead of rejecting: with the range 0 to 86400, 12.6 becomes 13, -3 becomes
 * 0 and 90000 becomes 86400.
 */
const number =
  (min: number, max: number): Clean =>
  (value) =>
    isNumber(value) ? Math.min(max, Math.max(min, Math.round(value))) : undefined;
/**
 * The comparison is strict, so a value that is not a string matches nothing, which is what makes
 * the casts hold.
 */
const oneOf =
  (...values: string[]): Clean =>
  (value) =>
    values.includes(value as string) ? (value as string) : undefined;
/**
 * Numbers keep two decimals, so 0.126 becomes 0.13. The ?? matters: with || a setting switched to
 * false would go on to token and be lost.
 */
const settingValue: Clean = (value) =>
  isNumber(value) ? Math.round(value * 100) / 100 : (boolean(value) ?? token(value));

const mode = oneOf("dictate", "copilot", "copilot_chat");
const engine = oneOf("cloud", "local", "unknown");
const trigger = oneOf("hotkey", "pill", "panel", "tray", "app", "other");
const seconds = number(0, 86_400);
const method = oneOf("browser");
const step = oneOf("intro", "dictation", "copilot", "personalization");

/**
 * Maps each event name to the properties it may carry and the check for each. An empty object
 * allows the event but no properties; a property has to be added here before it can be sent.
 */
const CONTROLLER_EVENTS: Record<string, Record<string, Clean>> = {
  "Application Opened": { from_background: boolean },
  "Application Installed": { version: token },
  "Application Updated": { version: token, previous_version: token },
  dictation_active_day: {},
  sign_in_started: {},
  signed_in: { method },
  sign_in_failed: { method, reason: token },
  signed_out: {},
  recording_started: {
    mode,
    clean_up: boolean,
    trigger,
    latched: boolean,
    screenshot: boolean,
    selected_text: boolean,
  },
  recording_finished: {
    mode,
    clean_up: boolean,
    trigger,
    engine,
    transport: token,
    seconds,
    warning: boolean,
  },
  recording_canceled: { mode, trigger, seconds },
  recording_too_short: { mode, trigger },
  nothing_heard: { mode, trigger, seconds },
  recording_failed: { mode, trigger, engine, reason: token, seconds },
  result_delivered: { outcome: oneOf("pasted", "clipboard_fallback", "typed", "failed") },
  meeting_started: {},
  meeting_finished: { seconds },
  update_required: {},
  update_downloaded: { version: token },
  update_failed: { kind: oneOf("verify", "metadata", "download", "install") },
  update_install_started: { version: token },
  setting_changed: { setting: token, value: settingValue },
};

/**
 * The only events a page may report; the controller may use these names as well.
 */
const PAGE_EVENTS: Record<string, Record<string, Clean>> = {
  tab_viewed: { tab: token, section: token },
  onboarding_step_viewed: { step, replay: boolean },
  onboarding_step_skipped: { step },
  onboarding_paused: {
    step: oneOf("intro", "dictation", "copilot", "personalization", "done"),
  },
  onboarding_completed: { replay: boolean },
  onboarding_replayed: {},
  signed_out_screen_viewed: {},
};

function definitionOf(name: unknown, fromRenderer: boolean): Record<string, Clean> | undefined {
  if (typeof name !== "string") return undefined;
  // Object.hasOwn keeps names such as "constructor" from finding something inherited from
  // Object.prototype.
  if (Object.hasOwn(PAGE_EVENTS, name)) return PAGE_EVENTS[name];
  return !fromRenderer && Object.hasOwn(CONTROLLER_EVENTS, name)
    ? CONTROLLER_EVENTS[name]
    : undefined;
}

/** The event with only what it may carry; null when it is not on the list. */
export function sanitizeAnalyticsEvent(
  name: unknown,
  properties: unknown,
  { fromRenderer = false } = {},
): CleanEvent | null {
  const definition = definitionOf(name, fromRenderer);
  if (!definition) return null;
  // Anything but a plain set of properties counts as empty, so the event is still recorded, just
  // without details.
  const given =
    typeof properties === "object" && properties !== null && !Array.isArray(properties)
      ? (properties as Record<string, unknown>)
      : {};
  const kept: Record<string, Value> = {};
  // Walks the definition and not the input, so unlisted properties are never copied. For
  // recording_canceled, { mode: "dictate", seconds: 12.6, note: "x" } comes out as { mode:
  // "dictate", seconds: 13 }.
  for (const [property, clean] of Object.entries(definition)) {
    const value = clean(given[property]);
    // A value that fails its check costs only that property, not the event.
    if (value !== undefined) kept[property] = value;
  }
  return { event: name as string, properties: kept };
}
