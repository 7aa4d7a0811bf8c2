import { app, Menu, type MenuItemConstructorOptions } from "electron";
import type { AppConfig, SettingsSectionId } from "../../shared/settings/app-config.ts";
import { getApplicationName } from "../../shared/settings/config-normalize.ts";
import {
  hideMainWindow,
  isMainWindowVisible,
  mainWindowShownOrHidden,
  navigateMainWindowToSettings,
  showMainWindow,
  toggleMainWindow,
} from "./main-window.ts";
import { createTrayIcon, setTrayMenu } from "./tray-icon.ts";

interface TrayMenuOptions {
  mainWindowVisible?: boolean;
  onShow: () => void;
  onHide: () => void;
  onSettings?: (section?: SettingsSectionId) => void;
  onQuit: () => void;
}

const SETTINGS_ENTRIES: readonly [label: string, section?: SettingsSectionId][] = [
  ["Hotkeys…", "hotkeys"],
  ["Microphone & mini bar…", "app"],
  ["Dictation & language…", "transcription"],
  ["Copilot…", "copilot"],
  ["Meetings…", "meeting"],
  ["All settings…"],
];

function buildTrayMenuTemplate({
  mainWindowVisible = false,
  onShow,
  onHide,
  onSettings,
  onQuit,
}: TrayMenuOptions): MenuItemConstructorOptions[] {
  return [
    mainWindowVisible
      ? { label: "Hide Tovrin", click: () => onHide() }
      : { label: "Show Tovrin", click: () => onShow() },
    { type: "separator" },
    ...SETTINGS_ENTRIES.map(([label, section]) => ({ label, click: () => onSettings?.(section) })),
    { type: "separator" },
    { label: "Quit Tovrin", click: () => onQuit() },
  ];
}

/** A menu takes a single "&" for the mark of an access key and swallows it. */
const escapeAccessKey = (item: MenuItemConstructorOptions): MenuItemConstructorOptions =>
  item.label ? { ...item, label: item.label.replaceAll("&", "&&") } : item;

function refreshTrayContextMenu(): void {
  const template = buildTrayMenuTemplate({
    mainWindowVisible: isMainWindowVisible(),
    onShow: showMainWindow,
    onHide: hideMainWindow,
    onSettings: (section) => navigateMainWindowToSettings(section),
    onQuit: () => app.quit(),
  });
  setTrayMenu(Menu.buildFromTemplate(template.map(escapeAccessKey)));
}

export function createTray(cfg?: AppConfig | null): void {
  const tray = createTrayIcon();
  if (!tray) return;
  tray.setToolTip(cfg ? getApplicationName(cfg) : "Tovrin");
  tray.on("click", toggleMainWindow);
  refreshTrayContextMenu();
  mainWindowShownOrHidden.subscribe(refreshTrayContextMenu);
}
