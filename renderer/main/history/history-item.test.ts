import { expect, it } from "vitest";
import type { HistoryListItem } from "../../../src/shared/history/history-records.ts";
import { getHistoryItemPreview } from "./history-item.ts";

const item = (mode: HistoryListItem["mode"], finalText: string, errorMessage = "") => ({
  mode,
  finalText,
  errorMessage,
});

it.each([
  [
    item("copilot", "### Two things\n\n- **Boots**, `yellow`\n1. a_b_c"),
    "Two things\nBoots, yellow\na_b_c",
  ],
  [
    item("copilot-chat", "Run this:\n```sh\nls -l\n```\nIt lists them."),
    "Run this:\nls -l\nIt lists them.",
  ],
  [item("dictation", "- **as I said it**"), "- **as I said it**"],
  [item("dictation", "", "No voice detected."), "No voice detected."],
  [item("dictation", ""), "(empty)"],
])("shows %j in a list as %j", (request, shown) => {
  expect(getHistoryItemPreview(request)).toBe(shown);
});
