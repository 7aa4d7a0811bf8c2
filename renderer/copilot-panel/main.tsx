import "../ui/theme.css";
import { StrictMode } from "react";
import { createRoot } from "react-dom/client";
import { bridge } from "../../src/shared/ipc/page-bridge.ts";
import { CopilotPanel } from "./copilot-panel.tsx";

const root = document.getElementById("root");
if (!root) throw new Error("The page has no root element.");

createRoot(root).render(
  <StrictMode>
    <CopilotPanel />
  </StrictMode>,
);
bridge().registerRendererHealth("copilot-panel");
