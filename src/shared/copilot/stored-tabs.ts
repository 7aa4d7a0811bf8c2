/** One conversation as the panel stores it; only the panel knows its fields. */
export type StoredCopilotTab = Record<string, unknown>;

type Tabs = {
  activeTabId: string;
  tabOrder: string[];
  tabsById: Record<string, StoredCopilotTab>;
};

/** The tabs as the panel saves and loads them. */
export type CopilotPanelTabsSnapshot = { version: 1 } & Tabs;

/** The tabs as the controller keeps them. */
export type CopilotRepositorySnapshot = { version: 2; revision: number } & Tabs;

export const COPILOT_REPOSITORY_COMMANDS = [
  "hydrate",
  "new",
  "select",
  "close",
  "clear-others",
  "submit",
  "cancel",
  "update-context",
] as const;
export type CopilotRepositoryCommand = (typeof COPILOT_REPOSITORY_COMMANDS)[number];

export type CopilotRepositoryRequest = {
  command: CopilotRepositoryCommand;
  tabId?: string;
  tab?: StoredCopilotTab;
  patch?: StoredCopilotTab;
};

export type CopilotRepositoryEvent = {
  revision: number;
  tabId: string;
  type: "snapshot";
  payload: CopilotRepositorySnapshot;
};
