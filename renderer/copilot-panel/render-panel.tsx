import { flushSync } from "react-dom";
import { createRoot } from "react-dom/client";
import { ignoreHeldEnter } from "../ui/ignore-held-enter.ts";
import { reportCaughtFailures } from "../ui/page-crash-reporting.ts";
import { CopilotPanelApp } from "./copilot-panel-app.tsx";

export function renderPanel(): void {
  const root = document.getElementById("root");
  if (!root) throw new Error("Missing renderer root node.");
  // Without StrictMode: its second mounting would ask for each conversation twice.
  const panel = createRoot(root, reportCaughtFailures("copilot-panel"));
  ignoreHeldEnter();
  flushSync(() => panel.render(<CopilotPanelApp />));
}
