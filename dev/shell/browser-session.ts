import { type Chromium, startChromium } from "./chromium.ts";
import { openPageSocket, type PageSocket } from "./page-socket.ts";

interface BrowserSession {
  chromium: Chromium;
  pageSocket: PageSocket;
}

let running: Promise<BrowserSession> | undefined;
let startNow: (() => Promise<BrowserSession>) | undefined;

/** The one browser behind all windows. It starts when the application is ready, or at first use. */
export function browserSession(): Promise<BrowserSession> {
  running ??= startNow?.() ?? Promise.reject(new Error("No window before the app is ready."));
  return running;
}

export function prepareBrowser(describe: () => { profileFolder: string; flags: string[] }): void {
  startNow = async () => {
    const { profileFolder, flags } = describe();
    const [chromium, pageSocket] = await Promise.all([
      startChromium(profileFolder, flags),
      openPageSocket(),
    ]);
    // Whichever way this process ends, the browser goes first; after a SIGKILL, it ends with its pipe.
    process.once("exit", chromium.close);
    await chromium.send("Target.setDiscoverTargets", { discover: true });
    return { chromium, pageSocket };
  };
}
