import { create } from "zustand";
import { type PublicAuthState, signedOutAuthState } from "../../src/shared/cloud/account.ts";
import { formatUserFacingErrorText } from "../../src/shared/errors/user-facing-error.ts";
import type { OperationResult } from "../../src/shared/ipc/operation-result.ts";
import { bridge } from "../../src/shared/ipc/page-bridge.ts";
import type { AppConfig } from "../../src/shared/settings/app-config.ts";

interface PageStore {
  /** False until it is known whether anybody is signed in; it never turns back. */
  isLoaded: boolean;
  authState: PublicAuthState;
  config: AppConfig | null;
  isSigningIn: boolean;
  /** What went wrong with the account or the start, ready to read. */
  errorText: string;
}

/** What the controller says about the account and the settings. */
export const usePageStore = create<PageStore>(() => ({
  isLoaded: false,
  authState: signedOutAuthState(),
  config: null,
  isSigningIn: false,
  errorText: "",
}));

const { setState } = usePageStore;

export async function loadPageStore(): Promise<void> {
  bridge().onAuthStateChanged((authState) => setState({ authState }));
  bridge().onConfigStateChanged((config) => setState({ config }));
  try {
    const [authState, config] = await Promise.all([bridge().getAuthState(), bridge().getConfig()]);
    setState({ authState, config });
  } catch (error) {
    setState({ errorText: formatUserFacingErrorText(error, "startup configuration load") });
  }
  setState({ isLoaded: true });
}

type AccountAnswer = OperationResult<{ authState: PublicAuthState; config?: AppConfig }>;

async function readAnswer(request: Promise<AccountAnswer>): Promise<Partial<PageStore>> {
  // The words "sign in" in the operation would make every failure a "Sign in required".
  const operation = "account";
  try {
    const answer = await request;
    if (!answer.success) return { errorText: formatUserFacingErrorText(answer, operation) };
    const { authState, config } = answer;
    return { authState, ...(config ? { config } : {}) };
  } catch (error) {
    return { errorText: formatUserFacingErrorText(error, operation) };
  }
}

let newestSignIn = 0;

/**
 * Lasts as long as the user is busy in the browser. Whoever closed that page starts again, and then
 * the older attempt has nothing more to say when it times out.
 */
export async function signIn(): Promise<void> {
  newestSignIn += 1;
  const attempt = newestSignIn;
  setState({ isSigningIn: true, errorText: "" });
  const changes = await readAnswer(bridge().authSignIn());
  if (changes.authState || attempt === newestSignIn) setState({ ...changes, isSigningIn: false });
}

export async function signOut(): Promise<void> {
  setState({ errorText: "" });
  setState(await readAnswer(bridge().authSignOut()));
}
