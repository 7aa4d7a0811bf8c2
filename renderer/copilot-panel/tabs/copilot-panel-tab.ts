import type {
  CopilotChatOrigin,
  CopilotHistorySeed,
  CopilotTransport,
  CopilotTurn,
  PanelScreenshot,
  SelectedTextSeed,
} from "../../../src/shared/copilot/panel-messages.ts";
import { RICH_MEDIA_VALUE_LIMITS } from "../../../src/shared/ipc/value-limits.ts";
import type { ActiveWindowInfo } from "../../../src/shared/native/active-window-info.ts";
import { isSameData } from "./is-same-data.ts";

/** What went with a question besides its words, for the line below it. */
export type CopilotContextSummary = {
  screenshots: { label: string; type: PanelScreenshot["type"]; capturedAtMs: number }[];
  selectedText: { sourceLabel: string; capturedAtMs: number } | null;
};

export type QuestionTurn = {
  role: "user";
  text: string;
  /** Only there when something went with the question. */
  contextSummary?: CopilotContextSummary;
};
export type AnswerTurn = Extract<CopilotTurn, { role: "assistant" }>;
export type ConversationTurn = QuestionTurn | AnswerTurn;

/** What may leave the page: a longer list is refused, and with one such chat no chat would be saved. */
export const keepNewest = (turns: readonly ConversationTurn[]): ConversationTurn[] =>
  turns.slice(-RICH_MEDIA_VALUE_LIMITS.maxArrayLength);

export type CapturedScreenshot = PanelScreenshot & { capturedAtMs: number };

/** What one conversation consists of. The store holds the open tab's fields at its top level too. */
export type TabFields = {
  /** The panel session that the controller knows this tab by; 0 for a stored chat. */
  sessionId: number;
  phase: "loading" | "review" | "result";
  origin: CopilotChatOrigin;
  transcriptRaw: string;
  /** The first question while it is being written. */
  transcriptInput: string;
  followupInput: string;
  windowInfo: ActiveWindowInfo | null;
  selectedTextContext: SelectedTextSeed | null;
  /** Removed by the user: the same text from the same window doesn't come back by itself. */
  suppressedSelectedTextContext: SelectedTextSeed | null;
  /** A new number has the window in front looked at afresh. */
  selectedTextRefreshToken: number;
  screenshots: CapturedScreenshot[];
  /** What the session brought; "Reset" returns to it. */
  defaultScreenshots: CapturedScreenshot[];
  availableScreenshotSources: PanelScreenshot[];
  /** The listed source that shows the window in front. */
  activeSourceSuggestionId: string;
  sourceCaptureErrorSourceId: string;
  sourceCaptureErrorMessage: string;
  /** Grows whenever the picker opens or closes; verdicts of an older number are dropped. */
  pickerValidationSessionId: number;
  sourceValidationById: Record<string, "valid" | "invalid">;
  /** What the history will say of a question that began outside the panel. */
  historySeed: CopilotHistorySeed | null;
  conversationHistory: ConversationTurn[];
  isSubmitting: boolean;
  sourceRefreshInFlight: boolean;
  screenshotCaptureInFlight: boolean;
  screenshotRefreshSourceIds: string[];
  screenshotRefreshErrorBySourceId: Record<string, string>;
  transport: CopilotTransport;
  streamState: "idle" | "streaming";
};

export type CopilotPanelTab = TabFields & {
  tabId: string;
  title: string;
  createdAt: number;
  updatedAt: number;
  /** An answer came while another tab was open. */
  unread: boolean;
};

export const EMPTY_TAB_FIELDS: Readonly<TabFields> = Object.freeze({
  sessionId: 0,
  phase: "loading",
  origin: "hotkey",
  transcriptRaw: "",
  transcriptInput: "",
  followupInput: "",
  windowInfo: null,
  selectedTextContext: null,
  suppressedSelectedTextContext: null,
  selectedTextRefreshToken: 0,
  screenshots: [],
  defaultScreenshots: [],
  availableScreenshotSources: [],
  activeSourceSuggestionId: "",
  sourceCaptureErrorSourceId: "",
  sourceCaptureErrorMessage: "",
  pickerValidationSessionId: 0,
  sourceValidationById: {},
  historySeed: null,
  conversationHistory: [],
  isSubmitting: false,
  sourceRefreshInFlight: false,
  screenshotCaptureInFlight: false,
  screenshotRefreshSourceIds: [],
  screenshotRefreshErrorBySourceId: {},
  transport: "request",
  streamState: "idle",
});

export const TAB_FIELD_NAMES = Object.keys(EMPTY_TAB_FIELDS) as (keyof TabFields)[];

export const UNTITLED = "New chat";
const MAX_TITLE_LENGTH = 44;

export function createTab(
  tabId: string,
  createdAt: number,
  fields: Partial<TabFields> = {},
): CopilotPanelTab {
  return {
    ...EMPTY_TAB_FIELDS,
    ...fields,
    tabId,
    title: UNTITLED,
    createdAt,
    updatedAt: createdAt,
    unread: false,
  };
}

const textOf = (turn: ConversationTurn): string =>
  turn.role === "user" ? turn.text : turn.content;

/** Called with every piece of an answer, so it reads no further than the first text. */
export function deriveTabTitle(
  tab: Pick<TabFields, "transcriptInput" | "transcriptRaw" | "conversationHistory">,
): string {
  const text =
    [tab.transcriptInput, tab.transcriptRaw].find((input) => input.trim()) ??
    tab.conversationHistory.map(textOf).find((said) => said.trim());
  if (!text) return UNTITLED;
  const title = text.trim().replace(/\s+/g, " ");
  return title.length > MAX_TITLE_LENGTH ? `${title.slice(0, MAX_TITLE_LENGTH - 1)}...` : title;
}

const CONVERSATION_FIELDS = [
  "phase",
  "transcriptRaw",
  "transcriptInput",
  "followupInput",
  "conversationHistory",
  "isSubmitting",
] as const satisfies (keyof TabFields)[];

/** The other fields keep step with the windows beside the panel, all day long: that is no news. */
export const isSameConversation = (one: TabFields, other: TabFields): boolean =>
  CONVERSATION_FIELDS.every((name) => one[name] === other[name]);

/** The same tab when nothing changes. */
export function changeTab(
  tab: CopilotPanelTab,
  changes: Partial<TabFields & Pick<CopilotPanelTab, "unread">>,
): CopilotPanelTab {
  if (isSameData(tab, { ...tab, ...changes })) return tab;
  const changed = { ...tab, ...changes };
  const updatedAt = isSameConversation(tab, changed) ? tab.updatedAt : Date.now();
  return { ...changed, updatedAt, title: deriveTabTitle(changed) };
}

const hasText = (tab: CopilotPanelTab): boolean =>
  [tab.transcriptRaw, tab.transcriptInput, tab.followupInput].some((text) => text.trim() !== "");

export function hasContent(tab: CopilotPanelTab): boolean {
  return (
    tab.sessionId !== 0 ||
    tab.phase !== "loading" ||
    hasText(tab) ||
    tab.conversationHistory.length > 0
  );
}

/** Nothing was ever in it. */
export function isBlankTab(tab: CopilotPanelTab): boolean {
  return (
    !hasContent(tab) &&
    tab.selectedTextContext === null &&
    tab.screenshots.length === 0 &&
    tab.defaultScreenshots.length === 0 &&
    tab.streamState === "idle"
  );
}

/** A question was opened, and nothing typed or asked yet. */
export function isReusableBlankTab(tab: CopilotPanelTab): boolean {
  return (
    tab.phase === "review" &&
    tab.transcriptInput.trim() === "" &&
    tab.followupInput.trim() === "" &&
    tab.conversationHistory.length === 0 &&
    !tab.isSubmitting &&
    tab.streamState === "idle"
  );
}

/** Nobody said, typed or added anything here: it gives way to the next conversation. */
export function isUnusedTab(tab: CopilotPanelTab): boolean {
  const hasAddedPictures =
    tab.screenshotCaptureInFlight || tab.screenshots.length > tab.defaultScreenshots.length;
  return isBlankTab(tab) || (isReusableBlankTab(tab) && !hasAddedPictures);
}
