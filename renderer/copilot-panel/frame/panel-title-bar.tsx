import { Minus, Square, X } from "lucide-react";
import { bridge } from "../../../src/shared/ipc/page-bridge.ts";
import { StaticLogoMark } from "../../ui/static-logo-mark.tsx";
import { IconButton } from "../icon-button.tsx";
import { saveTabsNow } from "../tabs/tab-persistence.ts";

/** The controller hides the window and keeps this page, so nothing is lost by closing it. */
function close(): void {
  saveTabsNow();
  bridge().copilotChatClosePanel();
}

/** The window has no frame of its own: it is moved by this bar. */
export function CopilotPanelTitleBar() {
  return (
    <header className="flex h-9 shrink-0 items-center gap-0.5 pr-1.5 pl-3 [-webkit-app-region:drag] [&_button]:[-webkit-app-region:no-drag]">
      <h1 className="mr-auto flex items-center gap-2 font-medium text-muted-foreground text-xs">
        <StaticLogoMark className="h-3" />
        Tovrin
      </h1>
      <IconButton name="Minimize" onClick={() => bridge().copilotChatMinimize()}>
        <Minus />
      </IconButton>
      <IconButton name="Maximize" onClick={() => bridge().copilotChatMaximizeToggle()}>
        <Square className="size-3!" />
      </IconButton>
      <IconButton name="Close" onClick={close}>
        <X />
      </IconButton>
    </header>
  );
}
