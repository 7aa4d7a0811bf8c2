import "../ui/theme.css";
import { flushSync } from "react-dom";
import { createRoot } from "react-dom/client";
import { bridge } from "../../src/shared/ipc/page-bridge.ts";
import { startPageCrashReporting } from "../ui/page-crash-reporting.ts";
import { CopilotPanelApp } from "./copilot-panel-app.tsx";

startPageCrashReporting("copilot-panel");

const root = document.getElementById("root");
if (!root) throw new Error("Missing renderer root node.");

// Without StrictMode: its second mounting would tell the controller that the page was reloaded.
flushSync(() => createRoot(root).render(<CopilotPanelApp />));
bridge().registerRendererHealth("copilot-panel");
