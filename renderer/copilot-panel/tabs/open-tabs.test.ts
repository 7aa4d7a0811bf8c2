import { describe, expect, it } from "vitest";
import { type CapturedScreenshot, createTab, type TabFields } from "./copilot-panel-tab.ts";
import {
  findReusableBlankTab,
  type OpenTabs,
  openTabsOf,
  withActiveTab,
  withoutTab,
  withSessionTab,
  withSessionTabBehind,
  withStoredTabs,
} from "./open-tabs.ts";

const FIELDS: Record<string, Partial<TabFields>> = {
  _: {},
  "?": { phase: "review", sessionId: 3 },
};

/**
 * One letter per tab, "_" for a blank one, "?" for a question that is still to be written; the open
 * tab stands in brackets.
 */
function tabs(row: string): OpenTabs {
  const ids = row.replace(/[[\]]/g, "").split("");
  const open = ids.map((id) => createTab(id, 1, FIELDS[id] ?? { transcriptRaw: id }));
  return openTabsOf(open, /\[(.)\]/.exec(row)?.[1] ?? "");
}

/** The same way back; a tab made meanwhile is "+". */
function row({ activeTabId, tabOrder, tabsById }: OpenTabs): string {
  expect(Object.keys(tabsById).toSorted()).toEqual(tabOrder.toSorted());
  const letter = (id: string) => (id.startsWith("tab-") ? "+" : id);
  return tabOrder.map((id) => (id === activeTabId ? `[${letter(id)}]` : letter(id))).join("");
}

it.each([
  ["a[b]", "ab[+]"],
  // The fourth takes the open tab's place, which moves to the head of the history.
  ["a[b]c", "a[+]cb"],
  ["a[b]cde", "a[+]cbde"],
  ["abcd[e]", "[+]bcade"],
  ["a[b]cdefghij", "a[+]cbdefghi"],
  // An open blank tab is used up, at the third place at the latest; others go.
  ["a[_]b", "a[_]b"],
  ["abcd[_]", "ab[_]cd"],
  ["_[a]b", "ab[+]"],
  // So are questions that nobody has written a word of.
  ["a[?]b", "a[?]b"],
  ["?[a]b", "ab[+]"],
])("a new session turns %s into %s", (before, after) => {
  const open = withSessionTab(tabs(before), 7, 5);
  expect(row(open)).toBe(after);
  expect(open.tabsById[open.activeTabId]?.sessionId).toBe(7);
});

it.each([
  ["[a]", "[a]+"],
  ["a[b]", "a[b]+"],
  // It is never hidden in the history: nobody would see that it is there.
  ["a[b]cd", "a[b]+cd"],
  ["ab[c]d", "a+[c]bd"],
])("a new session behind the open tab turns %s into %s", (before, after) => {
  expect(row(withSessionTabBehind(tabs(before), 7, 5))).toBe(after);
});

it.each([
  ["[a]bcd", "c", "ab[c]d"],
  ["a[b]cde", "e", "a[e]cbd"],
  ["abc[d]e", "e", "abcd[e]"],
  ["[a]b", "x", "[a]b"],
])("in %s a press on %s gives %s", (before, pressed, after) => {
  expect(row(withActiveTab(tabs(before), pressed))).toBe(after);
});

it.each([
  ["a[b]c", "b", "a[c]"],
  ["ab[c]", "c", "a[b]"],
  ["a[b]c", "a", "[b]c"],
  ["[a]", "a", "[+]"],
])("closing in %s the tab %s leaves %s", (before, closed, after) => {
  expect(row(withoutTab(tabs(before), closed, 5))).toBe(after);
});

describe("stored chats", () => {
  const stored = ["x", "y", "a"].map((id) => createTab(id, 1, { transcriptRaw: "old" }));
  const untouched = openTabsOf([createTab("tab-0", 0)], "tab-0");

  it("take the place of the untouched first tab", () => {
    expect(row(withStoredTabs(untouched, stored, "y"))).toBe("x[y]a");
    expect(row(withStoredTabs(untouched, stored, "gone"))).toBe("[x]ya");
    expect(row(withStoredTabs(untouched, [], ""))).toBe("[+]");
  });

  it("follow a session that was there before them, also one that took the id of a chat", () => {
    const open = withStoredTabs(tabs("[a]"), stored, "y");
    expect(row(open)).toBe("[a]xy+");
    const said = open.tabOrder.map((id) => open.tabsById[id]?.transcriptRaw);
    expect(said).toEqual(["a", "old", "old", "old"]);
  });
});

it("leaves a question alone to which somebody has added a picture", () => {
  const screenshots = [{ sourceId: "window:7:0" } as CapturedScreenshot];
  const question = createTab("q", 1, { phase: "review", sessionId: 3, screenshots });
  expect(row(withSessionTab(openTabsOf([question], "q"), 7, 5))).toBe("q[+]");
});

it("offers an opened question without a word in it for the next one", () => {
  const question = createTab("q", 1, { phase: "review", sessionId: 3 });
  const asked = { ...question, tabId: "r", isSubmitting: true };
  expect(findReusableBlankTab(openTabsOf([asked, question], "r"))).toBe("q");
  expect(findReusableBlankTab(openTabsOf([asked], "r"))).toBe("");
});
