import { afterEach, beforeEach, expect, it, vi } from "vitest";

vi.mock("electron", () => import("../surfaces/fake-shell.fixture.ts"));

/** The real controller side; the test plays the panel's page. */
async function openPanel() {
  const shell = (await import(
    "electron"
  )) as unknown as typeof import("../surfaces/fake-shell.fixture.ts");
  const { setIpcRegistry } = await import("../surfaces/window-state.ts");
  const panel = await import("./panel-sessions.ts");
  const { getPanelWindow } = await import("./panel-window.ts");
  const sent: [channel: string, payload: Record<string, unknown>][] = [];
  setIpcRegistry({
    send: (_window: unknown, channel: string, payload: Record<string, unknown>) =>
      sent.push([channel, payload]) > 0,
    requestRendererHealth: async () => ({ ok: true }),
  } as never);
  return {
    ...panel,
    sent,
    channels: () => sent.map(([channel]) => channel),
    ready: () => panel.setPanelReady(getPanelWindow()),
    apply: (sessionId: number) => panel.markPanelSessionApplied(getPanelWindow(), sessionId),
    window: () => getPanelWindow() as unknown as InstanceType<typeof shell.BrowserWindow>,
  };
}

beforeEach(() => {
  vi.resetModules();
  for (const level of ["info", "warn", "error"] as const) {
    vi.spyOn(console, level).mockImplementation(() => {});
  }
});
afterEach(() => vi.restoreAllMocks());

it("keeps what a session is told until the page has a tab for it", async () => {
  const panel = await openPanel();
  const sessionId = panel.showPanelWithData({ recordingAlreadyStarted: true });
  panel.sendRecordingDoneToActivePanel({ content: "Why?" });
  panel.sendToPanelSession("panel-llm-delta", { content: "Be" });
  panel.sendToPanelSession("panel-llm-result", { content: "Old" });
  panel.sendToPanelSession("panel-llm-delta", { content: "cause" });
  panel.sendToPanelSession("panel-llm-result", { content: "Because" });
  expect(panel.channels().filter((channel) => channel !== "panel-focus-input")).toEqual([]);
  panel.ready();
  expect(panel.channels()).toEqual(["panel-new-session"]);
  expect(panel.apply(sessionId)).toBe(true);
  const messages = panel.sent.slice(1).filter(([channel]) => channel !== "panel-focus-input");
  expect(messages.map(([, payload]) => payload.content)).toEqual([
    "Why?",
    "Be",
    "cause",
    "Because",
  ]);
});

it("shows a session whose page is lost before it was seen, once the next page has it", async () => {
  const panel = await openPanel();
  const sessionId = panel.showPanelWithData({ deferPanelFocus: true });
  panel.ready();
  panel.window().webContents.loseProcess("crashed");
  expect(panel.apply(sessionId)).toBe(false);
  await vi.waitFor(() => expect(panel.window().webContents.loads).toBe(1));
  panel.ready();
  expect(panel.apply(sessionId)).toBe(true);
  expect(panel.window().visible).toBe(true);
});

it("ignores the confirmation of a session that was overtaken", async () => {
  const panel = await openPanel();
  const first = panel.showPanelWithData({});
  const second = panel.showPanelWithData({});
  panel.ready();
  expect(panel.apply(first)).toBe(false);
  expect(panel.apply(second)).toBe(true);
});

it("hands the conversation to a reloaded page, and leaves a hidden panel hidden", async () => {
  const panel = await openPanel();
  const spoken = { transcriptCleaned: "Why?" };
  const sessionId = panel.showPanelWithData({ deferPanelFocus: true, ...spoken });
  panel.ready();
  panel.apply(sessionId);
  expect(panel.window().visible).toBe(true);
  const typed = { transport: "request" };
  panel.sendToPanelSession("panel-llm-result", { content: "Because", ...typed });
  panel.hidePanelWindow();
  panel.window().webContents.emit("did-start-loading");
  panel.ready();
  expect(panel.sent.at(-1)).toEqual([
    "panel-new-session",
    expect.objectContaining({
      sessionId,
      transcriptCleaned: "",
      initialAssistantTurn: { outputType: "display", content: "Because" },
    }),
  ]);
  panel.apply(sessionId);
  expect(panel.window().visible).toBe(false);
});

it("leaves a panel in sight where the user has put it, and brings a hidden one to its corner", async () => {
  const panel = await openPanel();
  const open = () => panel.apply(panel.showPanelWithData({ deferPanelFocus: true }));
  panel.showPanelWithData({});
  panel.ready();
  const corner = panel.window().getBounds();
  expect(open()).toBe(true);
  const chosen = { x: 5, y: 5, width: 900, height: 700 };
  panel.window().setBounds(chosen);
  expect(open()).toBe(true);
  expect(panel.window().getBounds()).toEqual(chosen);
  panel.hidePanelWindow();
  open();
  expect(panel.window().getBounds()).toEqual(corner);
});
