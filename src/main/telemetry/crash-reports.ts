import { createRequire } from "node:module";
import { app } from "electron";
import { errorMessage } from "../../shared/errors/error-message.ts";
import { type DiagnosticEvent, scrubDiagnosticEvent } from "./diagnostic-event.ts";

/**
 * The client's other parts upload memory dumps, in which everything that was said can be found, and
 * open a second way from the pages into the controller.
 */
const INTEGRATIONS: readonly string[] = [
  "OnUncaughtException",
  "OnUnhandledRejection",
  "LinkedErrors",
  "NormalizePaths",
];

const setting = (name: string): string => process.env[name]?.trim() ?? "";

function scrubEvent(event: unknown): DiagnosticEvent | null {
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
export function initMainSentry(): boolean {
  const dsn = setting("TOVRIN_SENTRY_DSN");
  if (dsn === "") return false;
  const environment =
    setting("TOVRIN_SENTRY_ENV") || (app.isPackaged ? "production" : "development");
  try {
    // Not `import()`: the client has to be there before the shell is ready.
    const { init, IPCMode }: typeof import("@sentry/electron/main") = createRequire(
      import.meta.url,
    )("@sentry/electron/main");
    init({
      dsn,
      environment,
      release: `${app.getName()}@${app.getVersion()}`,
      dataCollection: {
        userInfo: false,
        cookies: false,
        httpHeaders: false,
        httpBodies: [],
        urlQueryParams: false,
      },
      tracesSampleRate: 0,
      integrations: (defaults) => defaults.filter(({ name }) => INTEGRATIONS.includes(name)),
      // The other mode gives pages an address that their content policy does not hold for.
      ipcMode: IPCMode.Classic,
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
    console.warn("Sentry main initialization skipped:", errorMessage(error));
    return false;
  }
}
