import { Button } from "../ui/button.tsx";
import { startNewQuestion } from "./frame/new-question.ts";
import { useCopilotPanelStore } from "./tabs/copilot-panel-store.ts";

/** What is left when the last chat was closed. */
export function NoChatView() {
  const isShown = useCopilotPanelStore((panel) => panel.tabsHydrated && panel.phase === "loading");
  if (!isShown) return null;
  return (
    <div className="m-auto grid justify-items-center gap-3">
      <p className="text-muted-foreground text-sm">No chat is open.</p>
      <Button autoFocus size="sm" onClick={startNewQuestion}>
        Ask a question
      </Button>
    </div>
  );
}
