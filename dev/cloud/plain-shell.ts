import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterAll } from "vitest";

// What the controller's cloud code needs of the desktop shell, for tests that run without one:
// vi.mock("electron", () => import("…/dev/cloud/plain-shell.ts"))

const userData = mkdtempSync(path.join(tmpdir(), "tovrin-cloud-test-"));
afterAll(() => rmSync(userData, { recursive: true, force: true }));

export const app = { isPackaged: false, getVersion: () => "1.2.3", getPath: () => userData };

export { net } from "../shell/net.ts";

/** Not encryption: only different enough that a plain token in a file would be found. */
export const safeStorage = {
  isAvailable: true,
  isEncryptionAvailable: () => safeStorage.isAvailable,
  encryptString: (text: string) => Buffer.from(text).map((byte) => byte ^ 0xff),
  decryptString: (sealed: Uint8Array) =>
    Buffer.from(sealed)
      .map((byte) => byte ^ 0xff)
      .toString(),
};

/** The user's browser: a test says what it does with an address. */
export const shell = {
  browse: async (_address: string): Promise<void> => {},
  openExternal: async (address: string) => void shell.browse(address),
};

export const Notification = { isSupported: () => false };
