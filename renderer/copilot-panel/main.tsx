import "../ui/theme.css";
import { StrictMode } from "react";
import { createRoot } from "react-dom/client";
import { bridge } from "../../src/shared/ipc/page-bridge.ts";
import { startPageCrashReporting } from "../ui/page-crash-reporting.ts";
import { CopilotPanel } from "./copilot-panel.tsx";

startPageCrashReporting("copilot-panel");

const root = document.getElementById("root");
if (!root) throw new Error("The page has no root element.");

createRoot(root).render(
  <StrictMode>
    <CopilotPanel />
  </StrictMode>,
);
bridge().registerRendererHealth("copilot-panel");
