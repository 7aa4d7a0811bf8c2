import { getTranscriptionRoutingMode } from "../../../src/shared/engine/transcription-routing.ts";
import type { HistoryListItem } from "../../../src/shared/history/history-records.ts";
import { parseJsonSafe } from "../../../src/shared/parse-json-safe.ts";
import { fieldsOf } from "../../../src/shared/value-kinds.ts";

/** Another try runs in the cloud: not with what its speaker wants, and wanted, to be heard here only. */
export function isForThisComputerOnly(route: unknown): boolean {
  return route === "local" && getTranscriptionRoutingMode() === "local";
}

export function staysOnThisComputer({
  mode,
  windowInfoJson,
}: Pick<HistoryListItem, "mode" | "windowInfoJson">): boolean {
  const { executionMode } = fieldsOf(parseJsonSafe(windowInfoJson));
  return mode !== "copilot" && isForThisComputerOnly(executionMode);
}
