import fs from "node:fs";
import path from "node:path";

const UNREADABLE = ".unreadable-";

/** With its log, which a new database would take for its own. */
export function setHistoryAside(file: string): void {
  const kept = `${file}${UNREADABLE}${Date.now()}`;
  for (const part of ["-wal", "-shm", ""]) {
    if (fs.existsSync(file + part)) fs.renameSync(file + part, kept + part);
  }
}

/** Whoever clears the history means this, too. */
export function deleteHistorySetAside(file: string): void {
  const folder = path.dirname(file);
  const prefix = path.basename(file) + UNREADABLE;
  for (const name of fs.readdirSync(folder)) {
    if (name.startsWith(prefix)) fs.rmSync(path.join(folder, name));
  }
}
