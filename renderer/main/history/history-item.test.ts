import { expect, it } from "vitest";
import { signedOutAuthState } from "../../../src/shared/cloud/account.ts";
import { setRuntimeField } from "../../../src/shared/engine/runtime-adapter.ts";
import type { HistoryListItem } from "../../../src/shared/history/history-records.ts";
import { DEFAULT_CONFIG } from "../../../src/shared/settings/config-defaults.ts";
import { getHistoryItemCapabilities, getHistoryItemPreview } from "./history-item.ts";

it.each([
  { wanted: "local", label: "Retry in the cloud", mayLeaveComputer: true },
  { wanted: "cloud", label: "Retry from audio", mayLeaveComputer: false },
] as const)("says to whoever chose Local that another try leaves the computer", (row) => {
  const { wanted, ...retry } = row;
  const account = signedOutAuthState();
  const entitlements = { ...account.entitlements, cloudAccess: true };
  setRuntimeField("authState", { ...account, entitlements });
  const routing = { ...DEFAULT_CONFIG.routing, transcription: { mode: wanted } };
  setRuntimeField("config", { ...DEFAULT_CONFIG, routing });
  const entry = { mode: "dictation", hasAudio: true } as const;
  expect(getHistoryItemCapabilities(entry)).toMatchObject({ canRetryFromAudio: true, retry });
});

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
