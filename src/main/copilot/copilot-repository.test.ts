import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterEach, beforeEach, describe, expect, it } from "vitest";
import type { CopilotRepositoryCommand } from "../../shared/copilot/stored-tabs.ts";
import { CopilotRepository } from "./copilot-repository.ts";

let folder = "";
const file = () => path.join(folder, "copilot-repository.json");
const stored = () => JSON.parse(readFileSync(file(), "utf8"));

beforeEach(() => {
  folder = mkdtempSync(path.join(tmpdir(), "tovrin-tabs-"));
});
afterEach(() => rmSync(folder, { recursive: true }));

describe("CopilotRepository", () => {
  it("keeps the conversations, and nothing of what was on screen", () => {
    const repository = new CopilotRepository(file());
    expect(repository.load()).toMatchObject({ revision: 0, tabOrder: [] });
    const onScreen = { screenshots: [{ dataUrl: "data:" }], selectedText: "secret", sessionId: 5 };
    const tabsById = { constructor: { turns: ["Why?"], ...onScreen } };
    const tabs = { activeTabId: "constructor", tabOrder: ["constructor"] };
    repository.save({ version: 1, ...tabs, tabsById });
    const kept = { version: 2, revision: 1, ...tabs };
    expect(stored()).toEqual({ ...kept, tabsById: { constructor: { turns: ["Why?"] } } });
    expect(readdirSync(folder)).toEqual(["copilot-repository.json"]);

    const next = new CopilotRepository(file());
    next.load();
    expect(next.command("select", { tabId: "toString" })).toMatchObject({ ...kept, revision: 2 });
  });

  it("leaves nothing of a save that a crash cut short", () => {
    writeFileSync(`${file()}.tmp`, '{"tabsById":{"closed":{"turns":["Why?"');
    new CopilotRepository(file()).load();
    expect(readdirSync(folder)).toEqual([]);
  });

  it("reads what can be used of a file", () => {
    const tabs = { revision: 2.5, activeTabId: 7, tabOrder: [3, "a", null], tabsById: { a: 1 } };
    writeFileSync(file(), JSON.stringify(tabs));
    const read = { version: 2, revision: 0, activeTabId: "", tabOrder: ["a"], tabsById: { a: {} } };
    expect(new CopilotRepository(file()).load()).toEqual(read);
  });

  it.each(['{"tabOrder":["a"],"tabsById":{"a":{"turns', "[]"])("never writes over %s", (text) => {
    writeFileSync(file(), text);
    const repository = new CopilotRepository(file());
    repository.load();
    repository.command("new");
    expect(stored().tabOrder).toHaveLength(1);
    const kept = readdirSync(folder).filter((name) => name.includes(".unreadable-"));
    expect(kept.map((name) => readFileSync(path.join(folder, name), "utf8"))).toEqual([text]);
  });

  it.each<[CopilotRepositoryCommand, string | undefined, string[], string]>([
    ["select", "c", ["a", "b", "c"], "c"],
    ["close", undefined, ["a", "c"], "c"],
    ["close", "gone", ["a", "b", "c"], "b"],
    ["clear-others", "a", ["a"], "a"],
    ["update-context", "a", ["a", "b", "c"], "b"],
  ])("%s of %s leaves %j with %s in front", (command, tabId, tabOrder, activeTabId) => {
    const repository = new CopilotRepository(file());
    const tabsById = { a: { title: "A", phase: "idle" }, b: {}, c: {} };
    repository.save({ activeTabId: "b", tabOrder: ["a", "b", "c"], tabsById });
    const patch = { phase: "result", streaming: true };
    const next = repository.command(command, { ...(tabId ? { tabId } : {}), patch });
    expect(next).toMatchObject({ revision: 2, tabOrder, activeTabId });
    expect(Object.keys(next.tabsById)).toEqual(tabOrder);
    const phase = command === "update-context" ? "result" : "idle";
    if (next.tabsById.a) expect(next.tabsById.a).toEqual({ title: "A", phase });
  });

  it("refuses to change a tab that isn't there", () => {
    const repository = new CopilotRepository(file());
    expect(() => repository.command("submit", { tabId: "a" })).toThrow(
      "Copilot tab was not found.",
    );
    expect(readdirSync(folder)).toEqual([]);
  });
});
