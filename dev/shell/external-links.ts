import { browserSession } from "./browser-session.ts";

export const openedAddresses: string[] = [];

/** Web pages open in a foreign context of the headless browser, as in the user's own browser. */
export const shell = {
  async openExternal(address: string) {
    openedAddresses.push(address);
    if (!/^https?:/.test(address) || process.env.SHELL_EXTERNAL_LINKS === "record") return;
    const { chromium } = await browserSession();
    const context = await chromium.send("Target.createBrowserContext");
    await chromium.send("Target.createTarget", { url: address, newWindow: true, ...context });
  },
  openPath: async (path: string) => {
    openedAddresses.push(path);
    return "";
  },
  showItemInFolder: (path: string) => void openedAddresses.push(path),
  beep: () => {},
} satisfies Partial<Electron.Shell>;
