export const ENTITLEMENT_KEYS = [
  "cloudAccess",
  "preferencesAccess",
  "copilotAccess",
  "historyAccess",
  "meetingAccess",
  "meetingCloudAccess",
] as const;

export type EntitlementKey = (typeof ENTITLEMENT_KEYS)[number];
export type Entitlements = Record<EntitlementKey, boolean>;

export type AccountTier = "free" | "pro" | "";
export type UserClass = "unsigned" | "free" | "pro";

/** A limit of null means unlimited. */
export type AccountProfile = {
  tier: string;
  entitlements: Partial<Entitlements>;
  usage: {
    cloudDictation: { usedWords: number; limitWords: number | null };
    copilot: { usedUses: number; limitUses: number | null };
    cloudMeetings: { usedSeconds: number; limitSeconds: number | null };
  };
  resetAt: string;
  referral: { shareUrl: string; joinedCount: number; qualifiedCount: number };
};

/** What pages may know of the sign-in. It never holds a token. Times are ISO 8601 texts. */
export type PublicAuthState = {
  isAuthenticated: boolean;
  userId: string;
  displayName: string;
  tier: AccountTier;
  userClass: UserClass;
  entitlements: Entitlements;
  tokenExpiresAt: string | null;
  account: AccountProfile | null;
  lastRefreshAt: string | null;
  nextRefreshAt: string | null;
  lastRefreshError: string | null;
  refreshInFlight: boolean;
};

export type AccountUsageStats = {
  wordsProduced: number;
  estimatedTimeSavedMinutes: number;
  activeDays: number;
  totalDaysSinceFirstUse: number;
  currentStreakDays: number;
  longestStreakDays: number;
  averageVoiceWordsPerMinute: number;
};

export function noEntitlements(): Entitlements {
  return {
    cloudAccess: false,
    preferencesAccess: false,
    copilotAccess: false,
    historyAccess: false,
    meetingAccess: false,
    meetingCloudAccess: false,
  };
}

export function signedOutAuthState(): PublicAuthState {
  return {
    isAuthenticated: false,
    userId: "",
    displayName: "",
    tier: "",
    userClass: "unsigned",
    entitlements: noEntitlements(),
    tokenExpiresAt: null,
    account: null,
    lastRefreshAt: null,
    nextRefreshAt: null,
    lastRefreshError: null,
    refreshInFlight: false,
  };
}

/** What is said while nobody is signed in waits for the next sign-in. */
export const isHistoryKept = ({ entitlements, isAuthenticated }: PublicAuthState): boolean =>
  entitlements.historyAccess || !isAuthenticated;

/** The service has ended the sign-in: nobody signed out. */
export const hasLostSignIn = ({ isAuthenticated, lastRefreshError }: PublicAuthState): boolean =>
  !isAuthenticated && Boolean(lastRefreshError);
