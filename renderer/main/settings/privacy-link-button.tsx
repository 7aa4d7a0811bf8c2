import { toast } from "sonner";
import { bridge } from "../../../src/shared/ipc/page-bridge.ts";
import { InlineLink } from "./inline-link.tsx";

const FAILED_MESSAGE = "Could not open your browser.";

async function openLink(destination: "policy" | "delete-account"): Promise<void> {
  try {
    const answer = await bridge().openPrivacyLink(destination);
    if (!answer.success) toast.error(answer.error || FAILED_MESSAGE);
  } catch {
    toast.error(FAILED_MESSAGE);
  }
}

/** Leads to a page of the web site. */
export function PrivacyLinkButton({ isDeletion = false }: { isDeletion?: boolean }) {
  return (
    <InlineLink onClick={() => openLink(isDeletion ? "delete-account" : "policy")}>
      {isDeletion ? "Delete cloud account ↗" : "Privacy policy ↗"}
    </InlineLink>
  );
}
