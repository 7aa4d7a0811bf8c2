import { readFileSync, renameSync, rmSync, truncateSync, writeFileSync } from "node:fs";
import type { SafeStorage } from "electron";
import { isRecord } from "../../shared/value-kinds.ts";

export type AuthSession = {
  sessionToken: string;
  userId: string;
  displayName: string;
  tier: string;
  savedAt: string;
};

/** A virus scanner may hold the file for a moment. */
const REMOVE_RETRIES = 3;

type ProtectedStorage = Pick<
  SafeStorage,
  "isEncryptionAvailable" | "encryptString" | "decryptString"
>;

/** Keeps the sign-in between runs, and only where the system can protect it. */
export function createAuthSessionFile(file: string, storage: ProtectedStorage) {
  return {
    /** Null also for a file that cannot be read any more: the user signs in again. */
    read(): AuthSession | null {
      try {
        // First the file: a locked keyring asks for its password, and that before any window stands.
        const encrypted = readFileSync(file);
        if (!storage.isEncryptionAvailable()) return null;
        return readSession(JSON.parse(storage.decryptString(encrypted)));
      } catch {
        return null;
      }
    },
    write(session: AuthSession): void {
      if (!storage.isEncryptionAvailable()) return;
      const temporaryFile = `${file}.tmp`;
      writeFileSync(temporaryFile, storage.encryptString(JSON.stringify(session)), { mode: 0o600 });
      renameSync(temporaryFile, file);
    },
    remove(): void {
      try {
        // Without "recursive" there are no retries.
        rmSync(file, { force: true, recursive: true, maxRetries: REMOVE_RETRIES });
      } catch {
        // An empty one signs nobody in.
        truncateSync(file);
      }
    },
  };
}

function readSession(value: unknown): AuthSession | null {
  if (!isRecord(value)) return null;
  const { sessionToken, userId, displayName, tier, savedAt } = value;
  if (typeof sessionToken !== "string" || typeof userId !== "string") return null;
  if (!sessionToken || !userId) return null;
  const text = (field: unknown) => (typeof field === "string" ? field : "");
  return {
    sessionToken,
    userId,
    displayName: text(displayName),
    tier: text(tier),
    savedAt: text(savedAt),
  };
}
