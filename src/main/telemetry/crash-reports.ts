import { app } from "electron";
import {
  type DiagnosticEvent,
  scrubDiagnosticEvent,
} from "../../shared/errors/diagnostic-event.ts";

const setting = (name: string): string => process.env[name]?.trim() ?? "";

export function scrubEvent(event: unknown): DiagnosticEvent | null {
  const scrubbed = scrubDiagnosticEvent(event);
  if (!scrubbed) return null;
  const { environment } = (event as { tags?: { environment?: unknown } }).tags ?? {};
  return {
    ...scrubbed,
    tags: {
      app_version: app.getVersion(),
      environment,
      platform: process.platform,
      process: "main",
    },
  };
}

/** Starts crash reports when the environment names where they go; answers whether it did. */
export async function initMainSentry(): Promise<boolean> {
  const dsn = setting("TOVRIN_SENTRY_DSN");
  if (dsn === "") return false;
  const release = `${app.getName()}@${app.getVersion()}`;
  const environment =
    setting("TOVRIN_SENTRY_ENV") || (app.isPackaged ? "production" : "development");
  try {
    const { init } = await import("@sentry/electron/main");
    init({
      dsn,
      environment,
      release,
      dataCollection: {
        userInfo: false,
        cookies: false,
        httpHeaders: false,
        httpBodies: [],
        urlQueryParams: false,
      },
      tracesSampleRate: 0,
      beforeBreadcrumb: () => null,
      beforeSend: (event) => scrubEvent(event) as typeof event | null,
      initialScope: {
        tags: {
          process: "main",
          platform: process.platform,
          environment,
          app_version: app.getVersion(),
        },
      },
    });
    return true;
  } catch (error) {
    console.warn("Sentry main initialization skipped:", (error as Error)?.message ?? error);
    return false;
  }
}
