import { randomUUID } from "node:crypto";
import { mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from "node:fs";
import path from "node:path";
import type {
  CopilotRepositoryRequest,
  CopilotRepositorySnapshot,
  StoredCopilotTab,
} from "../../shared/copilot/stored-tabs.ts";
import { fieldsOf, isRecord } from "../../shared/value-kinds.ts";

/** What a tab holds only while it is open, and what its user has on screen. */
const NEVER_STORED = new Set([
  "screenshotDataUrl",
  "screenshots",
  "selectedText",
  "contextPicker",
  "streaming",
  "sessionId",
]);

function scrubTransientTab(tab: unknown): StoredCopilotTab {
  const kept = Object.entries(fieldsOf(tab)).filter(([key]) => !NEVER_STORED.has(key));
  return structuredClone(Object.fromEntries(kept));
}

type TabsLike = { tabOrder: unknown[]; tabsById: unknown } & Record<string, unknown>;

function holdsTabs(value: unknown): value is TabsLike {
  return isRecord(value) && Array.isArray(value.tabOrder) && Boolean(value.tabsById);
}

function toSnapshot(tabs: TabsLike, revision: number): CopilotRepositorySnapshot {
  return {
    version: 2,
    revision,
    activeTabId: typeof tabs.activeTabId === "string" ? tabs.activeTabId : "",
    tabOrder: tabs.tabOrder.filter((id) => typeof id === "string"),
    tabsById: Object.fromEntries(
      Object.entries(fieldsOf(tabs.tabsById)).map(([id, tab]) => [id, scrubTransientTab(tab)]),
    ),
  };
}

/** The copilot panel's tabs, in a file that outlives the application. */
export class CopilotRepository {
  readonly #file: string;
  readonly #temporaryFile: string;
  #snapshot: CopilotRepositorySnapshot = {
    version: 2,
    revision: 0,
    activeTabId: "",
    tabOrder: [],
    tabsById: {},
  };
  /** There is a file that nobody could make sense of; it may still hold somebody's conversations. */
  #isFileUnreadable = false;

  constructor(file: string) {
    this.#file = file;
    this.#temporaryFile = `${file}.tmp`;
  }

  load(): CopilotRepositorySnapshot {
    try {
      // Left by a crash in the middle of saving: it would keep chats that were closed since.
      rmSync(this.#temporaryFile, { force: true });
    } catch {
      // Somebody else reads it just now. The next save takes it away.
    }
    try {
      const stored: unknown = JSON.parse(readFileSync(this.#file, "utf8"));
      this.#isFileUnreadable = !holdsTabs(stored);
      if (holdsTabs(stored)) {
        const { revision } = stored;
        this.#snapshot = toSnapshot(stored, Number.isInteger(revision) ? Number(revision) : 0);
      }
    } catch (error) {
      this.#isFileUnreadable = (error as NodeJS.ErrnoException).code !== "ENOENT";
    }
    return structuredClone(this.#snapshot);
  }

  /** Whoever reads the file finds the old tabs or the new ones, never half of them. */
  persist(): void {
    mkdirSync(path.dirname(this.#file), { recursive: true });
    if (this.#isFileUnreadable) {
      renameSync(this.#file, `${this.#file}.unreadable-${Date.now()}`);
      this.#isFileUnreadable = false;
    }
    try {
      writeFileSync(this.#temporaryFile, JSON.stringify(this.#snapshot, null, 2), { flush: true });
      renameSync(this.#temporaryFile, this.#file);
    } catch (error) {
      rmSync(this.#temporaryFile, { force: true });
      throw error;
    }
  }

  save(tabs: unknown): CopilotRepositorySnapshot {
    if (!holdsTabs(tabs)) throw new Error("Invalid Copilot repository snapshot.");
    this.#snapshot = toSnapshot(tabs, this.#snapshot.revision + 1);
    this.persist();
    return structuredClone(this.#snapshot);
  }

  command(
    type: CopilotRepositoryRequest["command"],
    payload: Partial<CopilotRepositoryRequest> = {},
  ): CopilotRepositorySnapshot {
    if (type === "hydrate") return this.load();
    const next = structuredClone(this.#snapshot);
    const tabId = typeof payload.tabId === "string" ? payload.tabId : next.activeTabId;
    const tab = Object.hasOwn(next.tabsById, tabId) ? next.tabsById[tabId] : undefined;
    switch (type) {
      case "new": {
        const id = randomUUID();
        next.tabOrder.push(id);
        next.tabsById[id] = payload.tab ?? { id, turns: [], phase: "idle" };
        next.activeTabId = id;
        break;
      }
      case "select":
        if (tab) next.activeTabId = tabId;
        break;
      case "close":
        if (!tab) break;
        delete next.tabsById[tabId];
        next.tabOrder = next.tabOrder.filter((id) => id !== tabId);
        next.activeTabId = next.tabOrder.at(-1) ?? "";
        break;
      case "clear-others":
        if (!tab) break;
        next.tabsById = { [tabId]: tab };
        next.tabOrder = [tabId];
        next.activeTabId = tabId;
        break;
      default:
        if (!tab) throw new Error("Copilot tab was not found.");
        next.tabsById[tabId] = { ...tab, ...payload.patch };
    }
    return this.save(next);
  }
}
