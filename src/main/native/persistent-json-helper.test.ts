import { chmodSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterAll, afterEach, expect, it, vi } from "vitest";
import { PersistentJsonHelper } from "./persistent-json-helper.ts";

const folder = mkdtempSync(path.join(tmpdir(), "json-helper-"));
const program = path.join(folder, "helper");
// Misbehaves in the way that the command names.
writeFileSync(
  program,
  `#!${process.execPath}
const say = (record) => process.stdout.write(JSON.stringify(record) + "\\r\\n");
require("node:readline").createInterface({ input: process.stdin }).on("line", (line) => {
  const { id, command, text } = JSON.parse(line);
  if (command === "echo") {
    const bytes = Buffer.from(JSON.stringify({ id, text }) + "\\n");
    process.stdout.write(bytes.subarray(0, -6));
    setTimeout(() => process.stdout.write(bytes.subarray(-6)), 20);
  }
  if (command === "overlong") process.stdout.write("x".repeat(5 * 1024 * 1024));
  if (command === "rubbish") process.stdout.write("rubbish\\n");
  if (command === "late") setTimeout(() => say({ id }), 400);
  if (command === "exit") process.exit(3);
  if (command === "refuse") say({ id, type: "error" });
});
`,
);
chmodSync(program, 0o755);

const logger = { debug: () => {}, info: () => {}, warn: () => {} };
const helpers: PersistentJsonHelper[] = [];

function createHelper(): PersistentJsonHelper {
  const helper = new PersistentJsonHelper({ name: "test", binaryPath: program, logger });
  helpers.push(helper);
  return helper;
}

afterEach(() => {
  for (const helper of helpers.splice(0)) helper.stop();
});
afterAll(() => rmSync(folder, { recursive: true }));

it.each([
  ["overlong", 5000, "test response line exceeded limit."],
  ["rubbish", 5000, "test returned invalid JSON."],
  ["late", 250, "test timed out for 'late'."],
  ["exit", 5000, "test stopped."],
])("costs one request when the program answers with: %s", async (command, timeoutMs, message) => {
  const helper = createHelper();
  // The first answer also waits for the program to start.
  await helper.request("echo", {}, { timeoutMs: 5000 });
  await expect(helper.request(command, {}, { timeoutMs })).rejects.toThrow(message);
  await expect(helper.request("echo")).rejects.toThrow("test is not running.");

  expect(helper.state).toBe("failed");
  await vi.waitUntil(() => helper.start());
  const answer = await helper.request("echo", { text: "größer 🙂" }, { timeoutMs: 5000 });
  expect(answer.text).toBe("größer 🙂");
});

it("keeps running after a refusal, and refuses what it could not send", async () => {
  const helper = createHelper();
  await expect(helper.request("refuse", {}, { timeoutMs: 5000 })).rejects.toThrow(
    "test helper failed.",
  );
  const { proc } = helper;
  await expect(helper.request("echo", { text: "x".repeat(4 * 1024 * 1024) })).rejects.toThrow(
    "test request exceeds line limit.",
  );
  const open = Array.from({ length: 128 }, () => helper.request("silence").catch(String));
  await expect(helper.request("echo")).rejects.toThrow("test has too many pending requests.");
  expect(helper.proc).toBe(proc);

  await helper.stopForReuseAndWait();
  expect(new Set(await Promise.all(open))).toEqual(new Set(["Error: test stopped."]));
  await expect(
    helper.request("echo", { text: "again" }, { timeoutMs: 5000 }),
  ).resolves.toMatchObject({ text: "again" });
});

it("starts again at once after a failure or a stop for good when it is told to", async () => {
  const helper = createHelper();
  await helper.request("rubbish").catch(() => {});
  expect([helper.start(), helper.restart(), helper.state]).toEqual([false, true, "running"]);
  helper.stop();
  expect([helper.start(), helper.state, helper.restart()]).toEqual([false, "stopped", true]);
  await expect(helper.request("echo", {}, { timeoutMs: 5000 })).resolves.toBeDefined();
});
