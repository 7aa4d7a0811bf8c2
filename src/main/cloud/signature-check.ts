import { execFile } from "node:child_process";
import { promisify } from "node:util";

/** Answers null for an installer that is signed as it should be, and otherwise what is wrong. */
type VerifySignature = (publisherNames: string[], installer: string) => Promise<string | null>;

const PROBE_TIMEOUT_MS = 10_000;

async function canRunPowerShell(): Promise<boolean> {
  const probe = ["-NoProfile", "-NonInteractive", "-InputFormat", "None", "-Command"];
  try {
    await promisify(execFile)("powershell.exe", [...probe, "ConvertTo-Json test"], {
      timeout: PROBE_TIMEOUT_MS,
      windowsHide: true,
    });
    return true;
  } catch {
    return false;
  }
}

/**
 * The update client has PowerShell look at the signature, and takes every installer for signed where
 * PowerShell can't run, as some companies have it. Here such an installer is refused.
 */
export function requireSignatureCheck(verify: VerifySignature): VerifySignature {
  return async (publisherNames, installer) => {
    const problem = await verify(publisherNames, installer);
    return problem ?? ((await canRunPowerShell()) ? null : "PowerShell can't check the signature.");
  };
}
