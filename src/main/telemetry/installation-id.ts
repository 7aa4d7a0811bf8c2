import { randomUUID } from "node:crypto";
import fs from "node:fs";
import path from "node:path";

const UUID = /^[0-9a-f]{8}-[0-9a-f]{4}-[1-8][0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/i;

interface InstallationIdStore {
  get(): string;
}

function readIfThere(file: string): string {
  try {
    return fs.readFileSync(file, "utf8").trim();
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "ENOENT") return "";
    throw error;
  }
}

/** One random name for this installation; it says nothing of the computer or its user. */
export function createInstallationIdStore(userDataPath: string): InstallationIdStore {
  if (typeof userDataPath !== "string" || userDataPath.trim() === "") {
    throw new Error("Installation id store requires a userData path.");
  }
  const file = path.join(userDataPath, "installation-id");
  let cached = "";

  function readOrMake(): string {
    const stored = readIfThere(file);
    if (UUID.test(stored)) return stored;
    const made = randomUUID();
    fs.mkdirSync(userDataPath, { recursive: true });
    fs.writeFileSync(file, made);
    return made;
  }

  return {
    get() {
      cached ||= readOrMake();
      return cached;
    },
  };
}
