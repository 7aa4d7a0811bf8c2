import { expect, it } from "vitest";
import { createPanelFocusLeaseManager } from "./panel-focus-lease.ts";

function borrowFrom(foreground: string | null) {
  const activated: string[] = [];
  const lease = createPanelFocusLeaseManager({
    readForegroundWindow: async () => ({ hwnd: foreground }),
    activateWindow: async (hwnd) => activated.push(hwnd) > 0,
    isOwnedWindow: (hwnd) => hwnd === "77",
  });
  return { lease, activated };
}

it.each([
  ["42", ["42"]],
  ["77", []],
  ["0", []],
  [null, []],
])("gives the keyboard back to window %s: %j", async (foreground, activated) => {
  const borrowed = borrowFrom(foreground);
  await borrowed.lease.capture(1);
  await borrowed.lease.restore("panel-hidden");
  await borrowed.lease.restore("panel-closed");
  expect(borrowed.activated).toEqual(activated);
});

it("takes no lease for a panel that is hidden while it still asks who is in front", async () => {
  const { lease, activated } = borrowFrom("42");
  const capture = lease.capture(1);
  await lease.restore("panel-hidden");
  expect(await capture).toBe(false);
  await lease.restore("panel-hidden");
  expect(activated).toEqual([]);
});
