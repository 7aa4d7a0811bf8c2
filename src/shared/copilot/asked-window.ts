import { bridge } from "../ipc/page-bridge.ts";
import { type ActiveWindowInfo, EMPTY_ACTIVE_WINDOW } from "../native/active-window-info.ts";

// Questions are about the window that the user works in, and our own may stand in front of it. They
// are told by their whole titles: a browser that shows our web site has more in its title.

const MAIN = "Tovrin";
const PANEL = "Copilot Chat";
const FLOATING = [PANEL, "Tovrin overlay", "Tovrin live preview"];

/** The first one that is none of these: the system lists them from the front to the back. */
async function findWindowBehind(ours: readonly string[]): Promise<ActiveWindowInfo | null> {
  const windows = await bridge().getDesktopSources(["window"]);
  const behind = windows.find(({ name }) => !ours.includes(name));
  return behind ? { ...EMPTY_ACTIVE_WINDOW, hwnd: behind.hwnd, title: behind.name } : null;
}

/** For a spoken question: the panel leaves in sight what it is about, and the main window covers it. */
export async function findSpokenOfWindow(
  front: ActiveWindowInfo | null,
): Promise<ActiveWindowInfo | null> {
  const window = front?.title === PANEL ? await findWindowBehind(FLOATING) : front;
  return window?.title === MAIN ? null : window;
}

/** For a question that is begun in the main window: the one that its user came from. */
export async function findLeftWindow(
  front: ActiveWindowInfo | null,
): Promise<ActiveWindowInfo | null> {
  return front?.title === MAIN ? findWindowBehind([MAIN, ...FLOATING]) : front;
}
