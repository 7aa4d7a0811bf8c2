import "../ui/theme.css";
import { QueryClientProvider } from "@tanstack/react-query";
import { StrictMode } from "react";
import { flushSync } from "react-dom";
import { createRoot } from "react-dom/client";
import { copyNoControlCharacters } from "../ui/copy-no-control-characters.ts";
import { ignoreHeldEnter } from "../ui/ignore-held-enter.ts";
import { reportCaughtFailures, startPageCrashReporting } from "../ui/page-crash-reporting.ts";
import { requireWindowApi } from "../ui/require-window-api.ts";
import { bootstrapMainWindow } from "./bootstrap-main-window.ts";
import { MainWindowApp } from "./main-window-app.tsx";
import { reportStartupMilestone } from "./startup-report.ts";
import { queryClient } from "./state/query-client.ts";

const CRASH_REPORTING_LIMIT_MS = 3000;

const api = requireWindowApi();
reportStartupMilestone("renderer-entry-evaluated");

const root = document.getElementById("root");
if (!root) throw new Error("The page has no root element.");

// Asked before the first render, so that the answers are on their way meanwhile.
bootstrapMainWindow();

ignoreHeldEnter();
copyNoControlCharacters();
flushSync(() =>
  createRoot(root, reportCaughtFailures("main")).render(
    <StrictMode>
      <QueryClientProvider client={queryClient}>
        <MainWindowApp />
      </QueryClientProvider>
    </StrictMode>,
  ),
);
api.registerRendererHealth("main");
api.notifyMainRendererMounted();
reportStartupMilestone("renderer-root-rendered");

const startCrashReporting = () => {
  startPageCrashReporting("main");
  reportStartupMilestone("renderer-crash-reporting-started");
};
requestIdleCallback(startCrashReporting, { timeout: CRASH_REPORTING_LIMIT_MS });
