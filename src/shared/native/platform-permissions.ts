export type PlatformPermissionKind = "microphone" | "accessibility" | "input-monitoring";

export type PlatformPermissionStatus = {
  platform: string;
  accessibility: "granted" | "not_granted" | "unsupported";
  inputMonitoring: "manual_check_required" | "unsupported";
  /** On macOS the system's own word for its media access status. */
  microphone: string;
};
