import { getTranscriptionRoutingMode } from "../engine/transcription-routing.ts";
import { parseJsonSafe } from "../parse-json-safe.ts";
import { fieldsOf } from "../value-kinds.ts";
import type { HistoryListItem } from "./history-records.ts";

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
