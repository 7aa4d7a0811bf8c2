import fs from "node:fs";
import path from "node:path";

const UNREADABLE = ".unreadable-";
/** SQLite's codes for a damaged file, and for one that is no database. */
const UNREADABLE_CODES: readonly number[] = [11, 26];

export function isUnreadable(error: unknown): boolean {
  const { errcode } = error as { errcode?: unknown };
  // Above the lowest byte an error says in which way the file is damaged.
  return typeof errcode === "number" && UNREADABLE_CODES.includes(errcode & 0xff);
}

/** With its log, which a new database would take for its own. */
export function setHistoryAside(file: string): void {
  console.error("The history is damaged and begins anew.");
  const kept = `${file}${UNREADABLE}${Date.now()}`;
  for (const part of ["-wal", "-shm", ""]) {
    if (fs.existsSync(file + part)) fs.renameSync(file + part, kept + part);
  }
}

export function findHistorySetAside(file: string, beforeMs = Infinity): string[] {
  const folder = path.dirname(file);
  const prefix = path.basename(file) + UNREADABLE;
  return fs
    .readdirSync(folder)
    .filter((name) => name.startsWith(prefix) && parseInt(name.slice(prefix.length), 10) < beforeMs)
    .map((name) => path.join(folder, name));
}

/** Whoever clears the requests means these, too. Nobody can pick the meetings out of the file. */
export function deleteHistorySetAside(file: string, beforeMs?: number): void {
  for (const kept of findHistorySetAside(file, beforeMs)) fs.rmSync(kept);
}
