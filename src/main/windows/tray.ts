import { app, Menu, type MenuItemConstructorOptions, nativeImage, Tray } from "electron";
import { errorMessage } from "../../shared/errors/error-message.ts";
import type { AppConfig, SettingsSectionId } from "../../shared/settings/app-config.ts";
import { getApplicationName } from "../../shared/settings/config-normalize.ts";
import { APP_ICON_PATH, resolveAssetPath } from "../surfaces/packaged-assets.ts";
import {
  hideMainWindow,
  isMainWindowVisible,
  navigateMainWindowToSettings,
  showMainWindow,
  toggleMainWindow,
} from "./main-window.ts";

let tray: Tray | null = null;

export interface TrayMenuOptions {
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

export function buildTrayMenuTemplate({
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

/** macOS does not scale a tray image to the height of its menu bar. */
const MAC_TRAY_ICON_SIZE = { width: 18, height: 18 };

/** A menu takes a single "&" for the mark of an access key and swallows it. */
const escapeAccessKey = (item: MenuItemConstructorOptions): MenuItemConstructorOptions =>
  item.label ? { ...item, label: item.label.replaceAll("&", "&&") } : item;

export function refreshTrayContextMenu(): void {
  if (!tray) return;
  const template = buildTrayMenuTemplate({
    mainWindowVisible: isMainWindowVisible(),
    onShow: showMainWindow,
    onHide: hideMainWindow,
    onSettings: (section) => navigateMainWindowToSettings(section),
    onQuit: () => app.quit(),
  });
  tray.setContextMenu(Menu.buildFromTemplate(template.map(escapeAccessKey)));
}

export function createTray(cfg?: AppConfig | null): void {
  if (tray) return;
  const iconPath = resolveAssetPath(APP_ICON_PATH);
  if (!iconPath) {
    console.warn("Tray icon not found. Tray disabled.");
    return;
  }
  try {
    const image = nativeImage.createFromPath(iconPath);
    if (image.isEmpty()) {
      console.warn("Tray icon could not be loaded. Tray disabled.");
      return;
    }
    const isMac = process.platform === "darwin";
    tray = new Tray(isMac ? image.resize(MAC_TRAY_ICON_SIZE) : image);
  } catch (error) {
    console.warn("Tray icon failed to load. Tray disabled.", errorMessage(error));
    return;
  }
  tray.setToolTip(cfg ? getApplicationName(cfg) : "Tovrin");
  refreshTrayContextMenu();
  tray.on("click", toggleMainWindow);
}

export function showTrayBalloon(options: {
  title: string;
  content: string;
  noSound?: boolean;
}): boolean {
  const title = options.title.trim();
  const content = options.content.trim();
  // Only Windows has balloons.
  if (!tray?.displayBalloon || !title || !content) return false;
  try {
    tray.displayBalloon({ title, content, noSound: options.noSound === true });
    return true;
  } catch (error) {
    console.warn("Failed to display tray balloon:", errorMessage(error));
    return false;
  }
}
