export interface RecoveryAction {
  readonly kind: "retry" | "open-account" | "open-settings";
  readonly label: string;
}

/** A failure in the words that the user reads. */
export interface UserFacingError {
  code: string;
  title: string;
  message: string;
  recoveryAction: RecoveryAction | null;
  /** Redacted; for the user to copy for support. */
  diagnosticText: string;
}

export interface UserFacingErrorContext {
  operation?: string;
  requestId?: string;
  timestamp?: Date | number | string;
}
