import "../ui/theme.css";
import { StrictMode } from "react";
import { flushSync } from "react-dom";
import { createRoot } from "react-dom/client";
import { bridge } from "../../src/shared/ipc/page-bridge.ts";
import { startPageCrashReporting } from "../ui/page-crash-reporting.ts";
import { bindDictationSnapshotStoreToEngineState } from "./dictation-snapshot-store.ts";
import { MainWindow } from "./main-window.tsx";
import { loadPageStore } from "./page-store.ts";
import { reportStartupMilestone } from "./startup-report.ts";

const CRASH_REPORTING_LIMIT_MS = 3000;

reportStartupMilestone("renderer-entry-evaluated");

const root = document.getElementById("root");
if (!root) throw new Error("The page has no root element.");

// Asked before the first render, so that the answers are on their way meanwhile.
loadPageStore();
bindDictationSnapshotStoreToEngineState();

flushSync(() =>
  createRoot(root).render(
    <StrictMode>
      <MainWindow />
    </StrictMode>,
  ),
);
bridge().registerRendererHealth("main");
bridge().notifyMainRendererMounted();
reportStartupMilestone("renderer-root-rendered");

const startCrashReporting = () => {
  startPageCrashReporting("main");
  reportStartupMilestone("renderer-crash-reporting-started");
};
requestIdleCallback(startCrashReporting, { timeout: CRASH_REPORTING_LIMIT_MS });
