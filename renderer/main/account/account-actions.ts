import type { PublicAuthState } from "../../../src/shared/cloud/account.ts";
import { getUserFacingError } from "../../../src/shared/errors/user-facing-error.ts";
import type { OperationResult } from "../../../src/shared/ipc/operation-result.ts";
import { bridge } from "../../../src/shared/ipc/page-bridge.ts";
import type { AppConfig } from "../../../src/shared/settings/app-config.ts";
import { handleSelectTab } from "../state/main-view-navigation.ts";
import { reportDictationErrorToEngine } from "../state/voice-commands.ts";
import { acceptAuthState, acceptStoredConfig } from "./accept-controller-state.ts";
import { SIGNING_IN, useAccountStatusStore } from "./account-status-store.ts";

type AccountAnswer = OperationResult<{ authState: PublicAuthState; config?: AppConfig }>;

/** The words "sign in" in an operation would make every failure a "Sign in required". */
const OPERATION = "account";

const showStatus = (message: string, isError = false) =>
  useAccountStatusStore.setState({ message, isError });

async function askAccount(request: Promise<AccountAnswer>): Promise<void> {
  const answer = await request;
  if (!answer.success) throw answer;
  if (answer.config) acceptStoredConfig(answer.config);
  acceptAuthState(answer.authState);
  reportDictationErrorToEngine("");
}

let newestAttempt = 0;

/**
 * A sign-in lasts as long as the user is busy in the browser. Whoever closed that page starts again,
 * and then the older attempt has nothing more to say when it times out.
 */
async function runNewestAttempt(
  request: () => Promise<AccountAnswer>,
  tellFailure: (error: unknown) => void,
): Promise<boolean> {
  newestAttempt += 1;
  const attempt = newestAttempt;
  try {
    await askAccount(request());
    // Whoever clicked twice has another page open in the browser, which may time out now.
    newestAttempt += 1;
    return true;
  } catch (error) {
    if (attempt === newestAttempt) tellFailure(error);
    return false;
  }
}

async function runAccountAction(
  request: () => Promise<AccountAnswer>,
  [running, done]: readonly [string, string],
): Promise<boolean> {
  showStatus(running);
  const isDone = await runNewestAttempt(request, (error) => {
    const { code, title, message } = getUserFacingError(error, { operation: OPERATION });
    // Whoever changed their mind has met no failure.
    showStatus(`${title}. ${message}`, code !== "SIGN_IN_ENDED");
  });
  if (isDone) showStatus(done);
  return isDone;
}

export function handleAccountSignIn(): void {
  runAccountAction(() => bridge().authSignIn(), [SIGNING_IN, "Signed in."]);
}

export async function handleAccountSignOut(): Promise<void> {
  const texts = ["Signing out...", "Signed out."] as const;
  if (await runAccountAction(() => bridge().authSignOut(), texts)) handleSelectTab("dictation");
}

/** From a locked view, which shows no account status: a failure is told over it. */
export function handleFeatureLockSignIn(): void {
  runNewestAttempt(
    () => bridge().authSignIn(),
    async (error) => {
      const { showUserFacingErrorToast } = await import("../state/user-facing-error-toast.ts");
      showUserFacingErrorToast(error, OPERATION);
    },
  );
}
