import path from "node:path";
import { app } from "electron";
import {
  COPILOT_REPOSITORY_COMMANDS,
  type CopilotPanelTabsSnapshot,
  type CopilotRepositorySnapshot,
} from "../../shared/copilot/stored-tabs.ts";
import { errorMessage } from "../../shared/errors/error-message.ts";
import type { OperationResult } from "../../shared/ipc/operation-result.ts";
import { sendToPanelWindow } from "../copilot-panel/panel-sessions.ts";
import type { IpcRegistry } from "../ipc/registry.ts";
import { CopilotRepository } from "./copilot-repository.ts";

type CommandResult = OperationResult<{ snapshot: CopilotRepositorySnapshot }>;

export function registerStoredTabs(registry: IpcRegistry): void {
  let repository: CopilotRepository | null = null;

  function openRepository(): CopilotRepository {
    if (!repository) {
      repository = new CopilotRepository(
        path.join(app.getPath("userData"), "copilot-repository.json"),
      );
      // Before anything is saved: the next revision follows the stored one.
      repository.load();
    }
    return repository;
  }

  registry.handle("copilot-panel-tabs-load", (): CopilotPanelTabsSnapshot | null => {
    const { activeTabId, tabOrder, tabsById } = openRepository().load();
    return tabOrder.length > 0 ? { version: 1, activeTabId, tabOrder, tabsById } : null;
  });

  registry.handle("copilot-panel-tabs-save", (_sender, snapshot): OperationResult => {
    if (snapshot.version !== 1) {
      return { success: false, error: "Invalid Copilot panel tabs snapshot." };
    }
    try {
      openRepository().save(snapshot);
      return { success: true };
    } catch (error) {
      const message = errorMessage(error);
      console.warn("[copilot-panel-diagnostic] failed to save panel tabs", message);
      return { success: false, error: message };
    }
  });

  registry.handle("copilot-repository-command", (_sender, request): CommandResult => {
    if (!COPILOT_REPOSITORY_COMMANDS.includes(request.command)) {
      return { success: false, error: "Invalid Copilot repository command." };
    }
    try {
      const snapshot = openRepository().command(request.command, request);
      sendToPanelWindow("copilot-repository-event", {
        revision: snapshot.revision,
        tabId: typeof request.tabId === "string" ? request.tabId : snapshot.activeTabId,
        type: "snapshot",
        payload: snapshot,
      });
      return { success: true, snapshot };
    } catch (error) {
      return { success: false, error: errorMessage(error) };
    }
  });
}
