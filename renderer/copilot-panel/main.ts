import "../ui/theme.css";
import { bridge } from "../../src/shared/ipc/page-bridge.ts";
import { copyNoControlCharacters } from "../ui/copy-no-control-characters.ts";
import { startPageCrashReporting } from "../ui/page-crash-reporting.ts";

startPageCrashReporting("copilot-panel");
copyNoControlCharacters();

let isFilled = false;

/** What the page draws with takes memory, which nobody owes who never asks the copilot. */
async function fillPage(): Promise<void> {
  if (isFilled) return;
  isFilled = true;
  const { renderPanel } = await import("./render-panel.tsx");
  renderPanel();
}

// Only a sign here: the filled page says once more that it is ready, and gets what nobody has taken.
bridge().onPanelNewSession(fillPage);
// The page is there before the answer to the question that is being spoken.
bridge().onIndicatorState(({ mode }) => {
  if (mode === "copilot") void fillPage();
});
// Whoever has chats finds the panel ready at every press.
void bridge()
  .copilotPanelTabsLoad()
  .then((chats) => chats && fillPage());
bridge().panelSignalReady();
bridge().registerRendererHealth("copilot-panel");
