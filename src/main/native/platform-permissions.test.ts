import { shell, systemPreferences } from "electron";
import { expect, it, vi } from "vitest";
import { createPlainRegistry } from "../../../dev/cloud/plain-registry.ts";
import { register } from "./platform-permissions.ts";

vi.mock("electron", () => ({
  shell: { openExternal: vi.fn() },
  systemPreferences: {
    askForMediaAccess: vi.fn(),
    getMediaAccessStatus: vi.fn(),
    isTrustedAccessibilityClient: () => true,
  },
}));

it.each([
  ["not-determined", 1, []],
  ["denied", 0, [[expect.stringMatching(/^x-apple\.systempreferences:.*\?Privacy_Microphone$/)]]],
] as const)("a microphone that is %s can be allowed", async (status, prompts, opened) => {
  vi.spyOn(process, "platform", "get").mockReturnValue("darwin");
  vi.mocked(systemPreferences.getMediaAccessStatus).mockReturnValue(status);
  const { registry, invoke } = createPlainRegistry();
  register({} as never, registry);
  await invoke("platform-permissions-request", "microphone");
  expect(systemPreferences.askForMediaAccess).toHaveBeenCalledTimes(prompts);
  expect(vi.mocked(shell.openExternal).mock.calls).toEqual(opened);
  vi.clearAllMocks();
});
