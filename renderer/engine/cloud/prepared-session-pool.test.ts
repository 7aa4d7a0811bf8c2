import { beforeEach, describe, expect, it, vi } from "vitest";
import { createPreparedVoiceSessionPool } from "./prepared-session-pool.ts";

const MINUTE_MS = 60_000;
const START_MS = Date.parse("2026-01-01T08:00:00Z");

function createPool(validityMs: number | null = 10 * MINUTE_MS) {
  let requests = 0;
  const createExecutionSession = vi.fn(async (_request: { task: string; traceId: string }) =>
    validityMs === null ? {} : { expiresAt: new Date(Date.now() + validityMs).toISOString() },
  );
  const warn = vi.spyOn(console, "warn").mockReturnValue();
  const pool = createPreparedVoiceSessionPool({
    createExecutionSession,
    createRequestId: () => `request-${++requests}`,
  });
  return { pool, createExecutionSession, warn };
}

const settle = () => vi.advanceTimersByTimeAsync(0);

describe("prepared voice session pool", () => {
  beforeEach(() => {
    vi.useFakeTimers({ now: START_MS });
    return () => vi.useRealTimers();
  });

  it.each([
    { what: "ten minutes", validityMs: 10 * MINUTE_MS, renewedAfterMs: 5 * MINUTE_MS },
    { what: "two minutes", validityMs: 2 * MINUTE_MS, renewedAfterMs: 30_000 },
  ])("renews a session of $what", async ({ validityMs, renewedAfterMs }) => {
    const { pool, createExecutionSession } = createPool(validityMs);
    pool.prepare("dictation");
    await vi.advanceTimersByTimeAsync(renewedAfterMs - 1);
    expect(createExecutionSession).toHaveBeenCalledTimes(1);
    await vi.advanceTimersByTimeAsync(1);
    expect(createExecutionSession).toHaveBeenCalledTimes(2);
  });

  it("renews sessions that are always too short at once, and then only every five seconds", async () => {
    const { pool, createExecutionSession } = createPool(MINUTE_MS);
    pool.prepare("dictation");
    await settle();
    await settle();
    expect(createExecutionSession).toHaveBeenCalledTimes(2);
    await vi.advanceTimersByTimeAsync(MINUTE_MS);
    expect(createExecutionSession).toHaveBeenCalledTimes(14);
  });

  it("hands out a session with a minute left, and not one with less", async () => {
    const { pool } = createPool(4 * MINUTE_MS);
    for (const [waitMs, isUsable] of [
      [0, true],
      [1, false],
    ] as const) {
      pool.prepare("dictation");
      await settle();
      // The computer slept, so the renewal timer never fired.
      vi.setSystemTime(Date.now() + 3 * MINUTE_MS + waitMs);
      expect(pool.take("dictation") !== null).toBe(isUsable);
      expect(pool.size()).toBe(0);
    }
  });

  it("prepares another session when the one that it has ran out during a sleep", async () => {
    const { pool } = createPool();
    pool.prepare("dictation");
    await settle();
    vi.setSystemTime(Date.now() + 60 * MINUTE_MS);
    pool.prepare("dictation");
    await settle();
    expect(pool.take("dictation")).not.toBeNull();
  });

  it("refills a slot five seconds after the last take", async () => {
    const { pool, createExecutionSession } = createPool();
    expect(pool.take("copilot")).toBeNull();
    await vi.advanceTimersByTimeAsync(3000);
    pool.take("copilot");
    await vi.advanceTimersByTimeAsync(4999);
    expect(createExecutionSession).not.toHaveBeenCalled();
    await vi.advanceTimersByTimeAsync(1);
    expect(createExecutionSession).toHaveBeenCalledTimes(1);
  });

  it("binds a lease taken too early to the id that its session is made for", async () => {
    const { pool, createExecutionSession } = createPool();
    pool.prepare("dictation");
    const lease = pool.take("dictation");
    await expect(lease?.sessionPromise).resolves.toHaveProperty("expiresAt");
    expect(createExecutionSession.mock.calls[0]?.[0].traceId).toBe(lease?.requestId);
    expect(pool.size()).toBe(0);
  });

  it("stops renewing half an hour after the last use", async () => {
    const { pool, createExecutionSession } = createPool();
    pool.prepare("dictation");
    await vi.advanceTimersByTimeAsync(40 * MINUTE_MS);
    expect(createExecutionSession).toHaveBeenCalledTimes(6);
    expect(pool.size()).toBe(0);
  });

  it("drops whatever arrives after the slot was emptied", async () => {
    const { pool, createExecutionSession, warn } = createPool();
    pool.prepare("dictation");
    pool.clear();
    await vi.advanceTimersByTimeAsync(10 * MINUTE_MS);
    expect(createExecutionSession).toHaveBeenCalledTimes(1);

    createExecutionSession.mockRejectedValueOnce(new Error("offline"));
    pool.prepare("dictation");
    pool.clear();
    await settle();
    expect(warn).toHaveBeenCalledExactlyOnceWith(
      "[prepared-voice-session] preparation failed",
      "offline",
    );
  });

  it("keeps no session without a known end", async () => {
    const { pool } = createPool(null);
    pool.prepare("dictation");
    await settle();
    expect(pool.size()).toBe(0);
  });
});
