import { expect, test, vi } from "vitest";
import type { ExecutionSession, RealtimeServerFrame } from "../../../src/shared/cloud/protocol.ts";
import type { RealtimeSocketEvent } from "../../../src/shared/ipc/contract.ts";
import type { PageBridge } from "../../../src/shared/ipc/page-bridge.ts";
import { createRealtimeSession } from "./realtime-session.ts";

test("a stop waits for the answer to a change of task, which decides what the answer will be", async () => {
  let socketId = "";
  let tell: (event: RealtimeSocketEvent) => void = () => {};
  const sent: string[] = [];
  vi.stubGlobal("api", {
    realtimeSocketOpen: (request: { socketId: string }) => {
      socketId = request.socketId;
    },
    realtimeSocketSend: ({ data }: { data: string }) => sent.push(JSON.parse(data).type),
    realtimeSocketClose: () => {},
    onRealtimeSocketEvent: (listener: typeof tell) => {
      tell = listener;
      return () => {};
    },
  } as unknown as PageBridge);
  const answer = (frame: RealtimeServerFrame) =>
    tell({ socketId, type: "message", data: JSON.stringify(frame) });

  const session = createRealtimeSession({} as ExecutionSession, "transcription");
  tell({ socketId, type: "open" });
  const change = session.changeTask("dictation");
  session.stop({}).catch(() => {});
  expect(sent).toEqual(["session.start", "task.change"]);
  answer({ type: "task.changed", changeId: 1, accepted: true, task: "dictation" });
  expect(await change).toBe(true);
  expect(sent.at(-1)).toBe("session.stop");
  session.cancel();
});
