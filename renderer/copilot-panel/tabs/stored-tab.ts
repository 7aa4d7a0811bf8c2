/*
 * Turns the open tabs into a plain snapshot for saving, and builds tabs again from a snapshot of
 * unknown shape. Both ways strip what belongs to the running page, so a restored chat has
 * `sessionId` 0 and is idle. Saving marks a half-written answer first, since stripping clears the
 * `isSubmitting` flag that tells of it. Loading checks field by field and turn by turn, lets
 * defaults fill the gaps, and moves an unanswered last question back into an input.
 */
import { normalizeCopilotOutputType } from "../../../src/shared/copilot/panel-vocabulary.ts";
import type {
  CopilotPanelTabsSnapshot,
  StoredCopilotTab,
} from "../../../src/shared/copilot/stored-tabs.ts";
import { fieldsOf, isFiniteNumber, isRecord } from "../../../src/shared/value-kinds.ts";
import {
  type ConversationTurn,
  type CopilotContextSummary,
  type CopilotPanelTab,
  createTab,
  EMPTY_TAB_FIELDS,
  isBlankTab,
  keepNewest,
  TAB_FIELD_NAMES,
  type TabFields,
} from "./copilot-panel-tab.ts";
import { createTabId, MAX_TABS, type OpenTabs, tabsInOrder } from "./open-tabs.ts";

/** Ends with the page, or must never reach a file: pictures, selected text, sound. */
const NEVER_STORED = [
  "sessionId",
  "isSubmitting",
  "sourceRefreshInFlight",
  "screenshotCaptureInFlight",
  "screenshotRefreshSourceIds",
  "screenshotRefreshErrorBySourceId",
  "streamState",
  "screenshots",
  "defaultScreenshots",
  "availableScreenshotSources",
  "selectedTextContext",
  "suppressedSelectedTextContext",
  "selectedTextRefreshToken",
] as const satisfies (keyof TabFields)[];

const RESET_FIELDS: Partial<TabFields> = Object.fromEntries(
  NEVER_STORED.map((name) => [name, EMPTY_TAB_FIELDS[name]]),
);

/**
 * `RESET_FIELDS` has to be spread after `tab` to win over its values.
 */
function withoutWhatEnds<Tab extends TabFields>(tab: Tab): Tab {
  const { historySeed } = tab;
  return {
    ...tab,
    ...RESET_FIELDS,
    conversationHistory: keepNewest(tab.conversationHistory),
    historySeed: historySeed && { ...historySeed, screenshotDataUrl: null, audio: null },
  };
}

/** For the case that the page ends first; the complete answer is saved without it. */
const CUT_OFF: ConversationTurn = {
  role: "assistant",
  outputType: "display",
  content: "",
  errorMessage: "This answer was cut off. Ask for the rest.",
};

function withBreakNotice<Tab extends TabFields>(tab: Tab): Tab {
  const { conversationHistory: turns, isSubmitting } = tab;
  // A last turn of the user gets no notice: `withOpenQuestionInInput` takes that one up on
  // loading. The notice goes into a new array, so the tab on screen doesn't show it.
  const isCutOff = isSubmitting && turns.at(-1)?.role === "assistant";
  return isCutOff ? { ...tab, conversationHistory: [...turns, CUT_OFF] } : tab;
}

function isSummary(value: unknown): value is CopilotContextSummary {
  const { screenshots } = fieldsOf(value);
  return Array.isArray(screenshots) && screenshots.every(isRecord);
}

/** Nothing for what is no turn. */
function readTurn(value: unknown): ConversationTurn[] {
  // Answers a list for `flatMap`, so a damaged turn drops out alone. A question whose summary
  // doesn't fit stays, without the summary.
  const { role, text, contextSummary, content, outputType, errorMessage } = fieldsOf(value);
  if (role === "user" && typeof text === "string") {
    return [{ role, text, ...(isSummary(contextSummary) ? { contextSummary } : {}) }];
  }
  if (role !== "assistant" || typeof content !== "string") return [];
  return [
    {
      role,
      outputType: normalizeCopilotOutputType(outputType),
      content,
      errorMessage: typeof errorMessage === "string" ? errorMessage : null,
    },
  ];
}

/** A file may have been damaged or edited; what doesn't fit would break the views. */
function fits(name: keyof TabFields, value: unknown): boolean {
  // The default serves as a sample of the type. Refusing "loading" as a phase loses nothing, as
  // `createTab` fills in that very value.
  const empty = EMPTY_TAB_FIELDS[name];
  if (name === "phase") return value === "review" || value === "result";
  if (Array.isArray(empty)) return Array.isArray(value);
  return typeof empty === "object" ? isRecord(value) : typeof value === typeof empty;
}

/** A question that was on its way when the application ended is asked again, or not, by its user. */
function withOpenQuestionInInput<Tab extends TabFields>(tab: Tab): Tab {
  const open = tab.conversationHistory.at(-1);
  if (open?.role !== "user") return tab;
  const conversationHistory = tab.conversationHistory.slice(0, -1);
  // Turns Q1, A1, Q2 become Q1, A1, with Q2 in `followupInput`. Q1 alone leaves an empty history,
  // so the phase is "review" and Q1 goes to `transcriptInput`, together with any follow-up typed.
  const isFirst = conversationHistory.length === 0;
  // Behind it stands what was typed while its answer was awaited.
  const text = [open.text, tab.followupInput].filter((part) => part.trim()).join("\n\n");
  return {
    ...tab,
    conversationHistory,
    phase: isFirst ? "review" : "result",
    followupInput: isFirst ? "" : text,
    ...(isFirst && { transcriptInput: text }),
  };
}

/** Null for what is no conversation. */
function restorePersistedTab(stored: unknown): CopilotPanelTab | null {
  if (!isRecord(stored)) return null;
  const { tabId, title, createdAt, updatedAt, unread } = stored;
  const known: Partial<TabFields> = Object.fromEntries(
    TAB_FIELD_NAMES.filter((name) => fits(name, stored[name])).map((name) => [name, stored[name]]),
  );
  // `fits` saw only that this is an array; its entries are checked here, before later steps read
  // their roles and texts.
  known.conversationHistory = (known.conversationHistory ?? []).flatMap(readTurn);
  const now = Date.now();
  const created = createTab(typeof tabId === "string" && tabId ? tabId : createTabId(), now, known);
  const tab: CopilotPanelTab = {
    ...withOpenQuestionInInput(withoutWhatEnds(created)),
    title: typeof title === "string" && title ? title : created.title,
    createdAt: isFiniteNumber(createdAt) ? createdAt : now,
    updatedAt: isFiniteNumber(updatedAt) ? updatedAt : now,
    unread: unread === true,
  };
  // Judged after the stripping: a tab still in "loading" that held nothing but pictures is blank
  // by now.
  return isBlankTab(tab) ? null : tab;
}

/** The usable ones of stored tabs, in their order. */
export function restorePersistedTabs(snapshot: unknown): CopilotPanelTab[] {
  const { tabOrder, tabsById } = fieldsOf(snapshot);
  const restored = new Map<string, CopilotPanelTab>();
  for (const id of Array.isArray(tabOrder) ? tabOrder : []) {
    // Only usable tabs count towards the limit, so damaged entries take no chat's place.
    if (restored.size === MAX_TABS) break;
    const tab = restorePersistedTab(fieldsOf(tabsById)[String(id)]);
    // Of two chats with the same id the first stays. The id is the chat's own, not the one it was
    // listed under.
    if (tab && !restored.has(tab.tabId)) restored.set(tab.tabId, tab);
  }
  return [...restored.values()];
}

export function toTabsSnapshot(open: OpenTabs): CopilotPanelTabsSnapshot {
  const tabs = tabsInOrder(open).filter((tab) => !isBlankTab(tab));
  const tabOrder = tabs.map(({ tabId }) => tabId);
  const tabsById: Record<string, StoredCopilotTab> = Object.fromEntries(
    tabs.map((tab) => [tab.tabId, withoutWhatEnds(withBreakNotice(tab))]),
  );
  // A blank open tab was filtered out above; the first saved tab is named instead, or "" when none
  // was saved.
  const isKept = tabOrder.includes(open.activeTabId);
  return {
    version: 1,
    activeTabId: isKept ? open.activeTabId : (tabOrder[0] ?? ""),
    tabOrder,
    tabsById,
  };
}
